import { mkdir, open } from "node:fs/promises";
import { dirname } from "node:path";
import { removeFile, removeFileSync } from "#platform/remove-file.ts";
import { rename } from "#platform/rename.ts";
import { InTurn } from "#shared/in-turn.ts";

export type Grant = { accountId: string | undefined; enabled: boolean; sealed: boolean };

/**
 * The file that lets the memory's tool server read an account's days, as long as this process lives. What was overtaken
 * never replaces what is newer.
 */
export class SessionGrant {
  readonly #file: () => string;
  readonly #turns = new InTurn();
  #revision = 0;

  constructor(file: () => string) {
    this.#file = file;
  }

  publish(grant: Grant): Promise<void> {
    const file = this.#file();
    const revision = ++this.#revision;
    const value = JSON.stringify({ ...grant, sessionPid: process.pid, revision });
    return this.#turns.run("", async () => {
      await mkdir(dirname(file), { recursive: true, mode: 0o700 });
      const temporary = `${file}.${revision}.tmp`;
      try {
        const handle = await open(temporary, "w", 0o600);
        await handle.writeFile(value).finally(() => handle.close());
        if (revision === this.#revision) await rename(temporary, file);
      } finally {
        await removeFile(temporary);
      }
      // It was taken back while it was put in place. Whatever is newer has its turn after this.
      if (revision !== this.#revision) await removeFile(file);
    });
  }

  /** At once; nothing that still waits brings it back. */
  revoke(): void {
    this.#revision++;
    removeFileSync(this.#file());
  }
}
