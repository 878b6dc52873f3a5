import { Activity, useEffect, useRef, useState } from "react";
import { useLocation, useNavigate } from "react-router";
import type { RoomLists } from "../../contract/online";
import { useKeyboardViewport } from "../controls/keyboard-viewport";
import { SignInFirst } from "../controls/outcome";
import { useLoaded } from "../controls/use-loaded";
import { useSession } from "../requests/session";
import { siteApi } from "../requests/site-api";
import { RoomSide } from "./room-side";
import { NoRoom, RoomTalk } from "./room-talk";
import "./community.css";
import "./rooms.css";

/** The open rooms, the reader's own talks with others, and friends. */
export function ChatRooms() {
  const { user } = useSession();
  return user ? <Rooms reader={user.id} /> : <SignInFirst />;
}

/** Somebody may have written to the reader for the first time. */
const NEW_ROOMS_MS = 15_000;

/** What the history knows of an open room, also while a post of the forum beside it is read. */
export interface SocialEntry {
  /** Whoever signs in next may not be let in. */
  reader?: string;
  room?: string;
  /** What the entry before it shows: the rooms in place of this one, or the posts. */
  below?: "rooms" | "posts";
}

function Rooms({ reader }: { reader: string }) {
  const rooms = useLoaded(() => siteApi.get<RoomLists>("/rooms"), "rooms", { everyMs: NEW_ROOMS_MS });
  const navigate = useNavigate();
  const location = useLocation();
  /** The history holds it, so that the way back leads to the room from other pages, and in a narrow window to the rooms. */
  const { room = "", below }: SocialEntry = location.state?.reader === reader ? location.state : {};
  const [last, setLast] = useState(room);
  /** While the rooms are shown in its place, it is still marked there. */
  const [current, setCurrent] = useState(room);
  if (last !== room) {
    setLast(room);
    if (room) setCurrent(room);
  }
  /** Each keeps what is written there until the reader comes back. */
  const [opened, setOpened] = useState<string[]>([]);
  if (current && !opened.includes(current)) setOpened([...opened, current]);
  const isChoosing = !room;
  const choices = useRef(0);
  const box = useRef<HTMLDivElement>(null);
  useKeyboardViewport();
  // What had the focus may be hidden now. On a screen that is touched, a field would bring up the keyboard.
  useEffect(() => {
    const places = box.current?.querySelectorAll<HTMLElement>(isChoosing ? ".l-room[aria-current]" : "textarea") ?? [];
    if (matchMedia("(pointer: fine)").matches) [...places].find(one => one.checkVisibility())?.focus();
  }, [isChoosing]);

  function openRoom(id: string): void {
    choices.current++;
    const below = matchMedia("(max-width: 768px)").matches ? "rooms" : undefined;
    // The history is slower than whoever types on at once.
    setCurrent(id);
    void navigate(location, { replace: !below, state: { reader, room: id, below } satisfies SocialEntry });
  }
  const showRooms = () => void (below === "rooms" ? navigate(-1) : navigate(location, { replace: true }));

  async function openDirectMessage(target_user_id: string): Promise<void> {
    const choice = ++choices.current;
    const { room_id } = await siteApi.post<{ room_id: string }>("/rooms/direct", { target_user_id });
    await rooms.reload();
    // The reader may have gone elsewhere meanwhile, or be writing in the room that is open.
    const isWriting = document.activeElement?.matches(".l-room-talk textarea:not(:placeholder-shown)");
    if (choice === choices.current && box.current && !isWriting) openRoom(room_id);
  }

  return (
    <div ref={box} className={`l-rooms${isChoosing ? " l-choosing" : ""}`}>
      <RoomSide rooms={rooms} current={current} onOpen={openRoom} onDirect={openDirectMessage} />
      {!current && <NoRoom />}
      {opened.map(id => (
        <Activity key={id} mode={id === current ? "visible" : "hidden"}>
          <RoomTalk id={id} title={titleOf(id, rooms.value)} onChoose={showRooms} />
        </Activity>
      ))}
    </div>
  );
}

/** Until the lists are there, nobody knows whether it is open to everybody. */
function titleOf(id: string, lists: RoomLists | undefined): string {
  if (!lists) return "会话";
  const room = lists.publics.find(one => one.id === id);
  return room ? `👥 ${room.name}` : `👤 ${lists.directs.find(one => one.room_id === id)?.peer_name || "私信"}`;
}
