import {
  createContext,
  type MouseEvent,
  memo,
  type PointerEvent,
  type ReactNode,
  type RefObject,
  use,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import type { MessageRow, PlayConfig } from "../../contract/play";
import { dropCaret, speak } from "../../kit/speak";
import { choiceList } from "../../story/world-scene";
import { copyComing, succeeds } from "../controls/copy";
import { copiesAddresses } from "../controls/copy-address";
import { Button } from "../controls/pieces";
import { change, usePart } from "../controls/store";
import { listen } from "../requests/listen";
import { ArrivingReply } from "./arriving-reply";
import { ALL, loadOlder, openConversation } from "./conversations";
import { ActionMessage, type MessageParts, ReplyMessage } from "./message-row";
import { MessageText } from "./message-text";
import { createNearness, type Nearness } from "./nearness";
import { numberOf, renumberedChoices } from "./numbered-choices";
import { Presets } from "./opening";
import { type Landing, nothingTold, type Play, type PlayState } from "./play-state";
import { PENDING, sendTurn } from "./play-turns";
import { createPlace, type Place } from "./story-scroll";
import { Suggestions } from "./suggestions";
import { usePrinting } from "./use-printing";

interface ListParts extends Pick<MessageParts, "play" | "hasTools" | "tools" | "onOpen"> {
  config: PlayConfig;
  /** What stands before the messages, or in their place while there are none. */
  beginning: ReactNode;
}

/** Messages that are drawn at once. Others are when they come near. */
const AT_FIRST = 8;

const NearnessContext = createContext<Nearness>(() => () => {});

/** The story, from the first message to what is being written. */
export function MessageList({ play, config, beginning, hasTools, tools, onOpen }: ListParts) {
  const list = useRef<HTMLDivElement>(null);
  const room = useRef<HTMLDivElement>(null);
  const [nearness] = useState(() => createNearness(() => list.current));
  const messages = usePart(play, state => state.messages);
  const texts = usePart(play, state => state.texts);
  const hasOlder = usePart(play, state => state.hasOlder);
  const opening = usePart(play, state => state.opening);
  const work = usePart(play, state => state.work);
  const unfinished = usePart(play, state => state.unfinished);
  const openId = usePart(play, state => state.openId);
  const linkKeys = copiesAddresses(outcome => change(play, { ...nothingTold, ...outcome }));
  usePlace(play, list, room, messages.at(-1)?.id);
  const wanted = useWanted(play, list, messages);
  const isPrinting = usePrinting(play, list);

  const lastAction = messages.findLast(row => row.query && row.id !== PENDING)?.id;
  const lastReply = messages.findLast(row => !row.query)?.id;
  useReadOut(play, list, openId, work === "turn", lastReply);
  const { isCharacter } = play.place;
  // What stands there when it couldn't be opened once more can be read, and no more.
  const isClosed = opening.state === "failed";
  const isStory = !isCharacter && !isClosed;
  // A story that greets its readers has a message before they have said anything.
  const isGreeted = isStory && messages.length > 0 && !hasOlder && !messages.some(row => row.query);
  const isSuggesting = isGreeted || (config.suggest_after_answer && isStory && !messages.at(-1)?.query);
  const questions = isSuggesting ? config.suggested_questions : [];
  // A story with choices ends its reply with them, numbered.
  const choices = choiceList(questions);
  const isChoosing = !!choices && messages.at(-1)?.answer.endsWith(choices);
  const isPutAway = useRef(false);
  const presses = {
    ...linkKeys,
    onPointerDown({ pointerType }: PointerEvent) {
      const isTyping = pointerType === "touch" && document.activeElement?.matches("input, textarea");
      isPutAway.current = isTyping || !getSelection()?.isCollapsed;
    },
    onClick(event: MouseEvent) {
      linkKeys.onClick(event);
      const choice = isChoosing && choiceOn(event.target as Element, play.state);
      // Whoever marks a line to copy it, or takes a mark or a phone's keyboard away, presses nothing.
      if (choice && !isPutAway.current && getSelection()?.isCollapsed) void sendTurn(play, choice);
    },
  };
  return (
    <div
      className={`chat-body${isChoosing ? " choosing" : ""}`}
      ref={list}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: Whoever reads by keyboard scrolls here.
      tabIndex={0}
      role="region"
      aria-label={isCharacter ? "对话" : "故事"}
      {...presses}
    >
      <NearnessContext value={nearness}>
        {beginning}
        {messages.map((row, index) => (
          <Message
            key={row.id}
            play={play}
            row={row}
            texts={texts}
            hasTools={hasTools && !isClosed}
            tools={tools}
            onOpen={onOpen}
            isLast={row.id === lastAction || row.id === lastReply}
            isLatest={index === messages.length - 1 && !unfinished && work !== "turn"}
            cgImages={config.cg_images}
            isNearAtFirst={index >= messages.length - AT_FIRST}
            isWanted={wanted.has(index)}
            isPrinting={isPrinting}
          />
        ))}
        {isClosed && <Unopened play={play} message={opening.message} />}
        {unfinished && (
          <article className="msg bot unfinished">
            <MessageText text={unfinished} texts={texts} />
            <p>这条回复没有写完，也没有存入会话。</p>
          </article>
        )}
        {isGreeted && config.preset_chats.length > 0 && work !== "turn" && (
          <section className="l-next">
            <Presets play={play} config={config} />
          </section>
        )}
        {messages.length > 0 && questions.length > 0 && work !== "turn" && (
          <section className="l-next">
            <h3>💡 猜你想问</h3>
            <Suggestions play={play} texts={questions} />
          </section>
        )}
        {messages.at(-1)?.is_end && !unfinished && (
          <section className="l-next">
            <h3>这个故事已完结，可以从已读回合建立分支。</h3>
          </section>
        )}
        {work === "turn" && <ArrivingReply play={play} texts={texts} />}
        {hasOlder && <OlderMessages key={messages[0]?.id} play={play} areAllWanted={wanted.areAll} />}
      </NearnessContext>
      <div className="l-story-room" ref={room} />
    </div>
  );
}

interface MessageItemParts extends MessageParts {
  /** Nothing stands below it. */
  isLatest: boolean;
  cgImages: PlayConfig["cg_images"];
  isNearAtFirst: boolean;
  /** Its text must be there although nobody reads it. */
  isWanted: boolean;
  /** All of it must be there for the paper. On the screen it takes no more room than before. */
  isPrinting: boolean;
}

/** One message. Far from what is being read only its place is there, so that a long story costs no more than a short one. */
const Message = memo(function Message({
  cgImages,
  isLatest,
  isNearAtFirst,
  isWanted,
  isPrinting,
  ...others
}: MessageItemParts) {
  const { play, row } = others;
  const place = useRef<HTMLElement>(null);
  const nearness = use(NearnessContext);
  const [height, setHeight] = useState(isNearAtFirst ? "" : likelyHeight(row.query || row.answer));
  const hits = useState(false);
  const isEditing = usePart(play, state => state.editing?.id === row.id);
  useEffect(() => nearness(place.current, (isNear, pixels) => setHeight(isNear ? "" : `${pixels}px`)), [nearness]);
  const isNear = !height || isEditing;
  const parts = { ...others, isFar: !isNear && !isPrinting };
  return (
    <article
      ref={place}
      className={`msg ${row.query ? "user" : "bot"}${isLatest ? " latest" : ""}${isEditing ? " editing" : ""}`}
      aria-label={row.query ? (play.place.isCharacter ? "你说的话" : "你的行动") : undefined}
      data-session-message={row.id}
      style={isNear ? undefined : { blockSize: height }}
    >
      {(!parts.isFar || isWanted) &&
        (row.query ? <ActionMessage {...parts} /> : <ReplyMessage {...parts} cgImages={cgImages} hits={hits} />)}
    </article>
  );
});

/** What a pressed line in the list below the latest reply stands for. */
function choiceOn(pressed: Element, state: PlayState): string | undefined {
  const line = pressed.closest<HTMLLIElement>(
    ".msg.latest :is(.bubble, .bubble > div:last-child) > ol:last-of-type > li",
  );
  if (!line) return undefined;
  const number = numberOf(line);
  return renumberedChoices(state).get(number) ?? state.config?.suggested_questions[number - 1];
}

/** Until it has been drawn once. */
function likelyHeight(text: string): string {
  const heightOf = (line: string) => (line ? Math.ceil((line.length + 2) / 36) * 1.95 + 0.42 : 0.35);
  const height = text.split("\n").reduce((sum, line) => sum + heightOf(line), 0);
  return `calc(${height.toFixed(1)}em + 40px)`;
}

/** Stands above the messages anew each time older ones have come, as more may be wanted. */
function OlderMessages({ play, areAllWanted }: { play: Play; areAllWanted: boolean }) {
  const place = useRef<HTMLDivElement>(null);
  const nearness = use(NearnessContext);
  useEffect(() => nearness(place.current, isNear => void (isNear && loadOlder(play))), [play, nearness]);
  useEffect(() => {
    if (!areAllWanted) return;
    const all = loadOlder(play, ALL);
    // Whoever copies at once waits for them. That may be the very event by which the mark became known at the document.
    const copyAll = (event: ClipboardEvent) => {
      event.preventDefault();
      // The command copies its looks too, where it may be given so late.
      const marked = all.then(() => (document.execCommand("copy") ? Promise.reject() : String(getSelection())));
      void succeeds(copyComing(marked));
    };
    addEventListener("copy", copyAll, { once: true });
    return () => removeEventListener("copy", copyAll);
  }, [play, areAllWanted]);
  return <div ref={place} className="ui-tide l-older" />;
}

const Unopened = ({ play, message }: { play: Play; message: string }) => (
  <div className="wr-empty">
    <h2>这个会话没能打开</h2>
    <p role="alert">{message}</p>
    <Button onClick={() => void openConversation(play, play.state.openId)}>重新打开</Button>
  </div>
);

/** Whoever listens to the page hears each new reply once, when it is whole, wherever the focus is, and one that was written anew. */
function useReadOut(
  play: Play,
  list: RefObject<HTMLDivElement | null>,
  openId: string,
  isWriting: boolean,
  reply = "",
): void {
  const before = useRef<{ openId: string; reply: string }>(null);
  const renewed = usePart(play, ({ refreshNote }) => (refreshNote?.state === "done" ? refreshNote.id : ""));
  useEffect(() => {
    const reply = renewed && `[data-session-message="${CSS.escape(renewed)}"] .bubble`;
    if (reply) speak(list.current?.querySelector(reply)?.textContent ?? "");
  }, [renewed, list]);
  const tell = useEffectEvent(() => {
    const last = before.current;
    before.current = isWriting ? { openId, reply } : null;
    if (isWriting) speak("思考中…");
    else if (last?.openId === openId && last.reply !== reply)
      speak(list.current?.querySelector(".msg.bot.latest .bubble")?.textContent ?? "");
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: it speaks when the writing begins and ends
  useEffect(() => tell(), [isWriting]);
}

/** The messages whose texts must be there although nobody reads them: the browser marks, copies and finds nothing else. */
function useWanted(play: Play, list: RefObject<HTMLDivElement | null>, messages: MessageRow[]) {
  /** The messages in which a mark begins and ends, "" when that is beyond them. Null when none is marked. */
  const [first, setFirst] = useState<string | null>(null);
  const [last, setLast] = useState("");
  /** The landing when the browser's search was opened. Nobody tells when it is closed, so it ends with the next turn. */
  const [searched, setSearched] = useState<Landing | null>();
  const landing = usePart(play, state => state.landing);
  useEffect(() => {
    const followMark = () => {
      const mark = getSelection();
      if (!mark?.rangeCount) return setFirst(null);
      const start = messageAt(mark.getRangeAt(0).startContainer);
      const top = list.current?.querySelector("[data-session-message]");
      setFirst(start || (top && mark.containsNode(top, true) ? "" : null));
      // Firefox divides a mark where something can't be marked.
      setLast(messageAt(mark.getRangeAt(mark.rangeCount - 1).endContainer));
    };
    // Keys that are pressed quickly copy before anybody has told of the mark.
    return listen({ selectionchange: followMark, copy: followMark }, document);
  }, [list]);
  useEffect(() => {
    const followSearch = ({ key, ctrlKey, metaKey, shiftKey }: KeyboardEvent) => {
      if (!(ctrlKey || metaKey) || shiftKey || !/^f$/i.test(key)) return;
      setSearched(play.state.landing);
      // From a caret whose message has been far away, Chromium finds a word without going there.
      dropCaret();
    };
    return listen({ keydown: followSearch });
  }, [play]);

  const isSearched = landing === searched;
  const areAll = isSearched || first === "";
  const placeOf = (message: string | null) => messages.findIndex(({ id }) => id === message);
  const from = areAll ? 0 : placeOf(first);
  // What was just sent, and is marked, gets another id when it is stored.
  const to = isSearched ? -1 : placeOf(last);
  return { areAll, has: (index: number) => from >= 0 && index >= from && (to < 0 || index <= to) };
}

const messageAt = (node: Node): string =>
  (node instanceof Element ? node : node.parentElement)?.closest<HTMLElement>("[data-session-message]")?.dataset
    .sessionMessage ?? "";

/** Sends the story where its page wishes. */
function usePlace(
  play: Play,
  list: RefObject<HTMLDivElement | null>,
  room: RefObject<HTMLDivElement | null>,
  last = "",
): void {
  const landing = usePart(play, state => state.landing);
  const landed = useRef<typeof landing>(null);
  const place = useRef<Place>(null);

  useLayoutEffect(() => {
    if (!list.current || !room.current) return;
    const isCarried = () => play.manner.isFollowed || play.state.preferences.autoScroll;
    place.current = createPlace({ box: list.current, room: room.current, isCarried });
    return place.current.end;
  }, [play, list, room]);

  useLayoutEffect(() => {
    const isSent = landing !== landed.current;
    landed.current = landing;
    if (isSent && landing) place.current?.go(landing.at);
    if (!isSent || last === PENDING) place.current?.goOn();
  }, [landing, last]);
}
