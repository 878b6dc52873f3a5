/** What the look of words says, which Word, PowerPoint and Excel describe much alike. */
export interface Lettering {
  isHidden?: boolean;
  isRaised?: boolean;
  isStruck?: boolean;
  /** What its typeface shows in the places of letters. */
  signs?: Map<string, string>;
  /** What PowerPoint shows in the places that only signs have, whatever the letters around them look like. */
  symbols?: Map<string, string>;
}

type Attributes = Partial<Record<string, string>>;

export const isOn = (value = ""): boolean => !/^(?:0|false|off)$/.test(value);

const struck = ({ "w:val": word, val }: Attributes) => (isOn(word ?? val) ? { isStruck: true } : undefined);
const raised = ({ "w:val": word, val }: Attributes) => ({ isRaised: (word ?? val) === "superscript" });

const inTypeface = ({ val }: Attributes) => ({ signs: signsOf(val) });

const LOOKS = new Map<string, (attributes: Attributes) => Lettering | undefined>([
  ["w:vanish", ({ "w:val": value }) => ({ isHidden: isOn(value) })],
  ["w:strike", struck],
  ["w:dstrike", struck],
  ["strike", struck],
  ["w:vertAlign", raised],
  ["vertAlign", raised],
  ["w:rFonts", ({ "w:ascii": typeface }) => ({ signs: signsOf(typeface) })],
  ["rFont", inTypeface],
  ["name", inTypeface],
  ["a:latin", ({ typeface }) => ({ signs: signsOf(typeface) })],
  ["a:sym", ({ typeface }) => ({ symbols: signsOf(typeface) })],
  [
    "a:rPr",
    ({ baseline, strike }) => ({ isRaised: Number(baseline) > 0, isStruck: /^(?:sng|dbl)/.test(strike ?? "") }),
  ],
]);

/** What an element says of the words behind it. */
export const letteringOf = (name: string, attributes: Attributes): Lettering | undefined =>
  LOOKS.get(name)?.(attributes);

/** What is longer keeps its letters, or a small forged file would hold the windows. */
const LONGEST_WORDS = 100_000;

/** Words as somebody sees them. */
export function lettered(words: string, { isHidden, isRaised, isStruck, signs, symbols }: Lettering): string {
  if (isHidden) return "";
  const shown = words.length > LONGEST_WORDS ? words : withSigns(words, signs, symbols);
  const text = isRaised ? raisedFigures(shown) : shown;
  return isStruck && text.trim() ? STRUCK + text + STRUCK : text;
}

/** Stands around struck-out words until their text is whole, since they come in pieces. No file can hold it. */
const STRUCK = "\uffff";

/** Nobody would know 100 from 200 in a price that was struck out and written anew behind it. */
export const markStruck = (text: string, mark = "~~"): string =>
  text
    .split(STRUCK + STRUCK)
    .join("")
    .split(STRUCK)
    .join(mark);

const FIGURES = "0123456789+-−–";
const RAISED_FIGURES = "⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻⁻";

/** A million written as a power of ten would be 106, and 500 with a note 5001 or 5001). */
const raisedFigures = (text: string): string =>
  /^[-+−–\d\s,，、)）]{1,20}$/.test(text)
    ? text.replace(/\S/g, sign => RAISED_FIGURES[FIGURES.indexOf(sign)] ?? sign)
    : text;

const paired = (letters: string, signs: string) => new Map([...letters].map((letter, at) => [letter, signs[at] ?? ""]));

const WINGDINGS = paired("noqrx¨ßàáâçèéêïðñòóûüýþ", "■☐☐☐☒☐←→↑↓←→↑↓←→↑↓↔✗✓☒☑");

/** Typefaces that have signs in the places of letters: a ticked box is an R. Mere ornaments are left out. */
const TYPEFACES = new Map([
  ["wingdings", WINGDINGS],
  ["wingdings 2", paired("OPQRST£", "✗✓☒☑☒☒☐")],
  [
    "symbol",
    paired(
      "ABGDEZHQIKLMNXOPRSTUFCYWJVabgdezhqiklmnxoprstufcywjv0123456789!#%&()+,./:;<=>?[]_{}|-*@^~¢£¥®°±²³´¸¹»Ö×ÎåòÞ«¬\u00ad¯",
      "ΑΒΓΔΕΖΗΘΙΚΛΜΝΞΟΠΡΣΤΥΦΧΨΩϑςαβγδεζηθικλμνξοπρστυφχψωϕϖ0123456789!#%&()+,./:;<=>?[]_{}|−∗≅⊥∼′≤∞→°±″≥×÷≠≈√⋅∈∑∫⇒↔←↑↓",
    ),
  ],
]);

export const signsOf = (typeface = ""): Map<string, string> | undefined => TYPEFACES.get(typeface.toLowerCase());

/** Signs may also stand in places of their own, for which PowerPoint doesn't always name a typeface. */
export const withSigns = (words: string, signs?: Map<string, string>, symbols = signs ?? WINGDINGS): string =>
  words.replace(
    signs ? /[!-ÿ\uf021-\uf0ff]/g : /[\uf021-\uf0ff]/g,
    letter => (letter > "ÿ" ? symbols : signs)?.get(String.fromCharCode(letter.charCodeAt(0) & 0xff)) ?? "",
  );
