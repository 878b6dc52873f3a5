/**
 * The voices to choose from, Chinese ones first. Linux offers each voice in a hundred variants, thousands in all, which are
 * named after a plus sign; only the Chinese ones are worth choosing from.
 */
export const systemVoices = (): SpeechSynthesisVoice[] =>
  (globalThis.speechSynthesis?.getVoices() ?? [])
    .filter(voice => isChinese(voice) || !voice.name.includes("+"))
    .sort((one, other) => Number(isChinese(other)) - Number(isChinese(one)));

const isChinese = ({ lang }: SpeechSynthesisVoice): boolean => /^(zh|cmn|yue|hak|nan|wuu)\b/i.test(lang);
