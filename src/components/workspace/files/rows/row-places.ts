import type { TreeRow } from "./rows.ts";

export const ROW_HEIGHT = 34;
const GAP_HEIGHT = 12;

/** Where each row of the tree stands. All are equally high but the few gaps, so none has to be measured. */
export class RowPlaces {
  readonly #count: number;
  readonly #gaps: number[] = [];

  constructor(rows: readonly TreeRow[]) {
    this.#count = rows.length;
    for (let at = 0; at < rows.length; at++) if (rows[at]?.kind === "gap") this.#gaps.push(at);
  }

  /** Of the row behind the last one it is the height of all. */
  topOf(index: number): number {
    const gaps = this.#gaps.filter((at) => at < index).length;
    return (index - gaps) * ROW_HEIGHT + gaps * GAP_HEIGHT;
  }

  indexAt(top: number): number {
    let index = Math.max(0, Math.floor(top / ROW_HEIGHT));
    while (index < this.#count - 1 && this.topOf(index + 1) <= top) index++;
    return Math.min(index, this.#count - 1);
  }
}
