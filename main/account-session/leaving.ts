import { join } from "node:path";
import type { Log, Shell } from "#platform/shell.ts";
import { type JsonStateFile, jsonStateFile } from "#platform/state-file.ts";
import { filledText, record } from "#shared/readers.ts";

const note = record({ ownerId: filledText(768) });

/**
 * An account that leaves this computer is noted until nothing of it can come back: pages delete its texts at once, but the
 * browser takes that to the disk later.
 */
export class Leaving {
  /** Whose leaving has begun and isn't over. */
  owed: string | undefined;
  readonly #file: JsonStateFile<{ ownerId: string }>;

  constructor(folder: string, shell: Pick<Shell, "on">, log: Log) {
    this.#file = jsonStateFile(join(folder, "leaving-account.json"), note, log);
    this.owed = this.#file.read()?.ownerId;
    let isWhole = true;
    shell.on("browser-lost", () => (isWhole = false));
    shell.on("ended", () => isWhole && this.owed === undefined && this.#file.remove());
  }

  begin(ownerId: string): void {
    this.owed = ownerId;
    this.#file.write({ ownerId });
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
