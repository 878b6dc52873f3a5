/** Under this number a photograph's notes say where those about its place lie. */
const PLACE = 0x8825;
/** How many bytes a value takes, by the number of its type. */
const sizes = [0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8];

/** A JPEG file, in base64, that doesn't tell where it was taken, which telephones write into it. How it is to be turned stays. */
export function withoutPlace(base64: string): string {
  const photo = Buffer.from(base64, "base64");
  forgetPlace(photo);
  return photo.toString("base64");
}

function forgetPlace(photo: Buffer): void {
  // The notes stand before the picture.
  for (let at = 2; photo[at] === 0xff && photo[at + 1] !== 0xda && at + 4 < photo.length; ) {
    const end = at + 2 + photo.readUInt16BE(at + 2);
    if (photo.toString("latin1", at + 4, at + 10) === "Exif\0\0") {
      clearPlace(photo.subarray(at + 10, end));
      return; // others aren't read
    }
    at = end;
  }
}

function clearPlace(notes: Buffer): void {
  const view = new DataView(notes.buffer, notes.byteOffset, notes.length);
  const isLittle = notes[0] === 0x49;
  const long = (at: number) => view.getUint32(at, isLittle);
  const short = (at: number) => view.getUint16(at, isLittle);
  const entriesAt = (list: number) => Array.from({ length: short(list) }, (_, place) => list + 2 + 12 * place);
  try {
    const place = entriesAt(long(4)).find(entry => short(entry) === PLACE);
    for (const entry of place ? entriesAt(long(place + 8)) : []) {
      const size = (sizes[short(entry + 2)] ?? 0) * long(entry + 4);
      const value = size > 4 ? long(entry + 8) : entry + 8;
      notes.fill(0, value, value + size);
    }
  } catch {
    // Nobody else can read them to their end either.
  }
}
