type Lines = {
  count: number;
  rowHeight: number;
  /** So many entries stand side by side. */
  columns?: number;
  /** Lines that are only a gap between others, in their order. */
  gaps?: readonly number[];
};

const GAP_HEIGHT = 12;

/** Where the entries of a long list stand. All lines are equally high but the few gaps, so none has to be measured. */
export class RowPlaces {
  readonly count: number;
  readonly rowHeight: number;
  readonly columns: number;
  readonly #gaps: readonly number[];

  constructor({ count, rowHeight, columns = 1, gaps = [] }: Lines) {
    this.count = count;
    this.rowHeight = rowHeight;
    this.columns = columns;
    this.#gaps = gaps;
  }

  get height(): number {
    return this.#topOfLine(this.#lines);
  }

  get #lines(): number {
    return Math.ceil(this.count / this.columns);
  }

  topOf(index: number): number {
    return this.#topOfLine(Math.floor(index / this.columns));
  }

  #topOfLine(line: number): number {
    const gaps = this.#gaps.filter((at) => at < line).length;
    return (line - gaps) * this.rowHeight + gaps * GAP_HEIGHT;
  }

  #lineAt(top: number): number {
    let line = Math.max(0, Math.floor(top / this.rowHeight));
    while (line < this.#lines - 1 && this.#topOfLine(line + 1) <= top) line++;
    return Math.max(0, Math.min(line, this.#lines - 1));
  }

  /** The entries that stand at these heights or between them. */
  between(top: number, bottom: number): { from: number; to: number } {
    return {
      from: this.#lineAt(top) * this.columns,
      to: Math.min((this.#lineAt(bottom) + 1) * this.columns, this.count),
    };
  }
}
