interface Options {
  onSpeechStart?(): void;
  onSpeechEnd?(speech: { durationMs: number }): void;
  /** The microphone was refused, or has gone. */
  onError?(error: Error): void;
  /** How loud a frame must be, from 0 to 1. */
  threshold?: number;
  /** Somebody who has been quiet for so long has finished. */
  silenceMs?: number;
  /** Shorter noises aren't told as speech that has ended. */
  minSpeechMs?: number;
}

export interface VoiceActivityDetector {
  /** Opens the microphone, and gives what it hears. */
  start(): Promise<MediaStream>;
  stop(): void;
  readonly stream: MediaStream | null;
  readonly speaking: boolean;
}

const WINDOW = 2048;
/** Between two looks at what is heard. */
const PAUSE_SECONDS = 0.04;
/** Nobody knows what was said while the page stood still for longer. */
const STILL_MS = 500;

/** Listens to the microphone and notices when somebody begins to speak, and when they have finished. */
export function createVoiceActivityDetector({
  onSpeechStart,
  onSpeechEnd,
  onError,
  threshold = 0.02,
  silenceMs = 1200,
  minSpeechMs = 300,
}: Options): VoiceActivityDetector {
  let isStopped = false;
  let speaking = false;
  let begunAt = 0;
  let loudAt = 0;
  let lookedAt = 0;
  let stream: MediaStream | null = null;
  let audio: AudioContext | null = null;
  const bytes = new Uint8Array(WINDOW);

  function listen(audio: AudioContext, analyser: AnalyserNode): void {
    if (isStopped) return;
    analyser.getByteTimeDomainData(bytes);
    const now = performance.now();
    loudAt += Math.max(now - lookedAt - STILL_MS, 0);
    lookedAt = now;
    if (loudnessOf(bytes) > threshold) {
      loudAt = now;
      if (!speaking) {
        speaking = true;
        begunAt = now;
        onSpeechStart?.();
      }
    } else if (speaking && now - loudAt >= silenceMs && now - begunAt >= minSpeechMs) {
      speaking = false;
      onSpeechEnd?.({ durationMs: now - begunAt });
    }
    listenLater(audio, analyser);
  }

  /** Of a tab behind another one browsers draw no frames, and let its timers rest. A sound ends there in time too. */
  function listenLater(audio: AudioContext, analyser: AnalyserNode): void {
    const silence = new ConstantSourceNode(audio, { offset: 0 });
    silence.onended = () => listen(audio, analyser);
    silence.connect(audio.destination);
    silence.start();
    silence.stop(audio.currentTime + PAUSE_SECONDS);
  }

  function stop(): void {
    isStopped = true;
    speaking = false;
    for (const track of stream?.getTracks() ?? []) track.stop();
    void audio?.close().catch(() => {});
    stream = audio = null;
  }

  return {
    async start() {
      isStopped = false;
      let heard: MediaStream;
      try {
        heard = await navigator.mediaDevices.getUserMedia({ audio: true });
      } catch (error) {
        onError?.(error as Error);
        throw error;
      }
      stream = heard;
      // Whoever has given up while the browser asked for the microphone doesn't keep it.
      if (isStopped) {
        stop();
        return heard;
      }
      for (const track of heard.getTracks())
        track.addEventListener("ended", () => isStopped || onError?.(new Error("麦克风已断开")));
      audio = new AudioContext();
      void audio.resume().catch(() => {});
      const analyser = audio.createAnalyser();
      analyser.fftSize = WINDOW;
      audio.createMediaStreamSource(heard).connect(analyser);
      listenLater(audio, analyser);
      return heard;
    },
    stop,
    get stream() {
      return stream;
    },
    get speaking() {
      return speaking;
    },
  };
}

/** The root mean square of samples that lie around 128. */
function loudnessOf(bytes: Uint8Array): number {
  let sum = 0;
  for (const byte of bytes) sum += ((byte - 128) / 128) ** 2;
  return Math.sqrt(sum / bytes.length);
}
