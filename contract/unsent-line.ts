/** What has been typed on one page of a conversation, and not sent. */
export interface UnsentLine {
  name: string;
  /** Counts what was written on it. */
  at: number;
  words: string;
  /** Which of the words were sent without an answer so far. They are no part of it once a turn has come of them. */
  sent: { request: string; words: string }[];
}

/** The line without what has been played of it. Sent words that somebody has changed since stay. */
export function withoutPlayed<Line extends Pick<UnsentLine, "words" | "sent">>(
  line: Line,
  isPlayed: (request: string) => boolean,
): Line {
  const played = line.sent.filter(({ request }) => isPlayed(request));
  const words = played.reduce((text, sent) => without(text, sent.words), line.words);
  return { ...line, words, sent: line.sent.filter(one => !played.includes(one)) };
}

/** Takes lines out of a text, if they stand there as they are. */
function without(text: string, lines: string): string {
  const [all, gone] = [`\n${text}\n`, `\n${lines}\n`];
  const at = all.indexOf(gone);
  return at < 0 ? text : (all.slice(0, at) + all.slice(at + gone.length - 1)).slice(1, -1);
}
