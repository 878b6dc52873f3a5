import { startOf } from "../../story/plain-text";
import { change, type Store } from "../controls/store";
import { requestSpeech, type SpeechRequest } from "../conversation/speech";
import { operationGate } from "../requests/operation-gate";
import { describeRequestError } from "../requests/site-api";

/** Reads replies aloud, one at a time. */
export interface ReplyVoice extends Store<ReplyVoiceState> {
  /** How the next reply is spoken. */
  speech: Omit<SpeechRequest, "text">;
  readonly sound: HTMLAudioElement;
  /** What is to be heard next ends what was to be heard before. */
  readonly gate: ReturnType<typeof operationGate>;
  /** Addresses of what has been spoken on this page. */
  readonly spoken: Map<string, string>;
}

interface ReplyVoiceState {
  /** Ids of replies; empty for none. */
  playing: string;
  making: string;
}

export interface Spoken {
  id: string;
  /** As it is shown. */
  text: string;
}

const TRIES = 4;
const PAUSE_MS = 260;

export function createReplyVoice(speech: ReplyVoice["speech"]): ReplyVoice {
  const sound = new Audio();
  const voice: ReplyVoice = {
    state: { playing: "", making: "" },
    listeners: new Set(),
    speech,
    sound,
    gate: operationGate(),
    spoken: new Map(),
  };
  // The system's own keys stop a sound too.
  for (const type of ["pause", "ended", "error"])
    sound.addEventListener(type, () => voice.state.playing && change(voice, { playing: "" }));
  return voice;
}

/** Signs that are spoken of one reply. */
export const speechTextLimit = (model: string): number => (model.includes("async") ? 8000 : 1500);

/** Plays a reply, or pauses the one that is heard. It goes on from there when it is played again. */
export async function toggleReplyAudio(voice: ReplyVoice, reply: Spoken): Promise<void> {
  if (voice.state.playing === reply.id) voice.sound.pause();
  else await speakReply(voice, reply, { tries: 1, refusal: "播放失败，请再点一次" });
}

interface Wishes {
  /** What to say when the browser lets nothing be heard, as the reader hasn't touched the page. */
  refusal: string;
  /** How often it is asked before that. */
  tries?: number;
  /** Gives up what takes longer to be made. */
  longestMs?: number;
  /** The reader has been told what this costs. */
  isAgreed?: boolean;
  onStart?(): void;
}

/** Speaks a reply. Settles when it has been heard to its end, or when something else takes its place. */
export async function speakReply(
  voice: ReplyVoice,
  { id, text }: Spoken,
  { refusal, tries = TRIES, longestMs, isAgreed, onStart }: Wishes,
): Promise<void> {
  const { gate, sound, speech, spoken } = voice;
  silence(voice);
  const token = gate.token();
  const words = startOf(text.trim(), speechTextLimit(speech.model));
  if (!words) return;
  const key = JSON.stringify([id, text, speech.voice_id, speech.model, speech.byok_id]);
  let url = spoken.get(key);
  if (!url) {
    change(voice, { making: id });
    const controller = gate.controller();
    const { signal } = controller;
    const limit = longestMs ? AbortSignal.any([signal, AbortSignal.timeout(longestMs)]) : signal;
    try {
      ({ url } = await requestSpeech({ ...speech, text: words }, limit, isAgreed));
      spoken.set(key, url);
    } catch (error) {
      if (gate.current(token)) throw new Error(`语音合成失败：${describeRequestError(error)}`, { cause: error });
    } finally {
      gate.release(controller);
      if (gate.current(token)) change(voice, { making: "" });
    }
    if (!url || !gate.current(token)) return;
  }
  // A reply that was paused goes on from there; another one in the same words begins with the first.
  if (sound.dataset.reply !== key) {
    sound.dataset.reply = key;
    sound.src = url;
  }
  sound.muted = false;
  sound.volume = 1;
  for (let tried = 1; !(await begins(sound)); tried++) {
    if (!gate.current(token)) return;
    if (tried === tries) throw new Error(refusal);
    await new Promise(resolve => setTimeout(resolve, PAUSE_MS * tried));
    if (!gate.current(token)) return;
  }
  if (!gate.current(token)) return;
  change(voice, { playing: id });
  onStart?.();
  await ending(sound);
}

const begins = (sound: HTMLAudioElement): Promise<boolean> =>
  sound.play().then(
    () => true,
    () => false,
  );

const ending = (sound: HTMLAudioElement): Promise<void> =>
  new Promise(resolve => {
    const over = new AbortController();
    const end = () => {
      over.abort();
      resolve();
    };
    for (const type of ["pause", "ended", "error"]) sound.addEventListener(type, end, over);
  });

/** Ends what is heard and what is being made to be heard. */
export function silence(voice: ReplyVoice): void {
  voice.gate.invalidate();
  voice.sound.pause();
  if (voice.state.making || voice.state.playing) change(voice, { making: "", playing: "" });
}

/** One eight-bit channel without any samples. */
const SILENCE = "data:audio/wav;base64,UklGRiQAAABXQVZFZm10IBAAAAABAAEAgD4AAIA+AAABAAgAZGF0YQAAAAA=";

/** Plays nothing while the reader touches the page, so that the browser lets it be heard later by itself. */
export async function unlockAudioPlayback({ sound }: ReplyVoice): Promise<void> {
  if (sound.getAttribute("src")) return;
  sound.src = SILENCE;
  sound.muted = true;
  await begins(sound);
  if (sound.src === SILENCE) {
    sound.pause();
    sound.removeAttribute("src");
  }
  sound.muted = false;
}
