/** The browser's own dictation, as far as it is used here. */
interface Recognition {
  lang: string;
  continuous: boolean;
  interimResults: boolean;
  onresult: ((event: RecognitionEvent) => void) | null;
  onerror: ((event: { error: string }) => void) | null;
  onend: (() => void) | null;
  start(): void;
  stop(): void;
}

interface RecognitionEvent {
  resultIndex: number;
  results: ArrayLike<{ isFinal: boolean; 0: { transcript: string } }>;
}

export type SpeechRecognizer = Pick<Recognition, "start" | "stop">;

interface RecognizerParts {
  onFinal(text: string): void;
  /** What it makes of the words until it is sure of them. */
  onInterim?(text: string): void;
  onError?(code: string): void;
  onEnd?(): void;
  lang?: string;
}

/** Writes down one utterance. Nothing in a browser that can't. */
export function createSpeechRecognizer({
  onFinal,
  onInterim,
  onError,
  onEnd,
  lang = "zh-CN",
}: RecognizerParts): SpeechRecognizer | undefined {
  const { SpeechRecognition, webkitSpeechRecognition } = globalThis as {
    SpeechRecognition?: new () => Recognition;
    webkitSpeechRecognition?: new () => Recognition;
  };
  const Recognizer = SpeechRecognition ?? webkitSpeechRecognition;
  if (!Recognizer) return undefined;
  const recognizer = new Recognizer();
  Object.assign(recognizer, { lang, continuous: false, interimResults: true });
  recognizer.onresult = ({ results, resultIndex }) => {
    const heard = Array.from(results).slice(resultIndex);
    const textOf = (isFinal: boolean) =>
      heard
        .filter(result => result.isFinal === isFinal)
        .map(result => result[0].transcript)
        .join("");
    if (textOf(true)) onFinal(textOf(true));
    if (textOf(false)) onInterim?.(textOf(false));
  };
  recognizer.onerror = ({ error }) => onError?.(error);
  recognizer.onend = () => onEnd?.();
  return recognizer;
}
