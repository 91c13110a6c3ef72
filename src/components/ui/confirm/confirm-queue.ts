import type { ReactNode } from "react";
import { Listeners } from "#shared/listeners.ts";

export type ConfirmOptions = {
  appearance?: "standard" | undefined;
  status?: "warning" | "info" | undefined;
  title: ReactNode;
  description?: ReactNode;
  confirmLabel?: string | undefined;
  cancelLabel?: string | undefined;
  tone?: "default" | "destructive" | undefined;
  /** Adds a close button, which means no. */
  showClose?: boolean | undefined;
  reduceMotion?: boolean | undefined;
};

export type Question = { id: number; owner: object; options: ConfirmOptions; answer: (yes: boolean) => void };

/** The question on screen; `open` is false while the last one is on its way out. */
export type Shown = { question: Question; open: boolean } | undefined;

/** Asks one question after the other. A question whose asker goes away counts as declined. */
export class ConfirmQueue {
  #waiting: Question[] = [];
  #shown: Shown;
  readonly #listeners = new Listeners();
  #count = 0;

  readonly subscribe = this.#listeners.add;
  readonly shown = (): Shown => this.#shown;

  ask(owner: object, options: ConfirmOptions): Promise<boolean> {
    // A second press came before the question was on screen.
    if (this.#waiting.some((other) => other.owner === owner && other.options.title === options.title))
      return Promise.resolve(false);
    return new Promise((answer) => {
      this.#waiting.push({ id: ++this.#count, owner, options, answer });
      this.#show();
    });
  }

  answer(question: Question, yes: boolean): void {
    if (!this.#waiting.includes(question)) return;
    this.#waiting = this.#waiting.filter((other) => other !== question);
    question.answer(yes);
    this.#show();
  }

  /** Of this one, or of all. */
  cancel(owner?: object): void {
    for (const question of this.#waiting) if (!owner || question.owner === owner) this.answer(question, false);
  }

  #show(): void {
    const [next] = this.#waiting;
    if (next && next === this.#shown?.question) return;
    if (next) this.#shown = { question: next, open: true };
    else if (this.#shown) this.#shown = { ...this.#shown, open: false };
    this.#listeners.tell();
  }
}
