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

/**
 * Has a text said by one of the system's voices, or by whichever speaks its language. `end` learns what went wrong. A text
 * that was stopped didn't: the user has muted everything, or had something else read aloud.
 */
export function sayAloud(text: string, end: (problem?: string) => void, voiceURI?: string): SpeechSynthesisUtterance {
  const words = new SpeechSynthesisUtterance(text);
  words.voice = speechSynthesis.getVoices().find(voice => voice.voiceURI === voiceURI) ?? null;
  words.lang = words.voice?.lang ?? spokenLanguage(text);
  words.addEventListener("end", () => end());
  words.addEventListener("error", ({ error }) => end(/^(?:interrupted|canceled)$/.test(error) ? undefined : error));
  // What is being read aloud elsewhere would come first.
  speechSynthesis.cancel();
  speechSynthesis.speak(words);
  return words;
}
