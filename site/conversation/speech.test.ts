// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { requestSpeech } from "./speech";

const answer = vi.hoisted(() => ({ isYes: true, questions: [] as string[] }));
vi.mock("../controls/ask", () => ({
  ask: async (question: string) => {
    answer.questions.push(question);
    return answer.isYes;
  },
}));

afterEach(() => {
  localStorage.clear();
  answer.questions = [];
});

const request = { text: "雾里有灯。", voice_id: "female-yujie", model: "speech-2.8-hd" };

/** What is sent to "/tts", or why nothing is. */
async function speak(quote: object, { highest = "", isYes = true, provider = "" } = {}) {
  const sent: Record<string, unknown>[] = [];
  answer.isYes = isYes;
  localStorage.setItem("ltxy_voice_max_cost", highest);
  vi.stubGlobal("fetch", async (address: string, { body }: RequestInit) => {
    if (address === "/api/tts/quote") return Response.json({ code: 0, data: quote });
    const { max_cost, accept_voice_fee } = JSON.parse(String(body));
    sent.push({ max_cost, accept_voice_fee });
    return Response.json({ code: 0, data: { url: "/assets/stored/a.mp3" } });
  });
  const failure = await requestSpeech({ ...request, ...(provider && { provider: "byok" as const }) }).then(
    () => "",
    (error: Error) => error.message,
  );
  return failure || sent;
}

test("speaking costs no more than was agreed", async () => {
  expect(await speak({ cost: 80, voice_fee: 0 })).toEqual([{ max_cost: 80, accept_voice_fee: false }]);
  expect(answer.questions.splice(0)).toEqual([expect.stringContaining("80 积分")]);
  expect(await speak({ cost: 80, voice_fee: 0 }, { isYes: false })).toEqual([]);
  answer.questions = [];
  expect(await speak({ cost: 0, voice_fee: 0 })).toEqual([{ max_cost: 0, accept_voice_fee: false }]);
  expect(await speak({ cost: 80, voice_fee: 0 }, { highest: "100" })).toEqual([
    { max_cost: 100, accept_voice_fee: false },
  ]);
  expect(await speak({ cost: 80, voice_fee: 0 }, { highest: "0" })).toBe(
    "超过本次语音积分上限，请缩短回复或在语音费用设置中调整",
  );
  expect(await speak({}, { highest: "0", provider: "byok" })).toEqual([{}]);
  expect(answer.questions).toEqual([]);
});

test("a voice's own fee is asked about once its maker has agreed to it", async () => {
  const fee = { cost: 80, voice_fee: 500 };
  expect(await speak(fee)).toBe("请先让音色创建者确认首次音色使用费");
  expect(answer.questions).toEqual([]);
  expect(await speak({ ...fee, voice_fee_owner: true })).toEqual([{ max_cost: 580, accept_voice_fee: true }]);
  expect(await speak({ ...fee, voice_fee_owner: true }, { isYes: false })).toBe("已取消音色启用");
  expect(answer.questions[0]).toBe("此音色首次启用需支付 500 积分，另加本次合成 80 积分。是否启用？");
});
