import { startOf } from "../story/plain-text";
import { html, type Markup } from "./markup";

/** Code between two fences. */
export interface CodeBlock {
  /** As it stands in the text, with its fences. */
  source: string;
  /** What follows the opening fence on its line. */
  label: string;
  body: string;
}

const FENCE = "```";

/** The prose of a text and its blocks of code, in their order. A fence that never closes is prose. */
export function cutAtCode(text: string): (string | CodeBlock)[] {
  const stretches: (string | CodeBlock)[] = [];
  let end = 0;
  for (let open = text.indexOf(FENCE); open >= 0; open = text.indexOf(FENCE, end)) {
    const line = text.indexOf("\n", open + FENCE.length);
    const close = line < 0 ? -1 : text.indexOf(FENCE, line + 1);
    if (close < 0) break;
    stretches.push(text.slice(end, open));
    end = close + FENCE.length;
    stretches.push({
      source: text.slice(open, end),
      label: text.slice(open + FENCE.length, line),
      body: text.slice(line + 1, close),
    });
  }
  stretches.push(text.slice(end));
  return stretches;
}

/** More than any model writes at once. A browser takes minutes to set a line of millions of characters. */
const PIECE_LENGTH = 16_000;
const PIECE_LINES = 400;

/**
 * Cuts a long text into pieces that a page can draw one by one. More text at the end leaves the earlier pieces as they
 * are, and code that is cut goes on as code.
 */
export function cutLongText(text: string): string[] {
  const pieces: string[] = [];
  let fence = "";
  let start = 0;
  do {
    const end = endOfPiece(text, start);
    const piece = fence + text.slice(start, end);
    fence = end < text.length ? openFence(piece) : "";
    pieces.push(fence ? `${piece}${piece.endsWith("\n") ? "" : "\n"}${FENCE}` : piece);
    start = end;
  } while (start < text.length);
  return pieces;
}

const LINE_LENGTH = 36;

/** A piece that its writer draws when it comes near the view. Until then it takes about as much room. */
export function waitingPiece(piece: string, writer: string): Markup {
  const height = piece.split("\n").reduce((sum, line) => sum + Math.ceil((line.length || 1) / LINE_LENGTH), 0);
  return html`<div class="wr-piece" data-writer="${writer}" style="--lines:${height}">${piece}</div>`;
}

/** The same for a text that is shown as it stands: together the pieces are the text. */
export function cutPlainText(text: string): string[] {
  const pieces: string[] = [];
  let start = 0;
  do {
    const end = endOfPiece(text, start);
    pieces.push(text.slice(start, end));
    start = end;
  } while (start < text.length);
  return pieces;
}

/** After a line, if one ends in time; else after a sentence, or wherever the room ends. */
function endOfPiece(text: string, start: number): number {
  const room = startOf(text.slice(start, start + PIECE_LENGTH + 1), PIECE_LENGTH);
  let end = 0;
  let lines = 0;
  for (let next = room.indexOf("\n"); next >= 0 && lines < PIECE_LINES; next = room.indexOf("\n", end)) {
    end = next + 1;
    lines++;
  }
  if (lines < PIECE_LINES && start + room.length === text.length) return text.length;
  if (end > 0) return start + end;
  const sentence = /^[\s\S]*[。！？!?][”」』]*/.exec(room)?.[0].length ?? 0;
  return start + (sentence > PIECE_LENGTH / 2 ? sentence : room.length);
}

/** The line that opens a block of code which doesn't end in this piece. */
function openFence(piece: string): string {
  const rest = cutAtCode(piece).at(-1) as string;
  const open = rest.indexOf(FENCE);
  const line = open < 0 ? -1 : rest.indexOf("\n", open);
  return line < 0 ? "" : rest.slice(open, line + 1);
}
