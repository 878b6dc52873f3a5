import { type ComponentProps, type CSSProperties, useEffect, useEffectEvent, useMemo, useState } from "react";
import type { PlayConfig, WorldApp } from "../../contract/play";
import { pictureAddress } from "../../kit/picture-address";
import { useByokSelection } from "../controls/byok";
import { useKeyboardViewport } from "../controls/keyboard-viewport";
import { useFullscreen } from "../controls/reader-screen";
import { change, usePart } from "../controls/store";
import { useUnsaved } from "../controls/unsaved";
import { PrivatePreviewBanner } from "../conversation/chat-widgets";
import { beginAnew, openConversation, searchConversations } from "../conversation/conversations";
import { matchCgImages } from "../conversation/display-text";
import { SideMask, UnfoldButton, useSide } from "../conversation/folding-side";
import { CostDialog, ViolationDialog } from "../conversation/message-dialogs";
import { MessageList } from "../conversation/message-list";
import type { PlaySession } from "../conversation/play-session";
import { usePageName } from "../requests/tab-title";
import { scopedSheet } from "../texts/scoped-sheet";
import { worldStyleVars } from "../worlds/world-palette";
import { Beginning } from "./beginning";
import { ChatFoot } from "./chat-foot";
import { ChatHead } from "./chat-head";
import { ChatSettings, type Section } from "./chat-settings";
import { ConversationSide } from "./conversation-side";
import { RatingDialog, WidgetDialog } from "./play-dialogs";
import { useSettings } from "./reader-settings";
import { SessionSearch, useSearchKey } from "./session-search";
import { Memory } from "./story-memory";
import { storyTools } from "./story-tools";
import "../conversation/conversation.css";

const SIDE_KEY = "bm_play_side";

/** The dialog that lies before the page. */
type OpenDialog =
  | { kind: "settings" | "memory" | "rating" | "search" }
  | { kind: "cost"; message: string }
  | { kind: "widget"; text: string; message: string };

/** The world has come, and no conversation yet. */
function Unopened({ session }: { session: PlaySession }) {
  const alert = usePart(session, state => state.alert);
  const opening = usePart(session, state => state.opening);
  const failure = opening.state === "failed" ? opening.message : alert;
  if (!failure) return <p className="loading">加载中…</p>;
  return (
    <main id="l-main" className="wr-empty" lang="zh-Hans" dir="ltr">
      <p role="alert">{failure}</p>
      <button type="button" className="wr-btn" onClick={() => void beginAnew(session, session.state.draft)}>
        重新载入
      </button>
    </main>
  );
}

/** The play page: a book that answers. */
export function StoryPlayView({ session, world }: { session: PlaySession; world: WorldApp }) {
  const reader = useSettings(session.place.id);
  const isFull = useFullscreen();
  const config = usePart(session, state => state.config);
  const fontSize = usePart(session, state => state.preferences.fontSize);
  const side = useSide(SIDE_KEY);
  const [dialog, setDialog] = useState<OpenDialog | null>(null);
  const [section, setSection] = useState<Section>(session.place.isPreview ? "params" : "memory");
  const violation = usePart(session, state => state.violation);
  const [hasTools, setTools] = useState(true);
  /** The reader's own sheet while it is being written. */
  const [css, setCss] = useState<string | null>(null);
  useUnsaved(css !== null && css !== reader.value.css);
  const { background, customBubbles, messageActions, opacity, streaming } = reader.value;
  const ownModels = useByokSelection();
  useKeyboardViewport();
  const isAuthored = useAuthorTheme(config);

  const showBackground = useEffectEvent(() => background || reader.change({ background: true }));
  useEffect(() => {
    session.isStreamed = streaming;
  }, [session, streaming]);
  useEffect(() => {
    session.ownModel = ownModels.eff;
  }, [session, ownModels.eff]);
  useEffect(() => {
    session.onBackdrop = () => showBackground();
  }, [session]);
  usePageName(world.name);
  useEffect(() => {
    document.body.classList.toggle("immersive", isFull);
    return () => document.body.classList.remove("immersive");
  }, [isFull]);

  useSearchKey();
  const pictures = usePictures(session, config);
  if (!config) return <Unopened session={session} />;
  const onOff = (isOn: boolean) => (isOn ? "on" : "off");
  return (
    <main
      id="l-main"
      lang="zh-Hans"
      dir="ltr"
      className={`content l-story-shell ${isAuthored ? "l-author-theme" : "l-auto-theme"}${isFull ? " immersive-mode" : ""}`}
      data-message-actions={onOff(messageActions)}
      data-reader-background={onOff(background)}
      data-reader-custom-bubbles={onOff(customBubbles)}
      data-pictured={background && pictures ? "" : undefined}
      data-size={fontSize}
      style={
        {
          ...worldStyleVars(world),
          ...pictures,
          "--reader-bubble-opacity": opacity / 100,
        } as CSSProperties
      }
    >
      {side.isFolded && <UnfoldButton side={side} title="展开会话侧栏" />}
      {(!side.isFolded || side.isOpen) && (
        <ConversationSide
          session={session}
          world={world}
          isOpen={side.isOpen}
          onClose={() => side.open(false)}
          onFold={() => side.fold(true)}
          onRate={() => setDialog({ kind: "rating" })}
          onSearch={() => setDialog({ kind: "search" })}
        />
      )}
      <SideMask side={side} />
      <section className="chat" inert={side.isOpen}>
        {session.place.isPreview && <PrivatePreviewBanner app={world} version={world.draft_version} />}
        <ChatHead
          session={session}
          world={world}
          config={config}
          reader={reader}
          ownModels={ownModels}
          isFull={isFull}
          isSideFolded={side.isFolded}
          onSide={() => side.open(!side.isOpen)}
          onUnfold={() => side.fold(false)}
          onSettings={() => setDialog({ kind: "settings" })}
        />
        <ChatSheet css={css ?? reader.value.css} scope={`(.chat) to (${HEAD})`} />
        <ChatSheet css={config.custom_css} scope={AUTHOR_SCOPE} />
        <MessageList
          session={session}
          config={config}
          hasTools={hasTools}
          tools={storyTools}
          beginning={<Beginning session={session} config={config} />}
          onOpen={setDialog}
        />
        <ChatFoot
          session={session}
          world={world}
          reader={reader}
          config={config}
          hasOwnModel={!!ownModels.eff}
          onMemory={() => setDialog({ kind: "memory" })}
        />
      </section>
      {dialog && (
        <PlayDialog
          dialog={dialog}
          session={session}
          world={world}
          config={config}
          reader={reader}
          hasTools={hasTools}
          onTools={setTools}
          css={css ?? reader.value.css}
          onCss={setCss}
          section={section}
          onSection={setSection}
          onClose={() => setDialog(null)}
        />
      )}
      {violation && <ViolationDialog text={violation} onClose={() => change(session, { violation: "" })} />}
    </main>
  );
}

