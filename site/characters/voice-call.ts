import { startOf } from "../../story/plain-text";
import { change, type Store } from "../controls/store";
import { operationGate } from "../requests/operation-gate";
import { apiRequest, describeRequestError, RequestFailure } from "../requests/site-api";
import type { Spoken } from "./reply-voice";
import { createVoiceActivityDetector, type VoiceActivityDetector } from "./voice-activity";

/**
 * What the call does. Opening the microphone takes a moment, in which it is "idle": whoever reads "listening" is really
 * heard. While it is "thinking" or "speaking" the microphone is closed, or the character would hear itself.
 */
export type CallPhase = "idle" | "listening" | "recording" | "thinking" | "speaking" | "paused";

interface CallState {
  isOn: boolean;
  phase: CallPhase;
  /** The last words of either side. */
  said: string;
  heard: string;
}

/** A conversation by voice. It listens, waits until somebody has finished, sends their words, speaks the reply. */
export interface VoiceCall extends Store<CallState> {
  parts: CallParts;
  /** Each step ends what the one before has left behind. */
  readonly gate: ReturnType<typeof operationGate>;
  detector?: VoiceActivityDetector;
  recorder?: MediaRecorder;
  /** That of the hold button; the detector has its own. */
  stream?: MediaStream;
  isHeld: boolean;
}

export interface CallParts {
  /** Sends what was said. Without a reply it has told why. */
  sendRecognizedText(words: string): Promise<Spoken | null>;
  /** Settles when the reply has been heard to its end. */
  speak(reply: Spoken, onStart: () => void): Promise<void>;
  /** Shows a sentence about something that went wrong; an empty one takes the last away. */
  tell(sentence: string): void;
}

export const createVoiceCall = (parts: CallParts): VoiceCall => ({
  state: { isOn: false, phase: "idle", said: "", heard: "" },
  listeners: new Set(),
  parts,
  gate: operationGate(),
  isHeld: false,
});

export async function startCall(call: VoiceCall): Promise<void> {
  change(call, { isOn: true, phase: "idle", said: "", heard: "" });
  await startCallListening(call);
}

/** Nothing of the call goes on, and nobody hears the microphone any more. */
export function endCall(call: VoiceCall): void {
  nextStep(call);
  call.isHeld = false;
  if (call.state.isOn) change(call, { isOn: false, phase: "idle" });
}

/** Closes the microphone, drops what was being recorded, and gives the token of the step that begins. */
function nextStep(call: VoiceCall): number {
  const token = call.gate.invalidate();
  if (call.recorder?.state === "recording") call.recorder.stop();
  call.detector?.stop();
  for (const track of call.stream?.getTracks() ?? []) track.stop();
  call.detector = call.recorder = call.stream = undefined;
  return token;
}

async function startCallListening(call: VoiceCall): Promise<void> {
  const token = nextStep(call);
  const isCurrent = () => call.gate.current(token);
  change(call, { phase: "idle" });
  const detector = createVoiceActivityDetector({
    threshold: 0.018,
    silenceMs: 1300,
    minSpeechMs: 400,
    onSpeechStart: () => detector.stream && record(call, detector.stream, token),
    onSpeechEnd: () => stopRecording(call),
    // What was said until then is still understood.
    onError: error => isCurrent() && call.state.phase !== "recording" && pause(call, error),
  });
  call.detector = detector;
  try {
    await detector.start();
  } catch {
    return; // `onError` has told of it.
  }
  if (isCurrent()) change(call, { phase: "listening" });
}

/** By the names of the browser, whose own sentences are English. */
const microphoneFaults: Record<string, string | undefined> = {
  NotAllowedError: "请在浏览器设置中允许麦克风（地址栏 🔒 → 网站设置 → 麦克风 → 允许）",
  NotFoundError: "没有找到麦克风",
  // Safari's name for the same.
  OverconstrainedError: "没有找到麦克风",
  NotReadableError: "麦克风正被其他程序使用",
};

/** There is no microphone. The hold button asks for it again. */
function pause(call: VoiceCall, error: Error): void {
  nextStep(call);
  change(call, { phase: "paused" });
  const isRefused = error.message.includes("Permission");
  const reason =
    microphoneFaults[isRefused ? "NotAllowedError" : error.name] ?? (error.message || error.name || "未知错误");
  call.parts.tell(`无法访问麦克风：${reason}`);
}

