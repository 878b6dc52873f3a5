type Bytes = Uint8Array<ArrayBuffer>;

/** The runtime's own conversions: several times faster, and not yet there in every runtime. */
const native = Uint8Array as unknown as { fromBase64?(text: string): Bytes };

/** The bytes of a well-formed base64 text. */
export function decodeBase64(text: string): Bytes {
  if (native.fromBase64) return native.fromBase64(text);
  const binary = atob(text);
  const bytes = new Uint8Array(binary.length);
  for (let at = 0; at < binary.length; at++) bytes[at] = binary.charCodeAt(at);
  return bytes;
}

export function encodeBase64(bytes: Uint8Array & { toBase64?(): string }): string {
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
