import type { Book, Choice, Flags, Requirement, Save, StoryNode, Turn } from "../contract/library";
import { isRecord } from "../contract/loose-values";
import { readableOpening } from "./placeholders";

// Validation asks for the mode before a book is checked, so both records may hold anything.
interface Narrated {
  narration?: unknown;
}

/** "choice", "free" or "mixed"; an unknown mode of the author's reads like "mixed". */
export const sceneMode = (book: Narrated, node: Narrated): string =>
  readMode(node.narration) || readMode(book.narration) || "mixed";

export const sceneEnded = (node: { ending?: unknown }): boolean => node.ending === true;

export const hasFreeAction = (book: Narrated, node: Narrated & { ending?: unknown }): boolean =>
  !sceneEnded(node) && sceneMode(book, node) !== "choice";

export function permits(requirement: Requirement | undefined, flags: Flags): boolean {
  const isSet = (key: string) => Object.hasOwn(flags, key) && Boolean(flags[key]);
  if (!requirement) return true;
  if (typeof requirement === "string") return isSet(requirement);
  if (Array.isArray(requirement)) return requirement.every(isSet);
  return Object.entries(requirement).every(([key, value]) => Object.hasOwn(flags, key) && flags[key] === value);
}

/** The choices that may be played now. */
export const availableChoices = (save: Pick<Save, "book" | "turns">): Choice[] =>
  choicesAt(save.book, nodeAt(save), latestTurn(save).flags);

export function choicesAt(book: Book, node: StoryNode, flags: Flags): Choice[] {
  if (sceneEnded(node) || sceneMode(book, node) === "free") return [];
  return (node.choices ?? []).filter(choice => permits(choice.requires, flags));
}

/** What follows the latest reply: the open choices, which can be taken by their numbers. */
export const choiceList = (labels: string[]): string =>
  labels.length > 0 ? `\n\n${labels.map((label, index) => `${index + 1}. ${label}`).join("\n")}` : "";

/** The number by which an action takes one of them, from 1. Chinese keyboards also write it in full width. */
export function choiceNumber(action: string): number | undefined {
  const [, number] = /^\s*([\d０-９]+)[.．、。]?\s*$/.exec(action) ?? [];
  return number === undefined ? undefined : Number(number.normalize("NFKC"));
}

/** Authors and players write replies too. Who wrote those of a transcript isn't known; their file says that it was a model. */
export const isGenerated = ({ kind, replicaRefreshStatus: refreshed }: Turn): boolean =>
  kind === "model" || kind === "import" || refreshed === "generated" || refreshed === "same_result";

/** The reply alone. A greeting, even an empty one, stands in the place of the opening's text. */
export const tellingOf = ({ replicaOpening, turns, book, identityFields }: Save, index: number): string =>
  index === 0 && replicaOpening !== undefined
    ? readableOpening(replicaOpening, book, identityFields)
    : (turns[index]?.text ?? "");

/** The scene as its player read it. An opening without a greeting stands above the messages; a transcript brings its own. */
export function sceneAsRead(save: Save, index: number): string {
  const [first, second] = save.turns;
  const told = tellingOf(save, index);
  if (told || index > 0 || !first || second?.kind === "import") return told;
  return readableOpening(first.text, save.book, save.identityFields);
}

/** The turn on which a story stands. */
export function latestTurn(save: Pick<Save, "turns">): Turn {
  const turn = save.turns.at(-1);
  if (!turn) throw new Error("这份存档里没有可读的回合。");
  return turn;
}

/** The node on which a story stands. */
export function nodeAt(save: Pick<Save, "book" | "turns">): StoryNode {
  const { nodeId } = latestTurn(save);
  const node = save.book.nodes.find(({ id }) => id === nodeId);
  if (!node) throw new Error("存档所在的章节不在作品中。");
  return node;
}

/**
 * Whether a story still stands where somebody saw it. A new picture makes another record of the turn, and an action that
 * was corrected may have led elsewhere.
 */
export function standsAt(save: Pick<Save, "turns">, seen: Turn | undefined): boolean {
  const { id, nodeId } = latestTurn(save);
  return seen?.id === id && seen.nodeId === nodeId;
}

/** Older books keep the mode in a record. */
function readMode(narration: unknown): string {
  const mode = isRecord(narration) ? narration.mode : narration;
  return typeof mode === "string" ? mode : "";
}
