import type { Dialogs, MessageQuestion } from "#platform/services.ts";
import type { ShellWindow } from "#platform/shell.ts";

type Question = Omit<MessageQuestion, "parent" | "buttons" | "preferred" | "cancel"> & {
  /** The first one refuses. It has the focus, and stands for silence and for closing the box. */
  buttons: readonly [refuse: string, ...grant: string[]];
};

/** Keeps other programs of this computer still while the user is asked, so that none of them can answer. */
export type Hands = { hold(): Promise<() => void | Promise<void>> };

/**
 * The one place in which the user is asked what agents may do on this computer. Nothing that a page or a device says
 * counts as an answer, and there is one question at a time.
 */
export class ComputerQuestions {
  readonly #dialogs: Dialogs;
  readonly #parent: () => ShellWindow | undefined;
  hands: Hands = { hold: async () => () => {} };
  #asks = false;

  constructor(dialogs: Dialogs, parent: () => ShellWindow | undefined) {
    this.#dialogs = dialogs;
    this.#parent = parent;
  }

  get isAsking(): boolean {
    return this.#asks;
  }

  /** The index of the pressed button; 0 when the user refused, said nothing, or is being asked something else. */
  ask(question: Question): Promise<number> {
    const { signal } = question;
    return this.#alone(0, signal, () =>
      this.#dialogs.message({ ...question, cautious: true, preferred: 0, cancel: 0, parent: this.#parent() }),
    );
  }

  chooseFolder(title: string): Promise<string | undefined> {
    return this.#alone(undefined, undefined, () => this.#dialogs.chooseFolder({ title, parent: this.#parent() }));
  }

  async #alone<T>(refused: T, signal: AbortSignal | undefined, ask: () => Promise<T>): Promise<T> {
    if (this.#asks || signal?.aborted) return refused;
    this.#asks = true;
    try {
      const release = await this.hands.hold();
      try {
        // What was typed while the hands came to rest isn't an answer either: there is no box yet.
        return signal?.aborted ? refused : await ask();
      } finally {
        await release();
      }
    } finally {
      this.#asks = false;
    }
  }
}
