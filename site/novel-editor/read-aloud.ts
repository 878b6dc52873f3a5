import { withoutEmphasis } from "../../kit/reply-text";
import { sayAloud } from "../../kit/system-voices";
import { spokenLanguage } from "../../kit/text-language";

export interface Reader {
  /** False when there is nothing to read. */
  read(text: string): boolean;
  stop(): void;
  isReading(): boolean;
}

interface ReaderParts {
  onStop(): void;
  onFailure(): void;
}

/** Reads texts aloud with the system's voice, sentence by sentence: many voices break off in the middle of long ones. */
export function createReader({ onStop, onFailure }: ReaderParts): Reader {
  /** What is being said. Held here also because the browser forgets an utterance that nothing refers to. */
  let current: SpeechSynthesisUtterance | null = null;

  function stop(): void {
    if (!current) return;
    current = null;
    speechSynthesis.cancel();
    onStop();
  }

  function say(pieces: string[], at: number, language: string): void {
    const piece = pieces[at];
    if (piece === undefined) {
      stop();
      return;
    }
    const words = sayAloud(
      piece,
      problem => {
        if (current !== words) return;
        if (problem === undefined) return say(pieces, at + 1, language);
        stop();
        if (problem) onFailure();
      },
      { language },
    );
    current = words;
  }

  return {
    read(text) {
      stop();
      const pieces = speechPieces(withoutEmphasis(text));
      if (pieces.length > 0) say(pieces, 0, spokenLanguage(text));
      return pieces.length > 0;
    },
    stop,
    isReading: () => current !== null,
  };
}

/** "1.8 米" is no end of a sentence. */
const IN_SENTENCE = String.raw`(?:[^\n\p{Sentence_Terminal}]|(?<=\d)\.(?=\d))`;

/** A long sentence is parted where its reader would breathe, and within a word only where there is no other place. */
const PIECE = new RegExp(
  String.raw`${IN_SENTENCE}{1,180}(?:\p{Sentence_Terminal}|(?=\n|$))|${IN_SENTENCE}{1,179}[\s，、；]|${IN_SENTENCE}{1,180}|\p{Sentence_Terminal}`,
  "gu",
);

export const speechPieces = (text: string): string[] => text.match(PIECE) ?? [];
