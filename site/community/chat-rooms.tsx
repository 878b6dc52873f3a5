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
  return user ? <Rooms /> : <SignInFirst />;
}

/** Somebody may have written to the reader for the first time. */
const NEW_ROOMS_MS = 15_000;

function Rooms() {
  const rooms = useLoaded(() => siteApi.get<RoomLists>("/rooms"), "rooms", { everyMs: NEW_ROOMS_MS });
  const navigate = useNavigate();
  const location = useLocation();
  /** In a narrow window, whose way back leads from a room to the rooms. */
  const entered: string = location.state?.room ?? "";
  const [left, setLeft] = useState(entered);
  /** The rooms that were opened. Each keeps what is written there until the reader comes back. */
  const [opened, setOpened] = useState<string[]>(entered ? [entered] : []);
  const [current, setCurrent] = useState(entered);
  /** A narrow window shows either the rooms or one of them. */
  const [isChoosing, setChoosing] = useState(!entered);
  if (left !== entered) {
    setLeft(entered);
    if (entered) show(entered);
    else setChoosing(true);
  }
  const choices = useRef(0);
  const box = useRef<HTMLDivElement>(null);
  useKeyboardViewport();
  // What had the focus may be hidden now. On a screen that is touched, a field would bring up the keyboard.
  useEffect(() => {
    const places = box.current?.querySelectorAll<HTMLElement>(isChoosing ? ".l-room[aria-current]" : "textarea") ?? [];
    if (matchMedia("(pointer: fine)").matches) [...places].find(one => one.checkVisibility())?.focus();
  }, [isChoosing]);

  function show(id: string): void {
    setOpened(known => (known.includes(id) ? known : [...known, id]));
    setCurrent(id);
    setChoosing(false);
  }
  function openRoom(id: string): void {
    choices.current++;
    if (matchMedia("(max-width: 768px)").matches) void navigate(location, { state: { room: id } });
    else show(id);
  }

  async function openDirectMessage(target_user_id: string): Promise<void> {
    const choice = ++choices.current;
    const { room_id } = await siteApi.post<{ room_id: string }>("/rooms/direct", { target_user_id });
    await rooms.reload();
    // The reader may have gone elsewhere meanwhile.
    if (choice === choices.current) openRoom(room_id);
  }

  return (
    <div ref={box} className={`l-rooms${isChoosing ? " l-choosing" : ""}`}>
      <RoomSide rooms={rooms} current={current} onOpen={openRoom} onDirect={openDirectMessage} />
      {!current && <NoRoom />}
      {opened.map(id => (
        <Activity key={id} mode={id === current ? "visible" : "hidden"}>
          <RoomTalk
            id={id}
            title={titleOf(id, rooms.value)}
            onChoose={() => (entered ? void navigate(-1) : setChoosing(true))}
          />
        </Activity>
      ))}
    </div>
  );
}

function titleOf(id: string, { publics, directs }: RoomLists = { publics: [], directs: [] }): string {
  const room = publics.find(one => one.id === id);
  return room ? `👥 ${room.name}` : `👤 ${directs.find(one => one.room_id === id)?.peer_name || "私信"}`;
}
