import { spokenLanguage } from "./text-language";

/**
 * The voices to choose from, Chinese ones first. Linux offers each voice in a hundred variants, thousands in all, which are
 * named after a plus sign; only the Chinese ones are worth choosing from.
 */
export const systemVoices = (): SpeechSynthesisVoice[] =>
  (globalThis.speechSynthesis?.getVoices() ?? [])
    .filter(voice => isChinese(voice) || !voice.name.includes("+"))
    .sort((one, other) => Number(isChinese(other)) - Number(isChinese(one)));

const isChinese = ({ lang }: SpeechSynthesisVoice): boolean => /^(zh|cmn|yue|hak|nan|wuu)\b/i.test(lang);

interface Speaker {
  voiceURI?: string;
  /** Without a voice of their own, they speak that of the text. */
  language?: string;
  /** 1 when absent. */
  rate?: number;
}

/**
 * Has a text said by one of the system's voices. `end` learns what went wrong, and gets an empty text when the words were
 * stopped: the user has muted everything, or had something else read aloud.
 */
export function sayAloud(
  text: string,
  end: (problem?: string) => void,
  { voiceURI, language = spokenLanguage(text), rate = 1 }: Speaker = {},
): SpeechSynthesisUtterance {
  if (document.documentElement.matches(".muted")) throw new Error("已开启全局静音，可在「阅读与外观」中关闭。");
  const words = new SpeechSynthesisUtterance(text);
  words.voice = speechSynthesis.getVoices().find(voice => voice.voiceURI === voiceURI) ?? null;
  words.lang = words.voice?.lang ?? language;
  words.rate = rate;
  // WebKit on Linux tells of the end once more when the next text begins there.
  words.addEventListener("end", () => end(), { once: true });
  words.addEventListener("error", ({ error }) => end(/^(?:interrupted|canceled)$/.test(error) ? "" : error));
  // What is being read aloud elsewhere would come first.
  speechSynthesis.cancel();
  speechSynthesis.speak(words);
  return words;
}
