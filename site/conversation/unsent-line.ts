import type { UnfinishedAnswer, UnfinishedRequest } from "../../contract/play";
import type { UnsentLine } from "../../contract/unsent-line";
import { holdName, onceLeft } from "../requests/hold-name";
import { allMarks, dropMark, keepMark, readMark } from "../requests/lasting-marks";
import { apiRequest, RequestFailure } from "../requests/site-api";
import { pageReader } from "../requests/site-token";
import { type Soon, soon } from "../requests/soon";
import { draftKey, lineKey, type PlayPlace, placeFields } from "./play-place";

/**
 * What has been typed in a conversation since it was opened on this page, and not sent. Nobody else has these words until the
 * conversation is left here. Then they wait, in its save, for whoever opens it next.
 */
export interface OpenLine {
  readonly place: PlayPlace;
  /** Empty for none. */
  readonly conversation: string;
  /** Where the words wait for the next page if this one ends before there is a conversation for them. */
  readonly behind: string;
  /** Whose it is. They take leave with it, also when somebody else has signed in. */
  readonly reader: ReturnType<typeof pageReader>;
  /** What the service is to know. Each change makes another record. */
  written: Written;
  /** What it has answered to last. */
  told?: Written;
  /** It is to be asked what others have left. */
  isAsking: boolean;
  /** What others have left and doesn't stand in the field yet. */
  found: UnsentLine[];
  onFound(): void;
  /** What is being sent. It isn't in the field, and comes back there when nothing comes of it. */
  underway: string;
  /** What the page's address has brought, and no part of the line as long as nobody has changed it. */
  brought: string;
  /** What stands under that until it has been sent. */
  covered: string;
  /** Tells the service what has been written since it was told last. */
  readonly telling: Soon;
  /** Settles when the service knows all of it, or can't be told. */
  keeping?: Promise<void>;
  /** Tells this browser's other pages that its words aren't left. */
  held?: Promise<(() => void) | null>;
}

type Written = Pick<UnfinishedRequest, "over" | "isLeft"> & { line: UnsentLine };

/** Typing rests. */
const REST_MS = 400;

export function openLine(place: PlayPlace, conversation = "", brought = "", behind = conversation): OpenLine {
  const name = crypto.randomUUID();
  const line: OpenLine = {
    place,
    conversation,
    behind,
    reader: pageReader(),
    written: { line: { name, at: 0, words: "", sent: [] } },
    isAsking: true,
    found: [],
    onFound() {},
    underway: "",
    brought,
    covered: "",
    telling: soon(REST_MS, () => keep(line)),
  };
  if (conversation) {
    // Before another page can see its mark.
    line.held = holdName(markOf(line));
    void keep(line);
  }
  return line;
}

/** Under which the browser has what the service doesn't know yet, and that a page has a line at all. */
const markOf = ({ place, behind, written }: OpenLine): string => `${lineKey(place, behind)}_${written.line.name}`;

/** Keeps the words once typing rests. */
export function write(line: OpenLine, words: string, sent = line.written.line.sent): void {
  if (!line.behind) return;
  const { written } = line;
  const at = written.line.at + 1;
  line.written = { over: written.over, line: { ...written.line, at, words, sent } };
  keepMark(markOf(line), line.written);
  line.held ??= holdName(markOf(line));
  if (line.conversation) line.telling.ask();
}

/** Leaves a line whose words have found their conversation. */
export function leaveBehind(line: OpenLine): void {
  // First, or whoever waits for the name would find them.
  if (line.behind) dropMark(markOf(line));
  letGo(line);
}

/** Gives what others have left. From then on it is to stand on this line. */
export function takeFound(line: OpenLine): UnsentLine[] {
  const found = line.found.splice(0);
  const { written } = line;
  line.written = { ...written, over: [...(written.over ?? []), ...found.map(({ name, at }) => ({ name, at }))] };
  return found;
}