function record(call: VoiceCall, stream: MediaStream, token: number): void {
  const pieces: Blob[] = [];
  try {
    const recorder = new MediaRecorder(stream);
    recorder.addEventListener("dataavailable", ({ data }) => void pieces.push(data));
    recorder.addEventListener("stop", () => {
      // Firefox's recorder no longer knows its own form by then.
      if (call.gate.current(token)) void understand(call, new Blob(pieces, { type: pieces[0]?.type }));
    });
    recorder.start();
    call.recorder = recorder;
    call.parts.tell("");
    change(call, { phase: "recording" });
  } catch (error) {
    call.parts.tell(`录音启动失败：${(error as Error).message}`);
    // The hold button has closed the detector.
    if (call.stream) void startCallListening(call);
  }
}

/** What it has recorded comes by its event. */
function stopRecording({ recorder }: VoiceCall): void {
  if (recorder?.state === "recording") recorder.stop();
}

async function understand(call: VoiceCall, clip: Blob): Promise<void> {
  const token = nextStep(call);
  const isCurrent = () => call.gate.current(token);
  if (clip.size > 0) {
    change(call, { phase: "thinking" });
    const controller = call.gate.controller();
    try {
      const words = await transcribeRecording(clip, controller.signal);
      if (!isCurrent()) return;
      change(call, { said: words, heard: "" });
      const reply = await call.parts.sendRecognizedText(words);
      if (reply && isCurrent()) await speak(call, reply, isCurrent);
    } catch (error) {
      if (isCurrent()) call.parts.tell((error as Error).message);
    } finally {
      call.gate.release(controller);
    }
  }
  if (isCurrent()) await startCallListening(call);
}

const LONGEST_LINE = 120;

async function speak(call: VoiceCall, reply: Spoken, isCurrent: () => boolean): Promise<void> {
  const heard = startOf(reply.text.replace(/\n+/g, "\n"), LONGEST_LINE);
  try {
    await call.parts.speak(reply, () => isCurrent() && change(call, { phase: "speaking", heard }));
  } catch (error) {
    // It can still be read.
    if (isCurrent()) change(call, { heard });
    throw error;
  }
}

const LONGEST_TRANSCRIPTION_MS = 60_000;

async function transcribeRecording(clip: Blob, signal: AbortSignal): Promise<string> {
  const body = new FormData();
  // Each browser records in its own form.
  const type = /^audio\/\w+/.exec(clip.type)?.[0] ?? "audio/webm";
  body.set("file", new File([clip], `rec.${type.slice("audio/".length)}`, { type }));
  const limit = AbortSignal.any([signal, AbortSignal.timeout(LONGEST_TRANSCRIPTION_MS)]);
  try {
    const answer = await apiRequest<{ text?: string } | null>("/asr", { method: "POST", body, signal: limit });
    const text = answer?.text?.trim();
    if (text) return text;
  } catch (error) {
    if (error instanceof RequestFailure && error.message) throw error;
    throw new Error(`语音识别出错：${describeRequestError(error)}`, { cause: error });
  }
  throw new Error("语音识别失败");
}

/** Records for as long as the button is held. While somebody is already being recorded, letting go sends their words. */
export async function startHoldToTalk(call: VoiceCall): Promise<void> {
  call.isHeld = true;
  if (!["idle", "listening", "paused"].includes(call.state.phase)) return;
  const token = nextStep(call);
  let stream: MediaStream;
  try {
    stream = await navigator.mediaDevices.getUserMedia({ audio: true });
  } catch (error) {
    if (call.gate.current(token)) pause(call, error as Error);
    return;
  }
  if (!call.gate.current(token)) {
    for (const track of stream.getTracks()) track.stop();
    return;
  }
  call.stream = stream;
  if (call.isHeld) record(call, stream, token);
  else await startCallListening(call);
}

export function releaseHoldToTalk(call: VoiceCall): void {
  if (!call.isHeld) return;
  call.isHeld = false;
  stopRecording(call);
}

/** Minutes and seconds, two digits each at least. */
export const formatCallClock = (seconds: number): string =>
  [Math.floor(seconds / 60), seconds % 60].map(part => String(part).padStart(2, "0")).join(":");
