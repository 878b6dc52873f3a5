/** Letters and marks that stand in every Chinese text, in both ways of writing. Misread bytes hardly ever give one. */
const common = new Set(
  "，。、；：？！…—“”‘’「」『』《》（）　" +
    "的一是不了在人有我他这个们中来上大为和国地到以说时要就出会可也你对生能而子那得于着下自之年过发后作里用道行所然家种事成方多经么去" +
    "法学如都同现当没动面起看定天分还进好小部其些主样理心她本前开但因只从想实日者意无力它与长把机十民第公此已工使情明性知全三又关点正外" +
    "将两高间由问很最重并物手应向头文体美相见被什二等或新己身加西月话合回特代内信表化老给世位次度门常先海通儿原东声提立比员解水名真走各" +
    "入几口认条平气题活更别打女变四神总何数安少才结反受目太再感做接必场件直山金指许便空决马五眼书非听白却光放像难且思完色路记南住告求北" +
    "边死该交取望让今带章吗吧呢啊呀谁怎很灯雨风" +
    "這個們來為國說時會對過發後裡裏種經麼學現當沒動還進樣開從實無與長機關點將兩間問並應頭體見話給門東聲員幾認條氣題別變總數結場許決馬書" +
    "聽卻難記邊該讓帶嗎誰燈風著",
);

const UNKNOWN_ENCODING = "无法读取为 UTF-8 文本，请将文件另存为 UTF-8 后重试。";

const SAMPLE_BYTES = 60_000;
/** Of the letters beyond ASCII. Chinese texts have far more, lists of names fewer. */
const LEAST_COMMON = 0.2;
const SHORT_TEXT = 24;

/**
 * The text of a file that may come from an older Chinese system: UTF-8, UTF-16 with its mark, GB18030 or Big5. What can't
 * be told is refused. The mark itself is dropped.
 */
export function decodeText(bytes: Uint8Array): string {
  if (hasWideMark(bytes)) return new TextDecoder(bytes[0] === 0xff ? "utf-16le" : "utf-16be").decode(bytes);
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder(encodingOf(bytes)).decode(bytes);
  }
}

export const readText = async (file: Blob): Promise<string> => decodeText(new Uint8Array(await file.arrayBuffer()));

/** Of UTF-16, in which half of an English text are zeros. */
export const hasWideMark = ([first, second]: Uint8Array): boolean =>
  (first === 0xff && second === 0xfe) || (first === 0xfe && second === 0xff);

/** Of bytes that aren't sound UTF-8. A few broken letters don't hide what the rest is. */
function encodingOf(bytes: Uint8Array): string {
  const start = Math.max(0, bytes.findIndex(byte => byte > 0x7f) - 1);
  const sample = bytes.subarray(start, start + SAMPLE_BYTES);
  // Of a longer text, a sample may end within a letter.
  const isCut = start + SAMPLE_BYTES < bytes.length;
  const shares = ["gb18030", "big5", "utf-8"].map(encoding => ({ encoding, ...measure(sample, encoding, isCut) }));
  const [best, next] = shares.toSorted((a, b) => b.share - a.share);
  const [chinese] = shares;
  if (chinese?.isSound && isSimplified(sample)) return "gb18030";
  // "Glück" and "zurück" hold what would be a common letter.
  const isWestern = (chinese?.letters ?? 0) > 5 && endsInAscii(sample, 0.9);
  if (best && !isWestern && best.share >= LEAST_COMMON && best.share > 1.5 * (next?.share ?? 0)) return best.encoding;
  // A few rare letters: systems that write simplified ones are by far the more frequent.
  if (chinese && chinese.letters < SHORT_TEXT && chinese.isSound && !endsInAscii(sample)) return "gb18030";
  throw new Error(UNKNOWN_ENCODING);
}

function measure(
  sample: Uint8Array,
  encoding: string,
  isCut: boolean,
): { letters: number; share: number; isSound: boolean } {
  const letters = [...new TextDecoder(encoding).decode(sample, { stream: isCut })].filter(letter => letter > "\x7f");
  const known = letters.filter(letter => common.has(letter)).length;
  // Both stand for bytes that mean nothing in this encoding.
  const isSound = !letters.some(letter => letter === "\ufffd" || (letter >= "\ue000" && letter <= "\uf8ff"));
  return { letters: letters.length, share: known / Math.max(letters.length, 1), isSound };
}

/**
 * GB2312 has the usual simplified letters from 0xB0 to 0xD7, by their sound; Korean ends before the last third of them. Lists of
 * goods say the same few a thousand times, and "㎡" in each line of one would be a common letter of Big5.
 */
function isSimplified(sample: Uint8Array): boolean {
  let [all, usual, last] = [0, 0, 0];
  for (let at = 0; at < sample.length; at++) {
    const first = sample[at] ?? 0;
    if (first < 0x80) continue;
    const second = sample[++at] ?? 0;
    // Signs, such as "（" and "Φ", but for the letters of Japanese.
    if (first >= 0xa1 && first <= 0xa9 && first !== 0xa4 && first !== 0xa5) continue;
    all++;
    if (first < 0xb0 || first > 0xd7 || second < 0xa1) continue;
    usual++;
    if (first > 0xc8) last++;
  }
  return usual > 0.9 * all && last > 0.02 * all;
}

/** Letters of Western languages stand alone between ASCII ones, where Chinese has a second byte. */
function endsInAscii(sample: Uint8Array, share = 0.5): boolean {
  let [pairs, ascii] = [0, 0];
  for (let at = 0; at < sample.length; at++) {
    if ((sample[at] ?? 0) < 0x80) continue;
    pairs++;
    if ((sample[++at] ?? 0) < 0x80) ascii++;
  }
  return ascii > share * pairs;
}
