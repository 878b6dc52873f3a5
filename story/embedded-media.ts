import { mediumType, nameOfStoredMedium, refuseGoneMedia, storedMediaIn } from "../contract/guest";
import { replaceTexts } from "../contract/long-texts";
import { encodeBase64 } from "./media-bytes";

/** Reads a medium that a record names by its path, as `fetch` does. */
export type MediaLoader = (path: string) => Promise<Pick<Response, "ok" | "arrayBuffer">>;

/**
 * A copy whose pictures and sounds stand in it as data addresses, for what leaves this machine or needs their bytes: a
 * path of the library means nothing elsewhere.
 */
export async function withEmbeddedMedia<Value>(value: Value, load: MediaLoader = path => fetch(path)): Promise<Value> {
  const addresses = new Map<string, string>();
  const embed = async (path: string): Promise<void> => {
    const content = await readMedium(path, load);
    if (content) addresses.set(path, addressOf(mediumType(path) ?? "", content));
  };
  await Promise.all(Array.from(storedMediaIn(value), embed));
  refuseGoneMedia(value, path => addresses.has(path));
  return replaceTexts(value, text => addresses.get(text) ?? text);
}

/** What came from elsewhere, without paths of a library: here they would name other pictures, or none. */
export const withoutStoredMedia = <Value>(value: Value): Value =>
  replaceTexts(value, text => (nameOfStoredMedium(text) ? "" : text));

/** Nothing when it isn't there. One that can't be reached may well be, so that fails. */
export async function readMedium(path: string, load: MediaLoader): Promise<Uint8Array<ArrayBuffer> | null> {
  const response = await load(path);
  return response.ok ? new Uint8Array(await response.arrayBuffer()) : null;
}

export const addressOf = (type: string, bytes: Uint8Array): string => `data:${type};base64,${encodeBase64(bytes)}`;
