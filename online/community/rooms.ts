import { type Fields, textOf } from "../../contract/loose-values";
import { MOST_PICTURES, type RoomLists, type RoomMessage } from "../../contract/online";
import { unixNow } from "../../contract/unix-time";
import { ServiceRefusal } from "../../service/service-request";
import { rooms as content } from "../content/rooms";
import { findTyped, nameOf, refuseAtNight, takesLetters, type User } from "../readers/people";
import { notFound, type Table, type UserCall } from "../requests/call";
import { isLonger, LONGEST_TEXT, readWords } from "../requests/fields";
import { refuseForcedWords } from "../requests/forced-words";
import { isPicture } from "../requests/media";
import { answerTo } from "./company";
import type { Room, RoomRecords, Spoken } from "./room-records";

/** Where readers talk with each other: rooms for everybody, and those of two. */
export const rooms: Table<RoomRecords> = {
  users: {
    "GET /rooms": ({ site, user }) => roomsOf(site, user),
    "GET /rooms/messages": ({ site, user }, { room_id, after_id }) => ({
      items: messagesIn(site, findRoom(site, user, room_id), Number(textOf(after_id)) || 0),
    }),
    "POST /user/blacklist": ({ site, user }, { target_id }) => {
      const near = writersTo(site, user).filter(one => !user.blocked.has(one.id));
      const target = findTyped(site.people, target_id, near);
      if (target === user) throw new ServiceRefusal("不能选择自己。", 400);
      user.blocked.add(target.id);
    },
    "DELETE /user/blacklist": ({ user }, { target_id }) => void user.blocked.delete(textOf(target_id)),
  },
  writers: {
    "POST /rooms/messages": say,
    "POST /rooms/direct": ({ site, user }, { target_user_id }) => ({
      room_id: roomOfTwo(site, user, findTyped(site.people, target_user_id)).id,
    }),
  },
};

/** Nobody speaks on the minute. */
const A_MINUTE = 67;

export function createRooms(startedAt: number): Room[] {
  let id = 0;
  return content.map(({ talk, name = "", earlier = 0, ...room }) => ({
    ...room,
    name,
    earlier,
    messages: talk.map(([by, text, minutesAgo, ...images]) => ({
      id: ++id,
      user_id: by,
      content: text,
      images,
      created_at: startedAt - minutesAgo * A_MINUTE,
    })),
  }));
}

function roomsOf(site: RoomRecords, user: User): RoomLists {
  const own = site.rooms.filter(room => room.two?.includes(user.id));
  const latest = ({ messages }: Room) => messages.at(-1)?.id ?? 0;
  return {
    publics: site.rooms
      .filter(room => !room.two)
      .map(room => ({ id: room.id, name: room.name, msg_count: room.earlier + room.messages.length })),
    directs: own
      .sort((a, b) => latest(b) - latest(a))
      .map(({ id, two = [] }) => {
        const peer_id = two.find(one => one !== user.id) ?? "";
        return { room_id: id, peer_id, peer_name: nameOf(site.people, peer_id) };
      }),
  };
}

function findRoom(site: RoomRecords, user: User, id: unknown): Room {
  const room = site.rooms.find(one => one.id === id);
  if (!room || (room.two && !room.two.includes(user.id))) throw notFound();
  return room;
}

function roomOfTwo(site: RoomRecords, user: User, target: User): Room {
  if (target === user) throw new ServiceRefusal("不能选择自己。", 400);
  refuseUnwanted(user, target);
  const known = site.rooms.find(({ two }) => two?.includes(user.id) && two.includes(target.id));
  if (known) return known;
  const room: Room = {
    // Browsers keep under it what is being written there, also when the service has begun anew.
    id: `direct-${[user.id, target.id].sort().join(".")}`,
    name: "",
    two: [user.id, target.id],
    earlier: 0,
    messages: [],
  };
  site.rooms.push(room);
  return room;
}

/** Who has written to somebody alone, the latest first. */
const writersTo = ({ rooms, people }: RoomRecords, user: User): User[] =>
  rooms
    .filter(({ two }) => two?.includes(user.id))
    .flatMap(({ messages }) => messages.findLast(one => one.user_id !== user.id) ?? [])
    .sort((a, b) => b.id - a.id)
    .flatMap(({ user_id }) => people.users.get(user_id) ?? []);

function refuseUnwanted(user: User, target: User | undefined): void {
  if (target && !takesLetters(target, user)) throw new ServiceRefusal("对方不接收你的私信。", 403);
}

/** Whoever comes in sees so much of what was said. */
const LATEST = 50;

function messagesIn(site: RoomRecords, room: Room, after: number): RoomMessage[] {
  hearOut(site, room);
  const later = after ? room.messages.filter(message => message.id > after) : room.messages.slice(-LATEST);
  return later.map(message => ({
    ...message,
    id: String(message.id),
    user_name: nameOf(site.people, message.user_id),
  }));
}

/** Whoever has typed long enough has said it. */
function hearOut(site: RoomRecords, room: Room): void {
  if (!room.awaited || room.awaited.created_at > Date.now() / 1000) return;
  keep(site, room, room.awaited);
  room.awaited = undefined;
}

/** Ids go on after another start of the service too, or an open page would wait for what it already has. */
function keep(site: RoomRecords, room: Room, message: Spoken): void {
  const newest = Math.max(site.startedAt * 1000, ...site.rooms.map(one => one.messages.at(-1)?.id ?? 0));
  room.messages.push({ ...message, id: newest + 1 });
}

function say({ site, user }: UserCall<RoomRecords>, fields: Fields): void {
  refuseAtNight(user);
  const room = findRoom(site, user, fields.room_id);
  for (const id of room.two ?? []) if (id !== user.id) refuseUnwanted(user, site.people.users.get(id));
  const content = textOf(fields.content);
  readWords(content);
  // It is kept with the spaces around it.
  if (isLonger(content, LONGEST_TEXT)) throw new Error("内容太长了。");
  refuseForcedWords(site, user, content);
  const images = Array.isArray(fields.images) ? fields.images.map(textOf) : [];
  if (images.length > MOST_PICTURES) throw new Error(`最多 ${MOST_PICTURES} 张图片`);
  if (!images.every(address => isPicture(site.media, address))) throw new Error("请重新选择图片。");
  const message = {
    user_id: user.id,
    content,
    images,
    created_at: unixNow(),
  };
  hearOut(site, room);
  keep(site, room, message);
  room.awaited ??= answerTo(site, room, message);
}
