import { keptBeside } from "../../contract/kept-beside";
import type { Save, Turn } from "../../contract/library";

/** What the page knows of a save that has been opened. None of it belongs into the library. */
export interface OpenSave {
  tab: "story" | "history" | "people";
  /** How many of the latest turns stand on the page. */
  visibleTurns: number;
  /** On narrow windows the side column shows only when asked for. */
  hasOpenSide: boolean;
  /** What is told beside the story has been folded away. */
  hasFoldedFacts?: boolean;
  /** Where its reader was, and in which turn. */
  position?: { turnId: string; offset: number };
  /** The same in the list of its turns. */
  historyPosition?: { turnId: string; offset: number };
  /** The newest turn, when it was read as it arrived. */
  arrived?: Turn;
  /** The reply that the model is writing. It goes on when the reader is closed. */
  continuation?: Continuation;
  /** Why the last attempt brought no reply; until the next one. */
  failure?: { turnId: string; sentence: string };
  /** The turns have been searched for meetings, with so many people whom the player had registered. */
  searched?: number | "running";
}

export interface Continuation {
  action: string;
  /** What has arrived. */
  text: string;
  stop(): void;
}

export const TURNS_AT_FIRST = 8;

export const openSave = keptBeside(
  (_save: Save): OpenSave => ({ tab: "story", visibleTurns: TURNS_AT_FIRST, hasOpenSide: false }),
);
