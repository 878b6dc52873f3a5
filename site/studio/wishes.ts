import type { FillRequest } from "../../contract/studio";
import { allMarks, dropMark, keepMark, readMark } from "../requests/lasting-marks";

type Wish = FillRequest["field"] | "voice" | "voice_trial" | "clone_trial" | "trial";

/** What an author is about to tell a model, by what it is about. It waits for them, whatever closes. */
export type Wishes = Partial<Record<Wish, string>>;

/** Each wish has a mark of its own: another window on the work may be writing another one. */
const marksOf = (userId: string, workId: string): string => `ltxy-studio-wishes:${userId}:${workId}:`;

const namesOf = async (marks: string): Promise<string[]> => (await allMarks()).filter(name => name.startsWith(marks));

export async function readWishes(userId: string, workId: string): Promise<Wishes> {
  const marks = marksOf(userId, workId);
  const wishes = (await namesOf(marks)).map(async name => {
    const mark = await readMark<{ text: string }>(name);
    return [name.slice(marks.length), typeof mark === "object" ? mark.text : ""];
  });
  return Object.fromEntries(await Promise.all(wishes));
}

export function keepWish(userId: string, workId: string, wish: Wish, text: string): void {
  const name = marksOf(userId, workId) + wish;
  if (text) keepMark(name, { text });
  else dropMark(name);
}

/** When the work is gone. */
export async function dropWishes(userId: string, workId: string): Promise<void> {
  for (const name of await namesOf(marksOf(userId, workId))) dropMark(name);
}
