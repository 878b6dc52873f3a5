/**
 * The models that the site offers. The recommended ones come first where nobody has chosen.
 *
 * - `provider`: the character chat has groups for "minimax" and "deepseek". "tts", "image" and "transcription" speak,
 *   paint and listen.
 * - `price`: points for 1,000 tokens of a text, for one picture, or for one unit of speech.
 */
export interface ModelContent {
  model: string;
  label: string;
  provider: string;
  price: number;
  isRecommended?: boolean;
  isStable?: boolean;
}

export const models: ModelContent[] = [
  { model: "MiniMax-M2.1", label: "MiniMax M2.1", provider: "minimax", price: 6, isRecommended: true, isStable: true },
  { model: "MiniMax-M2.1-lightning", label: "MiniMax M2.1 极速", provider: "minimax", price: 9 },
  { model: "deepseek-chat", label: "DeepSeek 对话", provider: "deepseek", price: 4, isStable: true },
  { model: "deepseek-reasoner", label: "DeepSeek 推理", provider: "deepseek", price: 12 },
  { model: "speech-2.8-turbo", label: "语音 · 极速", provider: "tts", price: 5 },
  { model: "speech-2.8-hd", label: "语音 · 高清", provider: "tts", price: 8 },
  { model: "speech-2.8-turbo-async", label: "长文语音 · 极速", provider: "tts", price: 5 },
  { model: "speech-2.8-hd-async", label: "长文语音 · 高清", provider: "tts", price: 8 },
  { model: "image-01", label: "插画", provider: "image", price: 40 },
  { model: "listen-01", label: "听写", provider: "transcription", price: 0 },
];
