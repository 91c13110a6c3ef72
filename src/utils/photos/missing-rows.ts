/** From this row of the device's list on, so many were counted that aren't there. */
export type Gap = { row: number; count: number };

/** Which row of the device's list stands at a place of the list without its gaps. */
export function rowAt(gaps: readonly Gap[], place: number): number {
  let row = place;
  for (const gap of gaps) {
    if (row < gap.row) break;
    row += gap.count;
  }
  return row;
}

/** Where a row stands without the gaps. One that is missing itself gives the place of the next one. */
export function placeOfRow(gaps: readonly Gap[], row: number): number {
  let place = row;
  for (const gap of gaps) {
    if (row < gap.row) break;
    place -= Math.min(gap.count, row - gap.row);
  }
  return place;
}
