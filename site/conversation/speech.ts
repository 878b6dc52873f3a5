import { speechCost } from "../../contract/speech";
import { ask } from "../controls/ask";
import { recall } from "../requests/page-memory";
import { siteApi } from "../requests/site-api";

export interface SpeechRequest {
  text: string;
  voice_id: string;
  model: string;
  /** With a speech model of the reader's own. */
  provider?: "byok";
  byok_id?: string;
}

/** Both costs are in points. */
interface SpeechQuote {
  cost: number;
  /** Paid once for a voice that somebody has made. */
  voice_fee: number;
  /** Whoever made the voice has agreed to the fee. */
  voice_fee_owner?: boolean;
}

/** The highest price of one request, as it was typed. Empty, there is none. */
export const HIGHEST_PRICE = "ltxy_voice_max_cost";

/**
 * Has a text spoken, within the price that the reader has set, and gives the sound's address: none when they don't want to
 * pay. `isAgreed`: they know already that it costs something.
 */
export async function requestSpeech(
  request: SpeechRequest,
  signal?: AbortSignal,
  isAgreed = false,
): Promise<{ url: string }> {
  if (request.provider === "byok") return siteApi.post("/tts", request, signal);
  const { cost, voice_fee, voice_fee_owner } = await siteApi.post<SpeechQuote>("/tts/quote", request, signal);
  const price = cost + voice_fee;
  const highest = recall(HIGHEST_PRICE);
  if (highest && Number(highest) < price) throw new Error("超过本次语音积分上限，请缩短回复或在语音费用设置中调整");
  if (voice_fee) {
    if (!voice_fee_owner) throw new Error("请先让音色创建者确认首次音色使用费");
    const question = `此音色首次启用需支付 ${voice_fee} 积分，另加本次合成 ${cost} 积分。是否启用？`;
    if (!(await ask(question, "启用"))) throw new Error("已取消音色启用");
  } else if (cost && !highest && !isAgreed) {
    if (!(await ask(`播放这条回复需要 ${cost} 积分，重听不再收费。${ABOUT_HIGHEST}`, "播放"))) return { url: "" };
  }
  const accepted = { max_cost: Number(highest || price), accept_voice_fee: !!voice_fee };
  return siteApi.post("/tts", { ...request, ...accepted }, signal);
}

const ABOUT_HIGHEST = "在「语音费用与上限」里填好上限后，不再询问。";

/** Before replies are spoken by themselves. `price`: points for one unit of text, once they are known. */
export async function agreesToSpeech(answer: string, price?: number): Promise<boolean> {
  if (recall(HIGHEST_PRICE)) return true;
  const example = price ? `，20 个汉字需要 ${speechCost(price, "字".repeat(20))} 积分` : "";
  return ask(`每条新回复都会合成语音，按字数扣除积分${example}。${ABOUT_HIGHEST}`, answer);
}

/** Browsers give the microphone to no other page. */
export const isSecurePage = (): boolean =>
  location.protocol === "https:" || ["localhost", "127.0.0.1"].includes(location.hostname);

export const hasSpeechRecognition = (): boolean =>
  "SpeechRecognition" in globalThis || "webkitSpeechRecognition" in globalThis;
