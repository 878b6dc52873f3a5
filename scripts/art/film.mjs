/**
 * @typedef {{ width: number, height: number, pieces: { isKey: boolean, base64: string }[] }} Film
 */

/**
 * Runs inside the browser, which knows how to compress films.
 * @param {{ frames: string[], framesASecond: number }} film Its pictures as data addresses.
 * @returns {Promise<Film>}
 */
export async function encode({ frames, framesASecond }) {
  const pictures = await Promise.all(frames.map(async frame => createImageBitmap(await (await fetch(frame)).blob())));
  const { width = 0, height = 0 } = pictures[0] ?? {};
  /** @type {Film["pieces"]} */
  const pieces = [];
  const encoder = new VideoEncoder({
    output(chunk) {
      const bytes = new Uint8Array(chunk.byteLength);
      chunk.copyTo(bytes);
      pieces.push({
        isKey: chunk.type === "key",
        base64: btoa(Array.from(bytes, byte => String.fromCharCode(byte)).join("")),
      });
    },
    error(error) {
      throw error;
    },
  });
  encoder.configure({ codec: "vp09.00.10.08", width, height, bitrate: 420_000, framerate: framesASecond });
  for (const [place, picture] of pictures.entries()) {
    const frame = new VideoFrame(picture, { timestamp: (place * 1e6) / framesASecond });
    encoder.encode(frame, { keyFrame: place === 0 });
    frame.close();
  }
  await encoder.flush();
  return { width, height, pieces };
}

/**
 * Runs inside the browser. Draws what a slow camera sees of each picture, one after another.
 * @param {{ pictures: string[], seconds: number, framesASecond: number, width: number, height: number }} film
 * @returns {Promise<string[]>} The frames as data addresses.
 */
export async function moveOver({ pictures, seconds, framesASecond, width, height }) {
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  const paper = canvas.getContext("2d");
  if (!paper) throw new Error("This browser draws nothing.");
  const frames = [];
  const count = seconds * framesASecond;
  for (const [place, address] of pictures.entries()) {
    const picture = await createImageBitmap(await (await fetch(address)).blob());
    for (let frame = 0; frame < count; frame++) {
      const way = frame / count;
      const scale = 1.02 + 0.08 * (place % 2 ? 1 - way : way);
      // It begins and ends in the dark.
      paper.globalAlpha = 1;
      paper.fillRect(0, 0, width, height);
      paper.globalAlpha = Math.min(1, way * 8, (1 - way) * 8);
      paper.drawImage(
        picture,
        (width - width * scale) / 2,
        (height - height * scale) / 2,
        width * scale,
        height * scale,
      );
      frames.push(canvas.toDataURL("image/jpeg", 0.95));
    }
  }
  return frames;
}

/**
 * The film as a WebM file.
 * @param {Film} film
 * @param {number} framesASecond
 */
export function webm({ width, height, pieces }, framesASecond) {
  const at = (/** @type {number} */ place) => Math.round((place * 1000) / framesASecond);
  const blocks = pieces.map(({ isKey, base64 }, place) => {
    const head = Buffer.from([0x81, at(place) >> 8, at(place) & 0xff, isKey ? 0x80 : 0]);
    return element("a3", Buffer.concat([head, Buffer.from(base64, "base64")]));
  });
  const duration = Buffer.alloc(8);
  duration.writeDoubleBE(at(pieces.length));
  const info = element(
    "1549a966",
    element("2ad7b1", number(1e6)),
    element("4489", duration),
    element("4d80", "art"),
    element("5741", "art"),
  );
  const picture = element("e0", element("b0", number(width)), element("ba", number(height)));
  const track = element(
    "ae",
    element("d7", number(1)),
    element("73c5", number(1)),
    element("83", number(1)),
    element("86", "V_VP9"),
    picture,
  );
  const tracks = element("1654ae6b", track);
  // Where the film begins, so that a player can go back there.
  const cues = (/** @type {number} */ start) =>
    element(
      "1c53bb6b",
      element("bb", element("b3", number(0)), element("b7", element("f7", number(1)), element("f1", number(start, 4)))),
    );
  const start = info.length + tracks.length + cues(0).length;
  const cluster = element("1f43b675", element("e7", number(0)), ...blocks);
  const head = element("1a45dfa3", element("4282", "webm"), element("4287", number(4)), element("4285", number(2)));
  return Buffer.concat([head, element("18538067", info, tracks, cues(start), cluster)]);
}

/**
 * One element of the file: its id, the length of its contents in eight bytes, and these.
 * @param {string} id
 * @param {(Buffer | string)[]} contents
 */
function element(id, ...contents) {
  const body = Buffer.concat(contents.map(one => Buffer.from(one)));
  const length = Buffer.alloc(8);
  length.writeBigUInt64BE((1n << 56n) + BigInt(body.length));
  return Buffer.concat([Buffer.from(id, "hex"), length, body]);
}

/** @param {number} value @param {number} [size] */
function number(value, size = value > 0xffff ? 4 : value > 0xff ? 2 : 1) {
  const bytes = Buffer.alloc(size);
  bytes.writeUIntBE(value, 0, size);
  return bytes;
}
