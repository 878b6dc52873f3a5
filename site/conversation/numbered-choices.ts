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
  const choices = choiceList(labels);
  const { answer = "", generated = true } = messages.at(-1) ?? {};
  if (!choices || !answer.endsWith(choices)) return new Map();
  // On the page it may be too far from view to be drawn. What stands in another document loads nothing.
  const { body } = document.implementation.createHTMLDocument();
  showMessage(body, texts.quickly(answer), { isArriving: true });
  const list = body.querySelector<HTMLOListElement>(":is(body, body > :last-child) > ol:last-child");
  const own = [...(list?.children ?? [])].slice(0, -labels.length);
  if (!list || own.length === 0) return new Map();
  const lines = [...own.map(line => (generated ? line.textContent.trim() : "")), ...labels];
  return new Map(lines.map((line, at) => [list.start + at, line]));
}
