import { memo, useCallback, useEffect, useLayoutEffect, useRef } from "react";
import { MOST_PICTURES, type RoomMessage } from "../../contract/online";
import { dayAndTime, hourOf } from "../../kit/dates";
import { speak } from "../../kit/speak";
import { Arriving } from "../controls/arriving";
import { TextButton } from "../controls/pieces";
import { Time } from "../controls/time";
import { useLoaded } from "../controls/use-loaded";
import { useWriting, type Writing } from "../controls/use-writing";
import { createPlace, isAtEnd } from "../conversation/story-scroll";
import { useSession } from "../requests/session";
import { siteApi } from "../requests/site-api";
import { RoomDraft, type RoomWords } from "./room-draft";

interface TalkParts {
  id: string;
  title: string;
  /** Leads back to the rooms in a narrow window. */
  onChoose(): void;
}

const POLL_MS = 3000;

const nothing: RoomWords = { content: "", images: [] };

/** One room: what is said there, and what the reader is about to say. */
export function RoomTalk({ id, title, onChoose }: TalkParts) {
  const { user } = useSession();
  const messages = useLoaded((before?: RoomMessage[]) => withNewer(id, before), id, { everyMs: POLL_MS });
  const writing = useWriting(
    nothing,
    async ({ images, ...words }) => {
      const sent = images.slice(0, MOST_PICTURES);
      await siteApi.post("/rooms/messages", { room_id: id, ...words, images: sent });
      // Several messages that came back have become one, and may have brought more pictures than it holds.
      const left = images.slice(MOST_PICTURES);
      if (left.length > 0) writing.write(({ images }) => ({ images: [...left, ...images] }));
      await messages.reload();
    },
    `room ${id}`,
  );
  return (
    <section className="l-room-talk" aria-label={title}>
      <header>
        <TextButton onClick={onChoose}>☰ 会话</TextButton>
        <h1 translate="no">{title}</h1>
      </header>
      <Arriving of={messages}>
        {said => (
          <Messages
            key={id}
            said={said}
            sent={writing.sent}
            reader={user?.id ?? ""}
            name={user?.name ?? ""}
            today={new Date().toDateString()}
          />
        )}
      </Arriving>
      <RoomDraft writing={writing} />
    </section>
  );
}

/** Before the first room is chosen. */
export const NoRoom = () => (
  <section className="l-room-talk">
    <header>
      <h1>请选择一个会话</h1>
    </header>
    <p className="empty">你可以选择公共聊天室或发起一个私信</p>
    <RoomDraft />
  </section>
);

/** The same list when there is nothing new, so that nothing is drawn again. */
async function withNewer(room_id: string, before: RoomMessage[] = []): Promise<RoomMessage[]> {
  const after_id = before.at(-1)?.id ?? "0";
  const newer = await siteApi.list<RoomMessage>("/rooms/messages", { room_id, after_id });
  return newer.length ? [...before, ...newer] : before;
}

interface MessagesParts {
  said: RoomMessage[];
  /** What the reader has said and the room doesn't have yet. */
  sent: Writing<RoomWords>["sent"];
  /** Who reads. */
  reader: string;
  name: string;
  /** It goes by while the room is open, and what was said then needs its day. */
  today: string;
}

const Messages = memo(function Messages({ said, sent, reader, name, today }: MessagesParts) {
  const box = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLOListElement>(null);
  const isReadingEnd = useRef(true);
  const top = useRef(0);
  const heard = useRef(said.length);
  /** Whoever scrolls back before the browser has told of this leaves the end, too. */
  const goToEnd = useCallback((outer: HTMLDivElement) => {
    outer.scrollTop = outer.scrollHeight;
    top.current = outer.scrollTop;
  }, []);

  // As a live region, the whole room would be read out when it opens.
  useEffect(() => {
    const news = said.slice(heard.current).map(({ user_name, content }) => `${user_name} ${content}`);
    heard.current = said.length;
    if (news.length > 0) speak(news.join("\n"));
  }, [said]);

  // Whoever reads further up stays there, whatever arrives, loads or grows.
  useEffect(() => {
    const [outer, inner] = [box.current, list.current];
    if (!outer || !inner) return undefined;
    const observer = new ResizeObserver(() => {
      if (isReadingEnd.current) goToEnd(outer);
    });
    observer.observe(outer);
    observer.observe(inner);
    const place = createPlace({ box: outer, rows: inner });
    return () => {
      observer.disconnect();
      place.end();
    };
  }, [goToEnd]);
  useLayoutEffect(() => {
    if (sent.length === 0 || !box.current) return;
    isReadingEnd.current = true;
    goToEnd(box.current);
  }, [sent, goToEnd]);

  return (
    <div
      ref={box}
      className="l-messages"
      onScroll={({ currentTarget }) => {
        // A picture that has just come makes the list longer too. Only who scrolls back leaves the end.
        const isBack = currentTarget.scrollTop < top.current;
        top.current = currentTarget.scrollTop;
        isReadingEnd.current = isAtEnd(currentTarget) || (isReadingEnd.current && !isBack);
      }}
    >
      <ol ref={list}>
        {said.map(message => (
          <Message key={message.id} message={message} isOwn={message.user_id === reader} today={today} />
        ))}
        {sent.map(({ words }, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the same words may be sent twice
          <li key={place} className="l-msg own" aria-busy="true">
            <p className="l-msg-by">
              <b translate="no">{name}</b>
            </p>
            <Words {...words} />
          </li>
        ))}
      </ol>
    </div>
  );
});

interface MessageParts extends Pick<MessagesParts, "today"> {
  message: RoomMessage;
  isOwn: boolean;
}

const Message = memo(function Message({ message, isOwn, today }: MessageParts) {
  return (
    <li className={`l-msg${isOwn ? " own" : ""}`}>
      <p className="l-msg-by">
        <b translate="no">{message.user_name}</b>
        <Time at={message.created_at}>{time => (time.toDateString() === today ? hourOf(time) : dayAndTime(time))}</Time>
      </p>
      <Words {...message} />
    </li>
  );
});

const Words = ({ content, images }: RoomWords) => (
  <>
    <p className="l-msg-text" translate="no">
      {content}
    </p>
    {images.length > 0 && (
      <div className="l-msg-pictures">
        {images.map((address, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the same picture may stand there twice
          <img key={place} src={address} alt="" />
        ))}
      </div>
    )}
  </>
);
