import type { Save, Turn } from "../contract/library";
import type { NovelChapter } from "../contract/novel";
import { unescaped } from "../contract/sign-names";
import { takeStates } from "../kit/reply-text";
import { markupText } from "../story/markup-text";
import { choiceSign } from "../story/reply-parts";

const UNTITLED = "未题名章节";
const TURNS_IN_CHAPTER = 4;
const CHAPTER_LENGTH = 6500;

/** Gathers turns into chapters, but those that a written chapter already holds. */
export function sourceChapters(save: Save, written: NovelChapter[]): NovelChapter[] {
  const used = new Set(written.flatMap(chapter => chapter.turnIds));
  const chapters: NovelChapter[] = [];
  let current: NovelChapter | undefined;
  for (const [index, turn] of save.turns.entries()) {
    if (used.has(turn.id)) {
      current = undefined;
      continue;
    }
    const text = turnText(save, turn, index);
    if (!text) continue;
    const fits =
      current?.title === turn.title &&
      current.turnIds.length < TURNS_IN_CHAPTER &&
      current.text.length + text.length <= CHAPTER_LENGTH;
    if (current && fits) {
      current.turnIds.push(turn.id);
      current.text += `\n\n${text}`;
    } else {
      current = { id: turn.id, title: turn.title || UNTITLED, text, turnIds: [turn.id] };
      chapters.push(current);
    }
  }
  return chapters;
}

function turnText(save: Save, turn: Turn, index: number): string {
  const said = turn.replicaQuery ?? turn.action;
  // Nobody reads in a novel by which number or letter a choice was taken.
  const action = turn.replicaHideQuery ? "" : prose(choiceSign(said) ? turn.action : said);
  const body = turn.replicaHideAnswer ? "" : narration(index === 0 ? openingText(save, turn) : turn.text);
  return [action, body].filter(Boolean).join("\n\n");
}

/** A reply without the state lines that its author keeps in it. */
export function narration(reply: string): string {
  const { text, states } = takeStates(reply);
  return prose(states.length ? text.replace(WIDE_GAP, "\n\n") : reply);
}

/** An imported transcript has an opening of its own. */
function openingText(save: Save, first: Turn): string {
  if (save.replicaOpening) return save.replicaOpening;
  return save.turns[1]?.kind === "import" ? "" : first.text;
}

const PAGE_CODE = /```(?:html?|css|javascript|js)[^\S\n]*\n[\s\S]*?```/gi;
const WIDE_GAP = /\n(?:[ \t]*\n){2,}/g;
const LOOKS_LIKE_TAG = /<[a-z][a-z0-9-]*[\s/>]/i;

/** The narration of a turn, without the page code and the tags that a reply may carry. */
export function prose(value: unknown): string {
  const written = String(value ?? "");
  const story = written.replace(PAGE_CODE, "");
  const text = (story === written ? story : story.replace(WIDE_GAP, "\n\n")).trim();
  if (!LOOKS_LIKE_TAG.test(text)) return unescaped(text).trim();
  return markupText(text).replace(WIDE_GAP, "\n\n").trim();
}
