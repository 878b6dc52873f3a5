// The form in which values cross between pages and host. Both sides run this file: the host imports it, and every
// page gets its text. So it imports nothing.

/**
 * Long texts travel beside the JSON text, like byte arrays: escaping and parsing them would take most of the time.
 * In UTF-16 units.
 */
export const LONG_TEXT = 64 * 1024;

/**
 * @typedef {string | Uint8Array} Part
 * @typedef {{ json: string, parts: Part[] }} Message
 */

/**
 * Divides a value into JSON text and the byte arrays and long texts in it, which may stand anywhere.
 * @param {unknown} value
 * @returns {Message}
 */
export function takeApart(value) {
  /** @type {Part[]} */
  const parts = [];
  /** @type {{ path: string[], isText: boolean }[]} */
  const places = [];
  /** @type {string[]} */
  const path = [];

  /** @param {Part} part */
  const setAside = part => {
    places.push({ path: [...path], isText: typeof part === "string" });
    parts.push(part);
    return null;
  };

  /** @param {unknown} item @returns {unknown} */
  const withoutParts = item => {
    // Half a surrogate pair survives in JSON only.
    if (typeof item === "string") return item.length >= LONG_TEXT && item.isWellFormed() ? setAside(item) : item;
    if (item === null || typeof item !== "object") return item;
    if (item instanceof ArrayBuffer) return setAside(new Uint8Array(item));
    if (ArrayBuffer.isView(item)) return setAside(new Uint8Array(item.buffer, item.byteOffset, item.byteLength));
    const record = /** @type {Record<string, unknown>} */ (item);
    let copy = record;
    for (const key of Object.keys(record)) {
      path.push(key);
      const rest = withoutParts(record[key]);
      path.pop();
      if (rest === record[key]) continue;
      if (copy === record) copy = /** @type {typeof record} */ (Array.isArray(item) ? [...item] : { ...item });
      copy[key] = rest;
    }
    return copy;
  };

  const rest = withoutParts([value]);
  return { json: JSON.stringify({ rest, places }), parts };
}

/**
 * @param {string} json
 * @param {Uint8Array[]} parts
 * @param {(bytes: Uint8Array) => string} decode
 * @returns {unknown}
 */
export function putTogether(json, parts, decode) {
  const { rest, places } = JSON.parse(json);
  places.forEach((/** @type {{ path: string[], isText: boolean }} */ { path, isText }, /** @type {number} */ at) => {
    const part = parts[at];
    const key = path.pop();
    let owner = rest;
    // Own members only: a message must never reach a prototype.
    for (const step of path) owner = Object.hasOwn(owner, step) ? owner[step] : null;
    if (!part || key === undefined || owner === null || !Object.hasOwn(owner, key)) throw new TypeError("Bad message.");
    owner[key] = isText ? decode(part) : part.slice();
  });
  return rest[0];
}

/**
 * A parcel is one line with the length of each block, the block of the JSON text, and one for each part.
 * @param {number[]} lengths
 */
export const labelOf = lengths => `${lengths.join(" ")}\n`;

/**
 * @param {Uint8Array} parcel
 * @param {(bytes: Uint8Array) => string} decode
 * @returns {unknown}
 */
export function openParcel(parcel, decode) {
  let from = parcel.indexOf(10) + 1;
  const lengths = decode(parcel.subarray(0, from)).trim().split(" ").map(Number);
  const [json, ...parts] = lengths.map(length => parcel.subarray(from, (from += length)));
  if (!json) throw new TypeError("Bad message.");
  return putTogether(decode(json), parts, decode);
}
