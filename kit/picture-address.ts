import { type DataAddress, readDataAddress } from "../contract/data-address";
import { base64Decoder } from "../story/media-bytes";

const LONGEST = 4096;

/** Short addresses by the long ones that they stand for. */
const addresses = new Map<string, string>();

/**
 * The address under which a page shows a picture or plays a sound. One that is written out in its book gets a short
 * address of its own: markup is built, read and compared at every draw, and a shelf of covers would be megabytes of it.
 */
export function pictureAddress(address: string): string {
  const known = addresses.get(address);
  if (known) return known;
  const medium = address.length < LONGEST ? null : readDataAddress(address);
  if (!medium) return address;
  const short = shorten(medium) ?? address;
  addresses.set(address, short);
  return short;
}

/** A picture that is stored goes on under the address that pages show: to load it once more could be seen. */
export function renamePictures(paths: ReadonlyMap<string, string>): void {
  for (const [address, path] of paths) {
    const short = addresses.get(address);
    if (short) addresses.set(path, short);
    addresses.delete(address);
  }
}

function shorten({ type, base64 }: DataAddress): string | null {
  try {
    return URL.createObjectURL(new Blob([base64Decoder()(base64)], { type }));
  } catch {
    // Not quite base64. The picture fails to load, as it should.
    return null;
  }
}
