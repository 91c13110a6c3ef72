const [EMPTY_CELL_WIDTH, MIN_CELL_WIDTH, MAX_CELL_WIDTH] = [88, 56, 320];
const [APPROX_CHARACTER_WIDTH, CELL_HORIZONTAL_PADDING] = [8, 24];

/** The name of a column: A to Z, then AA. */
export function getColumnLabel(column: number): string {
  let label = "";
  for (let rest = column; rest >= 0; rest = Math.floor(rest / 26) - 1)
    label = String.fromCharCode(65 + (rest % 26)) + label;
  return label;
}

/** What takes the room of two letters. */
export const WIDE = /[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe6f\uff00-\uff60\uffe0-\uffe6]/g;

/** Half as wide again as other letters. */
const BROAD = /[mwMW@%]/g;

/** How wide the longest line of a text is. */
export const getTextWidthUnits = (text: string): number =>
  Math.max(
    ...text
      .split("\n")
      .map((line) => line.length + (line.match(WIDE)?.length ?? 0) + (line.match(BROAD)?.length ?? 0) / 2),
  );

export function getColumnWidth(rows: readonly (readonly string[])[], column: number): number {
  const longest = rows.reduce((most, row) => Math.max(most, getTextWidthUnits(row[column] ?? "")), 0);
  const units = Math.max(getColumnLabel(column).length, longest);
  if (longest === 0) return EMPTY_CELL_WIDTH;
  const width = Math.ceil(units * APPROX_CHARACTER_WIDTH + CELL_HORIZONTAL_PADDING);
  return Math.min(MAX_CELL_WIDTH, Math.max(MIN_CELL_WIDTH, width));
}
