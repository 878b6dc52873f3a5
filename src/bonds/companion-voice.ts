const FORMAT = "audio/webm;codecs=opus";
const BITS_PER_SECOND = 48_000;
const SAMPLES = 1024;
const SAMPLE_MS = 100;
/** Loudness above which somebody is speaking, as the root mean square of the samples. */
const SPEECH = 0.015;
const PAUSE_MS = 1000;
/** Nobody knows what was said while the page stood still for longer. */
const STILL_MS = 5 * SAMPLE_MS;
const LONGEST_SPEECH_MS = 40_000;
const LONGEST_WAIT_MS = 60_000;

/** The user hasn't answered yet. Whoever ends it and begins anew isn't asked twice: the last one gets the answer. */
let question: { stream: Promise<MediaStream>; signal: AbortSignal } | undefined;

/** Opens the microphone; the host asks the user first, every time. Whoever ends it by the signal needn't answer before. */
export async function openMicrophone(signal: AbortSignal): Promise<MediaStream> {
  signal.throwIfAborted();
  const { stream } = (question = { stream: question?.stream ?? askForMicrophone(), signal });
  const end = new Promise<never>((_done, failed) => signal.addEventListener("abort", () => failed(signal.reason)));
  try {
    return await Promise.race([stream, end]);
  } catch (cause) {
    signal.throwIfAborted();
    const isRefused = cause instanceof DOMException && cause.name === "NotAllowedError";
    throw new Error(isRefused ? "未获准使用麦克风。" : "没有找到可用的麦克风，请检查设备后再试。", { cause });
  }
}

async function askForMicrophone(): Promise<MediaStream> {
  try {
    const audio = { echoCancellation: true, noiseSuppression: true };
    const stream = await navigator.mediaDevices.getUserMedia({ audio });
    if (question?.signal.aborted) closeMicrophone(stream);
    return stream;
  } finally {
    question = undefined;
  }
}

export function closeMicrophone(stream?: MediaStream): void {
  for (const track of stream?.getTracks() ?? []) track.stop();
}

/** Records until the speaker pauses, or ends it by the signal. Only the finished clip leaves the page. */
export async function recordUtterance(stream: MediaStream, signal: AbortSignal): Promise<Uint8Array> {
  signal.throwIfAborted();
  if (!MediaRecorder.isTypeSupported(FORMAT)) throw new Error("当前设备无法录制 WebM 音频。");
  const context = new AudioContext();
  const analyser = new AnalyserNode(context, { fftSize: SAMPLES });
  const source = context.createMediaStreamSource(stream);
  source.connect(analyser);
  const recorder = new MediaRecorder(stream, { mimeType: FORMAT, audioBitsPerSecond: BITS_PER_SECOND });
  const pieces: Blob[] = [];
  recorder.addEventListener("dataavailable", ({ data }) => pieces.push(data));
  const ended = new Promise<void>((done, failed) => {
    recorder.addEventListener("stop", () => done());
    recorder.addEventListener("error", event => failed((event as ErrorEvent).error ?? new Error("录音中断。")));
  });
  const stop = () => recorder.state !== "inactive" && recorder.stop();
  signal.addEventListener("abort", stop);

  const hasEnded = speechWatch(Date.now());
  const samples = new Float32Array(SAMPLES);
  let hasSpoken = false;
  const timer = setInterval(() => {
    analyser.getFloatTimeDomainData(samples);
    const loudness = Math.sqrt(samples.reduce((sum, sample) => sum + sample * sample, 0) / SAMPLES);
    hasSpoken ||= loudness > SPEECH;
    if (hasEnded(loudness, Date.now())) stop();
  }, SAMPLE_MS);
  try {
    recorder.start();
    context.resume().catch(stop);
    await ended;
  } finally {
    clearInterval(timer);
    signal.removeEventListener("abort", stop);
    source.disconnect();
    await context.close();
  }
  if (!hasSpoken) {
    signal.throwIfAborted();
    throw new Error("长时间没有检测到说话，语音已暂停。");
  }
  return new Uint8Array(await new Blob(pieces).arrayBuffer());
}

/** Tells from the loudness of each moment whether the utterance is over. */
export function speechWatch(start: number): (loudness: number, now: number) => boolean {
  let began: number | undefined;
  let last = start;
  let looked = start;
  return (loudness, now) => {
    last += Math.max(now - looked - STILL_MS, 0);
    looked = now;
    if (loudness > SPEECH) {
      began ??= now;
      last = now;
    }
    if (began === undefined) return now - start > LONGEST_WAIT_MS;
    return now - last > PAUSE_MS || now - began > LONGEST_SPEECH_MS || now - start > LONGEST_WAIT_MS;
  };
}
