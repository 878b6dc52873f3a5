import { isOn, signsOf, withSigns } from "./lettering";

/** What stands before and behind the content of an element. A formula is written in one line: (a+b)/(2), x ^(2). */
const SIGNS = new Map([
  ["w:tab", ["\t"]],
  // At the head and foot of pages, where a contract's number would run into that of the page.
  ["w:ptab", ["\t"]],
  ["w:br", ["\n"]],
  ["w:cr", ["\n"]],
  ["w:noBreakHyphen", ["-"]],
  ["m:num", ["(", ")"]],
  ["m:den", ["/(", ")"]],
  ["m:sup", ["^(", ")"]],
  ["m:sub", ["_(", ")"]],
  ["m:rad", ["√(", ")"]],
  // Equations one below the other would run together, and the third root of 27 would be one of 327.
  ["m:e", ["", " "]],
  ["m:deg", ["", " "]],
  ["m:lim", ["", " "]],
]);

interface WordSigns {
  open(name: string, attributes: Partial<Record<string, string>>): string;
  close(name: string): string;
}

/** What the elements of Word documents and formulas say by themselves. Without it, a figure or an answer would be another. */
export function createSigns(): WordSigns {
  /** Of the box in a form that is read. */
  let isTicked = false;
  /** What the next part of a formula begins with, such as a bracket. */
  let operator = "";
  /** What closes the brackets that are open. */
  const ends: string[] = [];
  return {
    open(name, { "w:val": value, "w:font": typeface, "w:char": place = "", "m:val": sign = "", string = "" }) {
      // Words that are drawn, such as the head of a letter or a watermark that says "作废".
      if (name === "v:textpath") return string;
      if (name === "w:sym") return withSigns(String.fromCharCode(Number.parseInt(place, 16) || 32), signsOf(typeface));
      if (name === "w:checkBox") isTicked = false;
      else if (name === "w:default" || name === "w:checked") isTicked = isOn(value);
      else if (name === "m:nary") operator = "∫";
      else if (name === "m:chr") operator = /\p{Sm}/u.exec(sign)?.[0] ?? "";
      else if (name === "m:begChr") operator = sign;
      else if (name === "m:endChr") ends.splice(-1, 1, sign);
      else if (name === "m:d") {
        operator = "(";
        ends.push(")");
      }
      const [before] = SIGNS.get(name) ?? [];
      if (before === undefined) return "";
      const signs = operator + before;
      operator = "";
      return signs;
    },
    close(name) {
      if (name === "w:checkBox") return isTicked ? "☑" : "☐";
      if (name === "m:d") return ends.pop() ?? "";
      return SIGNS.get(name)?.[1] ?? "";
    },
  };
}
