export type Selected = { start: number; end: number };
/** A text with what is selected in it. */
export type Edited = Selected & { text: string };

const MOST_STEPS = 200;
/** Of all steps together. */
const MOST_CHARACTERS = 10_000_000;

/** The steps that undo takes back. What is written or deleted in one go is one. */
export class EditHistory {
  #before: Edited[] = [];
  #after: Edited[] = [];
  #now: Edited = { text: "", start: 0, end: 0 };
  #manner: string | undefined;

  get now(): Edited {
    return this.#now;
  }

  restart(now: Edited): void {
    this.#before = [];
    this.#after = [];
    this.correct(now);
    this.#manner = undefined;
  }

  /** The text has been changed where `from` was selected. Only what has a manner goes on in the same step. */
  add(now: Edited, from: Selected, manner?: string): void {
    const goesOn = from.start === this.#now.end && from.end === this.#now.end && manner === this.#manner;
    if (!goesOn || !manner) this.#before.push({ text: this.#now.text, ...from });
    const room = Math.min(MOST_STEPS, Math.max(1, Math.floor(MOST_CHARACTERS / (now.text.length + 1))));
    this.#before.splice(0, this.#before.length - room);
    this.#after = [];
    this.#now = now;
    this.#manner = manner;
  }

  /** The last change has led to something else. */
  correct(now: Edited): void {
    this.#now = now;
  }

  undo = (): Edited | undefined => this.#go(this.#before, this.#after);
  redo = (): Edited | undefined => this.#go(this.#after, this.#before);

  #go(from: Edited[], to: Edited[]): Edited | undefined {
    const next = from.pop();
    if (!next) return undefined;
    to.push(this.#now);
    this.#now = next;
    this.#manner = undefined;
    return next;
  }
}