/** The conversation or the whole page is left. */
export function leave(line: OpenLine): void {
  if (line.conversation) {
    line.written = { ...line.written, isLeft: true };
    // A page that ends can't wait for the answer to what it has told before, nor for the browser's marks.
    if (line.keeping || line.isAsking) void tell(line, line.written).catch(() => {});
    void keep(line);
  }
  letGo(line);
}

function letGo(line: OpenLine): void {
  void line.held?.then(free => free?.());
  delete line.held;
}

/** Whether others have the words by now, which had been left. */
export const isTaken = async (line: OpenLine): Promise<boolean> => (await tell(line, line.written)).isTaken;

export function keep(line: OpenLine): Promise<void> {
  line.telling.cancel();
  // What couldn't be told is told with the next letter, or by the next page that opens the conversation.
  line.keeping ??= tellAll(line)
    .catch(() => {})
    .finally(() => delete line.keeping);
  return line.keeping;
}

async function tellAll(line: OpenLine): Promise<void> {
  while (line.isAsking || line.told !== line.written) {
    const { written, isAsking } = line;
    line.isAsking = false;
    try {
      if (isAsking) for (const name of await marksBeside(line)) await tellMark(line, name);
      const { found } = await tell(line, { ...written, isAsking });
      line.found.push(...found);
    } catch (error) {
      line.isAsking ||= isAsking;
      throw error;
    }
    line.told = written;
    if (line.found.length > 0) line.onFound();
  }
  const { line: own, isLeft } = line.written;
  // The service has the words by now. From the mark they would come back after somebody has sent them elsewhere.
  if (own.words && !isLeft) keepMark(markOf(line), { line: { ...own, at: 0, words: "", sent: [] } });
  else dropMark(markOf(line));
}

function tell(
  { place, conversation, reader }: OpenLine,
  fields: Partial<UnfinishedRequest>,
): Promise<UnfinishedAnswer> {
  const body = { conversation_id: conversation, ...fields, ...placeFields(place) };
  return apiRequest("/conversations/unfinished", {
    method: "POST",
    body,
    keepalive: fields.isLeft,
    token: reader === pageReader() ? undefined : reader.token,
  });
}

/** Tells what a page of this browser has noted and perhaps could no longer tell. Not while somebody is still there. */
async function tellMark(line: OpenLine, name: string, wishes?: LockOptions): Promise<boolean> {
  const free = await holdName(name, wishes);
  const mark = free && (await readMark<Written>(name));
  try {
    if (mark) await tell(line, { ...(typeof mark === "string" ? readEarlier(mark) : mark), isLeft: true });
    if (mark) dropMark(name);
  } catch (error) {
    // What is refused stays noted, and is in nobody's way.
    if (!(error instanceof RequestFailure)) throw error;
  } finally {
    free?.();
  }
  return !!mark;
}

/** Asks once more when a page has gone that was still leaving. */
export async function awaitLeaving(line: OpenLine): Promise<void> {
  const askAfter = async (name: string) => {
    line.isAsking ||= await tellMark(line, name, onceLeft());
    await keep(line);
  };
  for (const name of await marksBeside(line)) askAfter(name).catch(() => {}); // the next page tells it
}

/** Of what this browser's other pages have typed in the same conversation. */
async function marksBeside(line: OpenLine): Promise<string[]> {
  const keys = [lineKey, draftKey].map(keyOf => keyOf(line.place, line.conversation));
  return (await allMarks()).filter(name => name !== markOf(line) && keys.some(key => name.startsWith(key)));
}

/** The first versions noted the words, alone or as the third of a list, behind those in whose place they stand. */
function readEarlier(mark: string): Written {
  let [over, words] = ["", mark];
  try {
    const noted = JSON.parse(mark);
    if (noted.line) return noted;
    if (Array.isArray(noted)) [, over, words] = noted;
  } catch {
    // The words themselves.
  }
  return { over: [{ name: over, at: 0 }], line: { name: crypto.randomUUID(), at: 1, words, sent: [] } };
}
