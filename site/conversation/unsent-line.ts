import type { UnfinishedAnswer, UnfinishedRequest } from "../../contract/play";
import { recall, remember } from "../requests/page-memory";
import { siteApi } from "../requests/site-api";
import { draftKey, type PlayPlace, placeFields } from "./play-place";

/** What has been typed in a conversation and not sent. It belongs to the save, so that every window finds it. */
export interface UnsentLine {
  conversation: string;
  words: string;
  /** The line as the save has it. */
  kept: string;
  timer?: ReturnType<typeof setTimeout>;
  isBeingKept?: boolean;
}

/** Typing rests. */
const REST_MS = 400;

/** The line of a conversation that opens. What a window that was closed or killed could no longer keep goes first. */
export function openLine(place: PlayPlace, conversation: string, kept: string): UnsentLine {
  const words = recall(draftKey(place, conversation)) ?? kept;
  const line: UnsentLine = { conversation, words, kept };
  if (words !== kept) write(place, line, words);
  return line;
}

/** Keeps the words once typing rests. Until then the page's own storage has them. */
export function write(place: PlayPlace, line: UnsentLine, words: string): void {
  line.words = words;
  remember(draftKey(place, line.conversation), words);
  clearTimeout(line.timer);
  line.timer = setTimeout(() => void keep(place, line), REST_MS);
}

/** Keeps them now, because the page or the conversation may go. */
export async function keep(place: PlayPlace, line: UnsentLine): Promise<void> {
  clearTimeout(line.timer);
  if (line.isBeingKept) return;
  line.isBeingKept = true;
  const { conversation } = line;
  try {
    while (line.words !== line.kept) {
      const draft = line.words;
      const body: UnfinishedRequest = { conversation_id: conversation, draft, before: line.kept };
      const path = "/conversations/unfinished";
      const { is_others } = await siteApi.post<UnfinishedAnswer>(path, { ...body, ...placeFields(place) });
      // The save holds what somebody is typing in another window. These words stay in the page's own storage.
      if (is_others) break;
      line.kept = draft;
    }
    const key = draftKey(place, conversation);
    if (line.words === line.kept && recall(key) === line.words) remember(key, null);
  } catch {
    // The words stay in the page's own storage, and the next letter tries again.
  }
  line.isBeingKept = false;
}
