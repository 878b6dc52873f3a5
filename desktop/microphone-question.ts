import type { Platform } from "./platform/types";

/** Whether one recording may begin. Nothing is remembered: every recording asks anew. */
export async function askForMicrophone(platform: Pick<Platform, "ask">): Promise<boolean> {
  const answer = await platform.ask({
    message: "允许本次语音输入使用麦克风？",
    detail: "说话的片段将发送到你选定的转录服务。",
    buttons: ["取消", "允许本次使用"],
    cancel: 0,
  });
  return answer === 1;
}
