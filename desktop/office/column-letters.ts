/** Of a sheet in Excel. */
export const MOST_COLUMNS = 16_384;

/** Letters of a spreadsheet's column, from 0: A, Z, AA, ZZ, AAA. */
export function column(index: number): string {
  let letters = "";
  for (let rest = index + 1; rest > 0; rest = Math.floor((rest - 1) / 26))
    letters = String.fromCharCode(65 + ((rest - 1) % 26)) + letters;
  return letters;
}
