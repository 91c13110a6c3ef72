import { readFileSync } from "node:fs";
import type { Secrets } from "#platform/services.ts";
import type { Log } from "#platform/shell.ts";
import type { CredentialKey } from "#shared/bridge/credential-calls.ts";
import { constant, dictionary, readJson, record, text } from "#shared/readers.ts";
import { writeAtomicNow } from "../files/atomic-file.ts";
import { setAside } from "../files/state-file.ts";

const credentialFile = record({ version: constant(1), values: dictionary(text()) });

/**
 * The secrets of the signed-in account. All windows share them for as long as the application runs; over a restart
 * they are kept only locked, so not at all on a computer without a key store.
 */
export class CredentialStore {
  readonly #path: string;
  readonly #secrets: Secrets | undefined;
  readonly #log: Log;
  /** What is known to be in force; null after a deletion. */
  readonly #clear = new Map<CredentialKey, string | null>();

  constructor(path: string, secrets: Secrets | undefined, log: Log) {
    this.#path = path;
    this.#secrets = secrets;
    this.#log = log;
  }

  get(key: CredentialKey): string | null {
    const known = this.#clear.get(key);
    if (known !== undefined) return known;
    const locked = this.#read()[key];
    if (locked === undefined || !this.#secrets) return null;
    const value = this.#unlock(key, locked, this.#secrets);
    // What can't be unlocked now stays in the file: the key store may open later.
    if (value === undefined) return null;
    this.#clear.set(key, value);
    return value;
  }

  /** Whether the value is on the disk. It holds for this run in any case: the one before may be worthless by now. */
  set(key: CredentialKey, value: string): boolean {
    this.#clear.set(key, value);
    const locked = this.#lock(key, value);
    return locked !== undefined && this.#write({ ...this.#read(), [key]: locked });
  }

  delete(key: CredentialKey): boolean {
    this.#clear.set(key, null);
    const { [key]: locked, ...others } = this.#read();
    return locked === undefined || this.#write(others);
  }

  #lock(key: CredentialKey, value: string): string | undefined {
    try {
      return this.#secrets && Buffer.from(this.#secrets.lock(value)).toString("base64");
    } catch (error) {
      this.#log("error", `[auth-credentials] failed to encrypt credential ${key}`, error);
      return undefined;
    }
  }

  #unlock(key: CredentialKey, locked: string, secrets: Secrets): string | undefined {
    let failure: unknown;
    try {
      const value = secrets.unlock(Buffer.from(locked, "base64"));
      if (value !== undefined) return value;
    } catch (error) {
      failure = error;
    }
    this.#log("warning", `[auth-credentials] failed to decrypt credential ${key}`, failure);
    return undefined;
  }

  /** A missing or damaged file holds nothing; what was in a damaged one is kept beside it. */
  #read(): Record<string, string> {
    try {
      const stored = readJson(readFileSync(this.#path, "utf8"), credentialFile);
      if (!stored) setAside(this.#path, this.#log);
      return stored?.values ?? {};
    } catch {
      return {};
    }
  }

  #write(values: Record<string, string>): boolean {
    try {
      writeAtomicNow(this.#path, JSON.stringify({ version: 1, values }));
      return true;
    } catch (error) {
      this.#log("error", "[auth-credentials] failed to persist encrypted credentials", error);
      return false;
    }
  }
}
