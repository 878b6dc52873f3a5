/** Signs that Word keeps as places in a typeface: the last digits of their number there, and what they look like. */
const SYMBOLS = new Map([
  ["symbol", "2D− 44Δ 57Ω 61α 62β 6Dμ 70π A2′ A3≤ A5∞ AE→ B0° B1± B2″ B3≥ B4× B8÷ B9≠ BB≈ D6√ D7⋅"],
  ["wingdings", "6E■ 6F☐ 71☐ 72☐ 78☒ A8☐ DF← E0→ E8→ FB✗ FC✓ FD☒ FE☑"],
  ["wingdings 2", "4F✗ 50✓ 51☒ 52☑ 53☒ 54☒ A3☐"],
]);

/** What stands before a part of a formula that is written in one line: (a+b)/(2), x ^(2). */
const FORMULA_PARTS = new Map([
  ["m:num", "("],
  ["m:den", "/("],
  ["m:sup", "^("],
  ["m:sub", "_("],
  ["m:rad", "√("],
  ["m:d", "("],
]);

/** What an element of a Word document says by itself. Without it, a figure or an answer would be another. */
export function signOf(name: string, attributes: Record<string, string>): string {
  if (name === "w:tab") return "\t";
  if (name === "w:br" || name === "w:cr") return "\n";
  if (name === "w:noBreakHyphen") return "-";
  if (name === "w:sym") return symbolOf(attributes["w:font"], attributes["w:char"]);
  if (name === "m:chr") return /\p{Sm}/u.exec(attributes["m:val"] ?? "")?.[0] ?? "";
  return FORMULA_PARTS.get(name) ?? "";
}

/** What ends it. Equations one below the other would run together, and the third root of 27 would be one of 327. */
export const signBehind = (name: string): string =>
  FORMULA_PARTS.has(name) ? ")" : /^m:(?:e|deg|lim)$/.test(name) ? " " : "";

/** Nothing for mere ornaments. */
function symbolOf(typeface = "", number = ""): string {
  // Other typefaces have each sign in its common place.
  if (/^[2-9][\dA-F]{3}$/i.test(number)) return String.fromCharCode(Number.parseInt(number, 16));
  const places = SYMBOLS.get(typeface.toLowerCase())?.split(" ") ?? [];
  return places.find(place => place.startsWith(number.slice(-2).toUpperCase()))?.slice(2) ?? "";
}
