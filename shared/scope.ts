/** Owns what must end together. Adding to an ended scope ends the thing at once, so late work can't leak. */
export class Scope {
  #ends: (() => void)[] | null = [];

  get ended(): boolean {
    return this.#ends === null;
  }

  add(end: () => void): void {
    if (this.#ends) this.#ends.push(end);
    else end();
  }

  /** A scope that ends with this one, or earlier by itself; ended ones aren't kept. */
  child(): Scope {
    const child = new Scope();
    const end = () => child.end();
    this.add(end);
    child.add(() => this.#forget(end));
    return child;
  }

  /** Ends everything, newest first. One end that throws doesn't keep the others from running. */
  end(): void {
    const ends = this.#ends ?? [];
    this.#ends = null;
    const failures: unknown[] = [];
    for (const end of ends.toReversed()) {
      try {
        end();
      } catch (error) {
        failures.push(error);
      }
    }
    if (failures.length === 1) throw failures[0];
    if (failures.length > 1) throw new AggregateError(failures, "several ends failed");
  }

  #forget(end: () => void): void {
    const at = this.#ends?.lastIndexOf(end) ?? -1;
    if (at >= 0) this.#ends?.splice(at, 1);
  }
}
