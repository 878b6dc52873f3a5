// The form in which values cross between pages and host. Both sides run this file: the host imports it, and every
// page gets its text. So it imports nothing.

/**
 * Texts from this length on travel beside the JSON text, like byte arrays: escaping and parsing them would take most of
 * the time. In UTF-16 units.
 */
const LONG_TEXT = 64 * 1024;

/**
 * Everything moves in pieces of this size through the same small buffers. Fresh memory for a whole library costs more
 * than all the rest.
 */
export const PIECE_LENGTH = 32 * 1024;

/** Messages above this length, in UTF-16 units of their JSON text, can't travel over the control pipe. */
export const SMALL_MESSAGE = 64 * 1024;

/**
 * @typedef {string | Uint8Array | unknown[]} Part
 * @typedef {{ path: string[], kind: "text" | "bytes" | "list" }} Place Where a part belongs.
 * @typedef {{ json: string, parts: Part[] }} Message
 */

/**
 * Divides a value into JSON text and the byte arrays and long texts in it, which may stand anywhere.
 * @param {unknown} value
 * @param {boolean} [isLasting] Nobody changes the value any more. Then its long lists are read only while they are sent,
 *   piece by piece.
 * @returns {Message}
 */
export function takeApart(value, isLasting = false) {
  /** @type {Part[]} */
  const parts = [];
  /** @type {Place[]} */
  const places = [];
  /** @type {string[]} */
  const path = [];
  /** Characters in the texts that have stayed. */
  let size = 0;

  /** @param {Place["kind"]} kind @param {Part} part */
  const setAside = (kind, part) => {
    places.push({ path: [...path], kind });
    parts.push(part);
    return null;
  };

  /** @param {unknown} item @returns {unknown} */
  const withoutParts = item => {
    if (typeof item === "string") {
      // Half a surrogate pair survives in JSON only.
      if (item.length >= LONG_TEXT && item.isWellFormed()) return setAside("text", item);
      size += item.length;
      return item;
    }
    if (item === null || typeof item !== "object") return item;
    if (item instanceof ArrayBuffer) return setAside("bytes", new Uint8Array(item));
    if (ArrayBuffer.isView(item))
      return setAside("bytes", new Uint8Array(item.buffer, item.byteOffset, item.byteLength));
    const before = size;
    const record = /** @type {Record<string, unknown>} */ (item);
    let copy = record;
    for (const key of Object.keys(record)) {
      const member = record[key];
      path.push(key);
      const rest = withoutParts(member);
      path.pop();
      if (rest === member) continue;
      if (copy === record) copy = /** @type {typeof record} */ (Array.isArray(item) ? [...item] : { ...item });
      copy[key] = rest;
    }
    if (!isLasting || !Array.isArray(copy) || size - before < LONG_TEXT) return copy;
    size = before;
    return setAside("list", copy);
  };

  const { value: rest } = /** @type {{ value: unknown }} */ (withoutParts({ value }));
  // A list comes before what belongs into it.
  return { json: JSON.stringify({ value: rest, places: places.reverse() }), parts: parts.reverse() };
}

/** @param {string} json A message without parts. */
export const readSmallMessage = json => JSON.parse(json).value;

/**
 * The bytes of a message: the JSON text and the parts, each behind its size. A list comes as several JSON texts, and ends
 * with an empty one.
 * @param {Message} message
 * @param {(text: string) => number} byteLength
 * @param {(piece: string) => Uint8Array} encode Takes at most PIECE_LENGTH UTF-16 units.
 * @returns {Generator<Uint8Array>}
 */
export function* bytesOf({ json, parts }, byteLength, encode) {
  for (const part of [json, ...parts]) {
    for (const content of Array.isArray(part) ? textsOf(part) : [part]) {
      const size = typeof content === "string" ? byteLength(content) : content.length;
      yield new Uint8Array(Uint32Array.of(size).buffer);
      for (const piece of piecesOf(content)) yield typeof piece === "string" ? encode(piece) : piece;
    }
  }
}

/** @param {unknown[]} list */
function* textsOf(list) {
  /** @type {string[]} */
  let texts = [];
  let length = 0;
  for (const element of list) {
    const text = JSON.stringify(element) ?? "null";
    texts.push(text);
    length += text.length;
    if (length < PIECE_LENGTH) continue;
    yield `[${texts.join()}]`;
    texts = [];
    length = 0;
  }
  yield `[${texts.join()}]`;
  yield "";
}

/** @param {string | Uint8Array} part @returns {Generator<string | Uint8Array>} */
export function* piecesOf(part) {
  for (let from = 0; from < part.length; ) {
    let to = from + PIECE_LENGTH;
    // A piece must not end inside a surrogate pair.
    if (typeof part === "string" && to < part.length && (part.charCodeAt(to - 1) & 0xfc00) === 0xd800) to--;
    yield typeof part === "string" ? part.slice(from, to) : part.subarray(from, to);
    from = to;
  }
}

/**
 * @param {() => Promise<Uint8Array | null>} next Gives the next bytes, and may use their memory again afterwards.
 * @param {(bytes: Uint8Array) => string} decode
 * @returns {Promise<unknown>}
 */
export async function readMessage(next, decode) {
  const take = createTaker(next);
  const takeNext = async () => {
    const [size = 0] = new Uint32Array((await take(Uint32Array.BYTES_PER_ELEMENT)).buffer, 0, 1);
    return take(size);
  };
  const takeText = async () => decode(await takeNext());
  const takeList = async () => {
    const list = [];
    for (let json = await takeText(); json; json = await takeText()) for (const one of JSON.parse(json)) list.push(one);
    return list;
  };
  /** @type {{ value: unknown, places: Place[] }} */
  const message = JSON.parse(await takeText());
  for (const { path, kind } of message.places) {
    const part = kind === "bytes" ? (await takeNext()).slice() : await (kind === "list" ? takeList() : takeText());
    putIn(message, path, part);
  }
  return message.value;
}

/**
 * Own members only: a message must never reach a prototype.
 * @param {object} message
 * @param {string[]} path
 * @param {unknown} part
 */
function putIn(message, path, part) {
  let owner = /** @type {any} */ (message);
  const last = path.length - 1;
  path.forEach((key, at) => {
    if (owner === null || typeof owner !== "object" || !Object.hasOwn(owner, key)) throw new TypeError("Bad message.");
    if (at === last) owner[key] = part;
    else owner = owner[key];
  });
}

/**
 * @typedef {(length: number) => Promise<Uint8Array>} Take Gives so many bytes, at the beginning of an aligned piece of
 *   memory that the next call uses again.
 *
 * @param {() => Promise<Uint8Array | null>} next Gives the next bytes, null after the last ones.
 * @returns {Take}
 */
export function createTaker(next) {
  let memory = new Uint8Array(PIECE_LENGTH);
  /** @type {Uint8Array} */
  let rest = new Uint8Array(0);
  return async length => {
    if (memory.length < length) memory = new Uint8Array(Math.ceil(length / 8) * 8);
    for (let filled = 0; filled < length; ) {
      if (!rest.length) {
        const chunk = await next();
        if (!chunk) throw new Error("The message is incomplete.");
        rest = chunk;
      }
      const part = rest.subarray(0, length - filled);
      memory.set(part, filled);
      filled += part.length;
      rest = rest.subarray(part.length);
    }
    return memory.subarray(0, length);
  };
}
