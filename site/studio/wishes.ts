import type { FillRequest } from "../../contract/studio";
import { dropMark, keepMark, readMark } from "../requests/lasting-marks";

type Wish = FillRequest["field"] | "voice" | "voice_trial" | "clone_trial" | "trial";

/** What an author is about to tell a model, by what it is about. It waits for them, whatever closes. */
export type Wishes = Partial<Record<Wish, string>>;

const markOf = (userId: string, workId: string): string => `ltxy-studio-wishes:${userId}:${workId}`;

export async function readWishes(userId: string, workId: string): Promise<Wishes> {
  const mark = await readMark<Wishes>(markOf(userId, workId));
  return typeof mark === "object" ? mark : {};
}

export const keepWishes = (userId: string, workId: string, wishes: Wishes): void =>
  keepMark(markOf(userId, workId), wishes);

/** When the work is gone. */
export const dropWishes = (userId: string, workId: string): void => dropMark(markOf(userId, workId));
