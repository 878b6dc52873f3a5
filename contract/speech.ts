import { wholePoints } from "./whole-points";

/** What characters can be heard with. */

/** Voices of the speech service by their id. */
export const chatVoices = [
  { id: "Chinese (Mandarin)_Lyrical_Voice", label: "女声·抒情" },
  { id: "Chinese (Mandarin)_HK_Flight_Attendant", label: "女声·港风空乘" },
  { id: "female-shaonv", label: "女声·少女" },
  { id: "female-tianmei", label: "女声·甜美" },
  { id: "female-chengshu", label: "女声·成熟" },
  { id: "female-yujie", label: "女声·御姐" },
  { id: "male-qn-jingying", label: "男声·精英少年" },
  { id: "male-qn-qingse", label: "男声·温和青涩" },
  { id: "male-qn-badao", label: "男声·霸道总裁" },
  { id: "English_Graceful_Lady", label: "英文·优雅女士" },
  { id: "Japanese_Whisper_Belle", label: "日文·温柔女声" },
] as const;

export const speechModels = [
  { id: "speech-2.8-turbo", label: "同步语音 T2A · 极速 turbo" },
  { id: "speech-2.8-hd", label: "同步语音 T2A · 高清 hd" },
  { id: "speech-2.8-turbo-async", label: "异步长文本 T2A Async · 极速 turbo" },
  { id: "speech-2.8-hd-async", label: "异步长文本 T2A Async · 高清 hd" },
] as const;

/** A choice that was kept may name a model of the generation before. */
export function normalizeSpeechModel(id: string | null): string {
  const present = id?.replace(/^speech-2\.6-/, "speech-2.8-");
  return speechModels.find(model => model.id === present)?.id ?? "speech-2.8-turbo";
}

/** By which speech is paid: a Chinese character counts twice. */
export const speechUnits = (text: string): number =>
  [...text].reduce((sum, sign) => sum + (/\p{Script=Han}/u.test(sign) ? 2 : 1), 0);

/** `price` is that of one unit, which may be a part of a point. */
export const speechCost = (price: number, text: string): number => wholePoints(price * speechUnits(text));
