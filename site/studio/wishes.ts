import type { FillRequest } from "../../contract/studio";
import { dropWords } from "../controls/kept-words";
import { useWords } from "../controls/reader";
import { change, type Store, usePart } from "../controls/store";
import { useEditor } from "./editor-context";

/** What an author is about to tell a model. It waits for them, whatever closes. */
export type Wish = Store<{ text: string }>;

type Subject = FillRequest["field"] | "voice" | "voice_trial" | "clone_trial" | "trial";

/** Gives what is written now, and where it can be changed. */
export function useWish(subject: Subject): [text: string, wish: Wish] {
  const wish = useWords(wishesOf(useEditor().id) + subject, { text: "" }, wordsIn);
  return [usePart(wish, ({ text }) => text), wish];
}

const wishesOf = (workId: string): string => `wish ${workId}:`;

const wordsIn = (wish: Wish["state"]): Wish["state"] | undefined => (wish.text ? wish : undefined);

export const setWish = (wish: Wish, text: string): void => change(wish, { text });

/** What a model hasn't answered can be sent once more, unless its author has begun something else. */
export function giveBackWish(wish: Wish, text: string): void {
  if (!wish.state.text) setWish(wish, text);
}

/** When the work is gone. */
export const dropWishes = (workId: string): Promise<void> => dropWords(wishesOf(workId));
