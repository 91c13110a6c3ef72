import type { AppActivity, Message } from "./records.ts";
import { sameActivityRow, type SameRowOptions } from "./row-identity.ts";

/*
 * A host's rows stand in the order in which they are shown: by their place in the turn, and a row without a place
 * behind the one that came before it. The list is copied once for a change and then changed in place.
 */

export const rowsOf = (host: Message): readonly AppActivity[] => host.activities ?? [];

/** Where the same row stands, or -1. What streams is found at once, because the search begins with the newest. */
export function findRow(rows: readonly AppActivity[], row: AppActivity, options?: SameRowOptions): number {
  return rows.findLastIndex((known) => sameActivityRow(known, row, options));
}

export function insertRow(rows: AppActivity[], row: AppActivity): void {
  let at = rows.length;
  for (let before = rows.length - 1; row.index !== undefined && before >= 0; before--) {
    const place = rows[before]?.index;
    if (place === undefined) continue;
    if (place <= row.index) break;
    at = before;
  }
  rows.splice(at, 0, row);
}

/** Puts the row in place of the one that stands there. A row that got its place only now moves, if others are beyond. */
export function replaceRow(rows: AppActivity[], at: number, row: AppActivity): void {
  const { index } = row;
  const isBeyond = ({ index: other = index }: AppActivity, place: number) =>
    index !== undefined && other !== undefined && (place < at ? other > index : other < index);
  if (rows[at]?.index === index || !rows.some(isBeyond)) {
    rows[at] = row;
    return;
  }
  rows.splice(at, 1);
  insertRow(rows, row);
}
