import { join } from "node:path";
import type { Log, Shell } from "#platform/shell.ts";
import { type JsonStateFile, jsonStateFile } from "#platform/state-file.ts";
import { filledText, record } from "#shared/readers.ts";
import type { OwedWrites } from "../life/owed-writes.ts";

const note = record({ ownerId: filledText(768) });

/**
 * An account that leaves this computer is noted until nothing of it can come back: pages delete its texts at once, but the
 * browser takes that to the disk later.
 */
export class Leaving {
  /** Whose leaving has begun and isn't over. */
  owed: string | undefined;
  readonly #file: JsonStateFile<{ ownerId: string }>;
  /** A disk that is full now may have room before the end. */
  readonly #owe: (error: unknown) => void;

  constructor(folder: string, shell: Pick<Shell, "on">, owedWrites: Pick<OwedWrites, "owe">, log: Log) {
    const path = join(folder, "leaving-account.json");
    this.#file = jsonStateFile(path, note, log);
    this.#owe = (error) => owedWrites.owe(path, error, () => this.#write());
    this.owed = this.#file.read()?.ownerId;
    let isWhole = true;
    shell.on("browser-lost", () => (isWhole = false));
    shell.on("ended", () => isWhole && this.owed === undefined && this.#file.remove());
  }

  begin(ownerId: string): void {
    this.owed = ownerId;
    try {
      this.#write();
    } catch (error) {
      this.#owe(error);
      throw error;
    }
  }

  #write(): void {
    if (this.owed !== undefined) this.#file.write({ ownerId: this.owed });
  }

  done(): void {
    this.owed = undefined;
  }

  /** Nothing can come back, or somebody has signed in since. */
  forget(): void {
    this.owed = undefined;
    this.#file.remove();
  }
}