/** Whether the author has given the page a look of their own. What stands around the page is told too. */
function useAuthorTheme(config: PlayConfig | null): boolean {
  const isAuthored = !!(config?.custom_css || config?.bg_image || config?.bg_mobile);
  useEffect(() => {
    const tell = (author: boolean) => dispatchEvent(new CustomEvent("ltxy-world-theme", { detail: { author } }));
    tell(isAuthored);
    return () => void tell(false);
  }, [isAuthored]);
  return isAuthored;
}

interface DialogParts extends ComponentProps<typeof ChatSettings> {
  dialog: OpenDialog;
}

function PlayDialog({ dialog, ...parts }: DialogParts) {
  const { session, config, onClose } = parts;
  const openId = usePart(session, state => state.openId);
  return (
    <>
      {dialog.kind === "settings" && <ChatSettings {...parts} />}
      {dialog.kind === "search" && (
        <SessionSearch
          find={(text, offset) => searchConversations(session, text, offset)}
          select={hit => openConversation(session, hit.conversation_id, { reach: hit.message_id ?? undefined })}
          onClose={onClose}
        />
      )}
      {dialog.kind === "memory" && openId && (
        <Memory
          key={openId}
          conversation={openId}
          reach={message => openConversation(session, openId, { reach: message })}
          onSaved={({ summary_on, world_on }) =>
            change(session, { config: { ...config, memory_enabled: !!(summary_on || world_on) } })
          }
          onClose={onClose}
        />
      )}
      {dialog.kind === "rating" && <RatingDialog session={session} onClose={onClose} />}
      {dialog.kind === "cost" && <CostDialog session={session} onClose={onClose} message={dialog.message} />}
      {dialog.kind === "widget" && <WidgetDialog session={session} onClose={onClose} {...dialog} />}
    </>
  );
}

/** A sheet may colour the head, but leaves alone what stands in it: the way back and the settings. */
const HEAD = ".chat-head > *";

/**
 * An author's also ends before what sends, stops, and says that a model wrote. It is off for readers who need more
 * contrast.
 */
const AUTHOR_SCOPE = `(:root:not(.high-contrast) .chat) to (${HEAD}, .l-log, .wr-draft .ui-actions)`;

function ChatSheet({ css = "", scope }: { css?: string; scope: string }) {
  const sheet = useMemo(() => css && scopedSheet(css, scope), [css, scope]);
  return <style>{sheet}</style>;
}

/**
 * What lies behind the story: the picture that the player has chosen for it, else the one that the last reply calls up,
 * else that of the world.
 */
function usePictures(session: PlaySession, config: PlayConfig | null): Record<string, string> | null {
  const backdrop = usePart(session, state => state.backdrop);
  const reply = usePart(session, state => state.messages.findLast(row => !row.query)?.answer ?? "");
  if (!config) return null;
  const own = backdrop && `/__scene-image?${new URLSearchParams(backdrop)}`;
  const scene = own || matchCgImages(config.cg_images, reply).bg;
  const wide = scene || config.bg_image;
  const narrow = scene || config.bg_mobile || config.bg_image;
  if (!wide && !narrow) return null;
  return { "--l-wide-image": cssAddress(wide || narrow), "--l-narrow-image": cssAddress(narrow) };
}

const cssAddress = (address: string): string => `url(${JSON.stringify(pictureAddress(address))})`;
