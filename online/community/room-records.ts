import type { RoomMessage } from "../../contract/online";
import type { PeopleRecords } from "../readers/people";
import type { WordRecords } from "../requests/forced-words";
import type { MediaRecords } from "../requests/media";

export interface RoomRecords extends PeopleRecords, MediaRecords, WordRecords {
  startedAt: number;
  rooms: Room[];
}

export interface Room {
  id: string;
  /** Empty where two talk. */
  name: string;
  /** Only they come in here. Absent, everybody does. */
  two?: [string, string];
  /** How much was said before what is kept. */
  earlier: number;
  /** Oldest first. */
  messages: StoredMessage[];
  /** Somebody is about to say it, at its time. */
  awaited?: Spoken;
}

export type Spoken = Omit<RoomMessage, "id" | "user_name">;

export type StoredMessage = Spoken & { id: number };
