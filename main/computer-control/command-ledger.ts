import type { CommandAnswer } from "#shared/pc-node.ts";
import { refusal } from "./answers.ts";

const KEPT_MS = 10 * 60_000;
const MOST_COMMANDS = 20_000;
const MOST_CHARACTERS = 32 * 1024 * 1024;

type Entry = { at: number; text: string; answer: Promise<CommandAnswer>; size: number };

/**
 * A device that didn't hear the answer asks again, on another socket or after a reload of the page. Nothing runs twice:
 * a command that was here already gets the answer that it had.
 */
export class CommandLedger {
  readonly #entries = new Map<string, Entry>();
  readonly #now: () => number;
  #size = 0;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  /** `text` is what the command asks for; the same id with another wish is refused. */
  run(partition: string, id: string, text: string, work: () => Promise<CommandAnswer>): Promise<CommandAnswer> {
    this.#forgetOld();
    const key = `${partition} ${id}`;
    const known = this.#entries.get(key);
    if (known) {
      if (known.text === text) return known.answer;
      return Promise.resolve(refusal("pc_command_conflict", "another command had this id"));
    }
    if (this.#entries.size >= MOST_COMMANDS) return Promise.resolve(refusal("pc_busy", "too many commands"));
    const entry: Entry = { at: this.#now(), text, answer: work(), size: 0 };
    this.#entries.set(key, entry);
    void this.#measure(key, entry);
    return entry.answer;
  }

  async #measure(key: string, entry: Entry): Promise<void> {
    const { length } = JSON.stringify(await entry.answer);
    // Its session may be over by now.
    if (this.#entries.get(key) !== entry) return;
    entry.size = length;
    this.#size += entry.size;
    this.#forgetLong();
  }

  /** What belonged to a session that is over is told to nobody any more. */
  clear(): void {
    this.#entries.clear();
    this.#size = 0;
  }

  #forgetOld(): void {
    for (const [key, entry] of this.#entries) {
      if (this.#now() - entry.at < KEPT_MS) return;
      this.#entries.delete(key);
      this.#size -= entry.size;
    }
  }

  /** Long answers go first; that the command was here stays. */
  #forgetLong(): void {
    for (const entry of this.#entries.values()) {
      if (this.#size <= MOST_CHARACTERS) return;
      if (entry.size < 1024) continue;
      this.#size -= entry.size;
      entry.size = 0;
      entry.answer = Promise.resolve(refusal("pc_result_gone", "the result isn't kept any more"));
    }
  }
}
