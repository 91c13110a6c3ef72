import type { Shell, ShellWindow } from "#platform/shell.ts";
import { countText, hostTexts } from "#shared/host-texts/host-texts.ts";
import type { Quit } from "./quit.ts";

/** What must be written before the application may end, and goes on when it doesn't end after all. */
export type QuitPreparation = {
  /** False when it isn't certain that everything is written. */
  prepare: () => Promise<boolean>;
  cancel: () => Promise<void>;
};

/** Starts the application again without losing what runs or waits to be written. */
export class Relaunch {
  readonly #shell: Shell;
  readonly #quit: Quit;
  readonly #locale: () => string;
  readonly #transfers: (() => number)[] = [];
  readonly #preparations: QuitPreparation[] = [];
  #ending: Promise<boolean> | undefined;

  constructor(shell: Shell, quit: Quit, locale: () => string) {
    this.#shell = shell;
    this.#quit = quit;
    this.#locale = locale;
  }

  /** Counts work that a restart would interrupt. */
  countTransfers(running: () => number): void {
    this.#transfers.push(running);
  }

  runningTransfers(): number {
    return this.#transfers.reduce((total, count) => total + count(), 0);
  }

  prepareWith(preparation: QuitPreparation): void {
    this.#preparations.push(preparation);
  }

  /** Asked by the page. False when something keeps the application running; the user has then read why. */
  async request(parent: ShellWindow | undefined): Promise<boolean> {
    const running = this.runningTransfers();
    if (running === 0) return this.relaunch(parent);
    const texts = hostTexts(this.#locale()).restart;
    await this.#warn(parent, countText(texts, "transfers", running, this.#locale()), texts.transfersDetail);
    return false;
  }

  async relaunch(parent: ShellWindow | undefined): Promise<boolean> {
    return this.endWith(parent, () => this.#shell.startAgainAfterEnd());
  }

  /**
   * Ends the application once everything is written, and does one more thing when nothing can refuse any more. Whoever
   * asks meanwhile gets the same answer.
   */
  endWith(parent: ShellWindow | undefined, last: () => void): Promise<boolean> {
    this.#ending ??= this.#end(parent, last).finally(() => (this.#ending = undefined));
    return this.#ending;
  }

  async #end(parent: ShellWindow | undefined, last: () => void): Promise<boolean> {
    const answers = await Promise.all(this.#preparations.map(({ prepare }) => prepare()));
    const prepared = this.#preparations.filter((_, at) => answers[at]);
    const goOn = () => Promise.all(prepared.map(({ cancel }) => cancel()));
    if (prepared.length < answers.length) {
      await goOn();
      const { memory, memoryDetail } = hostTexts(this.#locale()).restart;
      await this.#warn(parent, memory, memoryDetail);
      return false;
    }
    const off = this.#shell.on("will-quit", last);
    if (await this.#quit.ask()) return true;
    off();
    await goOn();
    return false;
  }

  async #warn(parent: ShellWindow | undefined, message: string, detail: string): Promise<void> {
    const { title, confirm } = hostTexts(this.#locale()).restart;
    const question = { kind: "warning", title, message, detail, buttons: [confirm] } as const;
    await this.#shell.dialogs.message({ ...question, parent: parent?.closed ? undefined : parent });
  }
}
