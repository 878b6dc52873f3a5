import { useEffect, useLayoutEffect, useState } from "react";
import type { MessageRow } from "../../contract/play";
import { change, usePart } from "../controls/store";
import { shownText } from "../conversation/message-row";
import { nothingTold, type Play } from "../conversation/play-state";
import { sendTurn } from "../conversation/play-turns";
import { listen } from "../requests/listen";
import {
  createReplyVoice,
  type ReplyVoice,
  type Spoken,
  silence,
  speakReply,
  unlockAudioPlayback,
} from "./reply-voice";
import { type CallParts, createVoiceCall, endCall, type VoiceCall } from "./voice-call";

/** Whoever waits on the telephone sooner reads a reply than waits for its sound. */
const LONGEST_WAIT_MS = 60_000;

/** The voice that reads replies, and the call in which it speaks. Both end with the conversation. */
export function useVoices(
  play: Play,
  openId: string,
  speech: ReplyVoice["speech"],
  isReading: boolean,
): { voice: ReplyVoice; call: VoiceCall } {
  const [voice] = useState(() => createReplyVoice(speech));
  const [call] = useState(() => createVoiceCall(partsOf(play, voice)));
  useLayoutEffect(() => {
    voice.speech = speech;
    call.parts = partsOf(play, voice);
    play.onReply = reply => {
      if (isReading && !call.state.isOn) void readOut(play, voice, reply);
    };
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: each conversation ends what the one before has left
  useEffect(
    () => () => {
      endCall(call);
      silence(voice);
    },
    [voice, call, play, openId],
  );
  const heard = usePart(voice, ({ playing, making }) => playing || making);
  const isGone = usePart(play, ({ messages }) => !!heard && !messages.find(({ id }) => id === heard)?.answer);
  // With a reply that is deleted goes the button that would stop it.
  useEffect(() => {
    if (isGone) silence(voice);
  }, [isGone, voice]);
  useEffect(() => {
    const unlock = () => void unlockAudioPlayback(voice);
    // With each line that is sent, as some browsers want it anew. A finger that is only laid down counts for nothing there.
    return listen({ click: unlock, keydown: ({ key }) => key === "Enter" && unlock() }, document);
  }, [voice]);
  return { voice, call };
}

const partsOf = (play: Play, voice: ReplyVoice): CallParts => ({
  async sendRecognizedText(words) {
    // What was typed before the call may still be waiting for its answer.
    const isBusy = !!play.state.work;
    const reply = await sendTurn(play, words);
    if (isBusy) throw new Error("上一句的回复还没有写完，刚才说的话已放进输入框。");
    return reply && spokenOf(reply);
  },
  speak: (reply, onStart) =>
    speakReply(voice, reply, {
      refusal: "语音自动播放被浏览器拦截（需先点击页面），可点「🔊 播报开」或回复下方 ▶ 播放",
      longestMs: LONGEST_WAIT_MS,
      isAgreed: true,
      onStart,
    }),
  tell: alert => change(play, { ...nothingTold, alert }),
});

async function readOut(play: Play, voice: ReplyVoice, reply: MessageRow): Promise<void> {
  try {
    await speakReply(voice, await spokenOf(reply), {
      refusal: "语音自动播放被浏览器拦截（需点击页面后生效），可点上方「🔊 播报开」重新开启，或点回复下方 ▶ 播放",
      isAgreed: true,
    });
  } catch (error) {
    change(play, { alert: (error as Error).message });
  }
}

/** A reply as it is shown, which it is in the next task. */
async function spokenOf({ id, answer }: MessageRow): Promise<Spoken> {
  await new Promise(resolve => setTimeout(resolve));
  return { id, text: shownText(id) || answer };
}
