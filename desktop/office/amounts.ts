/** A number that a spreadsheet can add up. */
interface Amount {
  value: string;
  /** Shows it as it was written. */
  format: string;
  /** What a file without formats holds. Without it, an amount stays as it was written: its currency isn't the yuan. */
  plain?: string;
}

const AMOUNT =
  /^(?!\+\d{9})([-+]?)((?:(?:[¥￥€£]|(?:US|HK)?\$|RMB|CNY|USD|EUR|HKD|人民币) ?)?)([-+]?)(0|[1-9]\d*|[1-9]\d{0,2}(?:,\d{3})+)((?:\.\d+)?)( ?)([%万亿]?)((?:[美欧港日]?元)?)$/;

const scales: Record<string, number> = { "%": 0.01, 万: 10_000, 亿: 100_000_000 };

/** More figures than a spreadsheet remembers make the number of a card. */
export const MOST_FIGURES = 15;

/** Dates, "007", "101，102", "(2)", "(2024)", "(300元)" and "+8613800138000" are none. */
export function readAmount(written: string): Amount | undefined {
  const text = written
    .replace(/(?!，)[！-～]/g, sign => String.fromCharCode(sign.charCodeAt(0) - 0xfee0))
    .replace("−", "-");
  const inBrackets = /^\((?!(?:\d\d?|(?:19|20)\d\d)\))([^-+元]+)\)$/.exec(text)?.[1];
  const parts = AMOUNT.exec(inBrackets ?? text);
  if (!parts) return undefined;
  const [, before = "", currency = "", behind = "", whole = "", fraction = "", gap = "", scale = "", unit = ""] = parts;
  const figures = whole.replaceAll(",", "") + fraction;
  if ((before && behind) || figures.replace(".", "").length > MOST_FIGURES) return undefined;
  const sign = inBrackets ? "-" : before + behind;
  // 0.07 is as near as a computer comes to 7 hundredths.
  const size = scale ? String(Number((Number(figures) * (scales[scale] ?? 1)).toPrecision(MOST_FIGURES))) : figures;
  const value = (sign === "-" ? "-" : "") + size;
  const isYuan = /^(?:[¥￥]|RMB|CNY|人民币)? ?元?$/.test(currency + unit);
  const isLarge = scale === "万" || scale === "亿";
  const digits = whole.includes(",") || isLarge ? "#,##0" : "0";
  const decimals = isLarge ? (size.includes(".") ? ".00" : "") : fraction.replace(/\d/g, "0");
  const shown = `${quoted(currency)}${digits}${decimals}${scale === "%" ? "%" : quoted(unit && gap + unit)}`;
  return {
    value,
    format: inBrackets ? `${shown};(${shown})` : sign === "+" ? `+${shown};-${shown}` : shown,
    plain: isYuan ? (scale === "%" ? text : value) : undefined,
  };
}

const quoted = (text: string): string => text && `"${text}"`;
