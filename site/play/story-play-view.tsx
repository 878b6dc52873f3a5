import { type ComponentProps, type CSSProperties, useEffect, useEffectEvent, useMemo, useState } from "react";
import type { PlayConfig, WorldApp } from "../../contract/play";
import { pictureAddress } from "../../kit/picture-address";
import { useByokSelection } from "../controls/byok";
import { useKeyboardViewport } from "../controls/keyboard-viewport";
import { Button } from "../controls/pieces";
import { useFullscreen } from "../controls/reader-screen";
import { change, usePart } from "../controls/store";
import { useEdits } from "../controls/use-edits";
import { PrivatePreviewBanner } from "../conversation/chat-widgets";
import { beginAnew, openConversation, searchConversations } from "../conversation/conversations";
import { matchCgImages } from "../conversation/display-text";
import { SideMask, UnfoldButton, useSide } from "../conversation/folding-side";
import { MediaPanel } from "../conversation/media-panel";
import { CostDialog, ViolationDialog } from "../conversation/message-dialogs";
import { MessageList } from "../conversation/message-list";
import type { MessageDialog } from "../conversation/message-row";
import type { Play } from "../conversation/play-state";
import { useSiteSwitch } from "../requests/site-switch";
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
  | { kind: "settings" | "rating" | "search" }
  // Another conversation may open behind it.
  | { kind: "memory"; conversation: string }
  | MessageDialog;

/** The world has come, and no conversation yet. */
function Unopened({ play }: { play: Play }) {
  const alert = usePart(play, state => state.alert);
  const opening = usePart(play, state => state.opening);
  const failure = opening.state === "failed" ? opening.message : alert;
  if (!failure) return <p className="loading">加载中…</p>;
  return (
    <main id="l-main" className="wr-empty" lang="zh-Hans" dir="ltr">
      <p role="alert">{failure}</p>
      <Button onClick={() => void beginAnew(play, play.state.draft)}>重新载入</Button>
    </main>
  );
}

/** The play page: a book that answers. */
export function StoryPlayView({ play, world }: { play: Play; world: WorldApp }) {
  const reader = useSettings(play.place.id);
  const isFull = useFullscreen();
  const config = usePart(play, state => state.config);
  const fontSize = usePart(play, state => state.preferences.fontSize);
  const side = useSide(SIDE_KEY);
  const [dialog, setDialog] = useState<OpenDialog | null>(null);
  const [section, setSection] = useState<Section>(play.place.isPreview ? "params" : "memory");
  const violation = usePart(play, state => state.violation);
  const [hasTools, setTools] = useState(true);
  /** The reader's own sheet while it is being written. */
  const style = useEdits({ css: reader.value.css }, `style ${play.place.id}`);
  const code = useState("");
  const { background, customBubbles, messageActions, opacity, streaming } = reader.value;
  const ownModels = useByokSelection();
  useKeyboardViewport();
  const isAuthored = useAuthorTheme(config);

  const showBackground = useEffectEvent(() => background || reader.change({ background: true }));
  useEffect(() => {
    play.isStreamed = streaming;
  }, [play, streaming]);
  useEffect(() => {
    play.ownModel = ownModels.eff;
  }, [play, ownModels.eff]);
  useEffect(() => {
    play.onBackdrop = () => showBackground();
  }, [play]);
  usePageName(world.name);
  useEffect(() => {
    document.body.classList.toggle("immersive", isFull);
    return () => document.body.classList.remove("immersive");
  }, [isFull]);

  useSearchKey();
  const pictures = usePictures(play, config);
  if (!config) return <Unopened play={play} />;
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
          play={play}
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
        {play.place.isPreview && <PrivatePreviewBanner app={world} version={world.draft_version} />}
        <ChatHead
          play={play}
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
        <ChatSheet css={style.fields.css} scope={`(.chat) to (${HEAD})`} />
        <ChatSheet css={config.custom_css} scope={AUTHOR_SCOPE} />
        <MessageList
          play={play}
          config={config}
          hasTools={hasTools}
          tools={storyTools}
          beginning={<Beginning play={play} config={config} />}
          onOpen={setDialog}
        />
        <ChatFoot
          play={play}
          world={world}
          reader={reader}
          config={config}
          hasOwnModel={!!ownModels.eff}
          onMemory={() => setDialog({ kind: "memory", conversation: play.state.openId })}
        />
      </section>
      {dialog && (
        <PlayDialog
          dialog={dialog}
          play={play}
          world={world}
          config={config}
          reader={reader}
          hasTools={hasTools}
          onTools={setTools}
          style={style}
          code={code}
          section={section}
          onSection={setSection}
          // What comes of a press in it may come when another one is open.
          onClose={() => setDialog(now => (now === dialog ? null : now))}
        />
      )}
      {violation && <ViolationDialog text={violation} onClose={() => change(play, { violation: "" })} />}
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
  const { play, onClose } = parts;
  return (
    <>
      {dialog.kind === "settings" && <ChatSettings {...parts} />}
      {dialog.kind === "search" && (
        <SessionSearch
          find={(text, offset) => searchConversations(play, text, offset)}
          // Why one couldn't be read stands on the page.
          select={async ({ conversation_id, message_id }) =>
            (await openConversation(play, conversation_id, { reach: message_id ?? undefined })) &&
            play.state.opening.state === "ready"
          }
          onClose={onClose}
        />
      )}
      {dialog.kind === "memory" && (
        <Memory
          conversation={dialog.conversation}
          reach={message => openConversation(play, dialog.conversation, { reach: message })}
          onSaved={({ summary_on, world_on }) => {
            // The story may have gone on since the page was drawn.
            const { config, openId } = play.state;
            if (openId === dialog.conversation)
              change(play, { config: config && { ...config, memory_enabled: !!(summary_on || world_on) } });
          }}
          onClose={onClose}
        />
      )}
      {dialog.kind === "rating" && <RatingDialog play={play} onClose={onClose} />}
      {dialog.kind === "cost" && <CostDialog play={play} onClose={onClose} message={dialog.message} />}
      {(dialog.kind === "image" || dialog.kind === "audio") && <MediaPanel play={play} onClose={onClose} {...dialog} />}
      {dialog.kind === "widget" && <WidgetDialog play={play} onClose={onClose} {...dialog} />}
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
function usePictures(play: Play, config: PlayConfig | null): Record<string, string> | null {
  const backdrop = usePart(play, state => state.backdrop);
  const reply = usePart(play, state => state.messages.findLast(row => !row.query)?.answer ?? "");
  const isPictureless = useSiteSwitch("no-images");
  if (!config || isPictureless) return null;
  const own = backdrop && `/__scene-image?${new URLSearchParams(backdrop)}`;
  const scene = own || matchCgImages(config.cg_images, reply).bg;
  const wide = scene || config.bg_image;
  const narrow = scene || config.bg_mobile || config.bg_image;
  if (!wide && !narrow) return null;
  return { "--l-wide-image": cssAddress(wide || narrow), "--l-narrow-image": cssAddress(narrow) };
}

const cssAddress = (address: string): string => `url(${JSON.stringify(pictureAddress(address))})`;
