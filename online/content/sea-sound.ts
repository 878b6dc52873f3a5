const RATE = 8000;

/** Waves that come in and draw back, as a WAV file in a data address. The same seed gives the same sea. */
export function seaSound(seconds: number, seed: number): string {
  const length = RATE * seconds;
  const file = Buffer.alloc(44 + length);
  file.write("RIFF", 0);
  file.writeUInt32LE(36 + length, 4);
  file.write("WAVEfmt ", 8);
  file.writeUInt32LE(16, 16);
  // Plain samples, one channel, one byte each.
  file.writeUInt16LE(1, 20);
  file.writeUInt16LE(1, 22);
  file.writeUInt32LE(RATE, 24);
  file.writeUInt32LE(RATE, 28);
  file.writeUInt16LE(1, 32);
  file.writeUInt16LE(8, 34);
  file.write("data", 36);
  file.writeUInt32LE(length, 40);
  let noise = seed + 1;
  let water = 0;
  for (let at = 0; at < length; at++) {
    noise = (noise * 48_271) % 2_147_483_647;
    const time = at / RATE;
    const swell = Math.sin((Math.PI * (time + seed)) / 2.6) ** 2;
    // The nearer the wave, the brighter it sounds.
    water += (0.04 + 0.16 * swell) * (noise / 1_073_741_823 - 1 - water);
    const edges = Math.min(1, time * 2, (seconds - time) * 2);
    file[44 + at] = 128 + Math.round(Math.max(-1, Math.min(1, water * 2.2 * (0.25 + swell))) * 110 * edges);
  }
  return `data:audio/wav;base64,${file.toString("base64")}`;
}
