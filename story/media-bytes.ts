type Bytes = Uint8Array<ArrayBuffer>;

/** The runtime's own conversions: many times faster, and not yet there in every runtime. */
interface Base64Bytes {
  toBase64?(): string;
  setFromBase64?(text: string): { written: number };
}

/**
 * Decodes well-formed base64 texts one after the other. They share one piece of memory, since getting fresh memory
 * takes longer than decoding: the bytes hold until the next call.
 */
export function base64Decoder(): (text: string) => Bytes {
  let memory: Bytes & Base64Bytes = new Uint8Array();
  return text => {
    const size = (text.length / 4) * 3;
    if (memory.length < size) memory = new Uint8Array(size);
    if (memory.setFromBase64) return memory.subarray(0, memory.setFromBase64(text).written);
    const binary = atob(text);
    for (let at = 0; at < binary.length; at++) memory[at] = binary.charCodeAt(at);
    return memory.subarray(0, binary.length);
  };
}

export function encodeBase64(bytes: Uint8Array & Base64Bytes): string {
  if (bytes.toBase64) return bytes.toBase64();
  let text = "";
  // A multiple of three, so that only the last piece is padded.
  const step = 3072;
  for (let at = 0; at < bytes.length; at += step) text += btoa(String.fromCharCode(...bytes.subarray(at, at + step)));
  return text;
}

/** 64 lower-case hexadecimal digits. */
export async function sha256(bytes: Bytes): Promise<string> {
  const hash = new Uint8Array(await crypto.subtle.digest("SHA-256", bytes));
  return Array.from(hash, byte => byte.toString(16).padStart(2, "0")).join("");
}

/** A pause for long work to take between its steps: now and then it lets the page draw and answer. */
export function createPause(): () => Promise<void> {
  const page: { scheduler?: { yield?(): Promise<void> } } = globalThis;
  let since = performance.now();
  return async () => {
    if (performance.now() - since < 16) return;
    await page.scheduler?.yield?.();
    since = performance.now();
  };
}
