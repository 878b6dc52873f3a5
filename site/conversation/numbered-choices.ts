import { choiceList } from "../../story/world-scene";
import { showMessage } from "../texts/message";
import type { PlayState } from "./play-state";

/**
 * What the numbers below the latest reply stand for where the service counts otherwise. A model may end the reply with a list of
 * its own: readers see one list, which the story's choices go on. What an author has listed there can only be read.
 */
export function renumberedChoices({
  messages,
  config,
  texts,
}: Pick<PlayState, "messages" | "config" | "texts">): Map<number, string> {
  const labels = config?.suggested_questions ?? [];
  const last = messages.at(-1);
  if (labels.length === 0 || !last) return new Map();
  // On the page it may be too far from view to be drawn. What stands in another document loads nothing.
  const { body } = document.implementation.createHTMLDocument();
  showMessage(body, texts.quickly(last.answer), { isArriving: true });
  for (const end of body.querySelectorAll("br")) end.replaceWith("\n");
  const shown = [...body.querySelectorAll<HTMLLIElement>(":is(body, body > :last-child) > ol:last-child > li")];
  // They aren't repeated below a reply to a corrected action.
  const open = last.answer.endsWith(choiceList(labels)) ? labels : [];
  const own = shown.slice(0, shown.length - open.length);
  if (own.length === 0) return new Map();
  const lines = [...own.map(line => (last.generated === false ? "" : line.textContent.trim())), ...open];
  return new Map(shown.map((line, at) => [numberOf(line), lines[at] ?? ""]));
}

/** The number that a reader sees before a line of a list. In a list of an author's own markup, lines have no `value`. */
export function numberOf(line: HTMLLIElement): number {
  const { start, children } = line.parentElement as HTMLOListElement;
  return line.hasAttribute("value") ? line.value : start + [...children].indexOf(line);
}
