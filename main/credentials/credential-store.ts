import type { Secrets } from "#platform/services.ts";
import type { Log } from "#platform/shell.ts";
import { type JsonStateFile, jsonStateFile } from "#platform/state-file.ts";
import type { CredentialKey } from "#shared/bridge/credential-calls.ts";
import { constant, dictionary, type ReadBy, record, text } from "#shared/readers.ts";
import type { OwedWrites } from "../life/owed-writes.ts";

const credentialFile = record({ version: constant(1), values: dictionary(text()) });

/**
 * The secrets of the signed-in account. All windows share them for as long as the application runs; over a restart
 * they are kept only locked, so not at all on a computer without a key store.
 */
export class CredentialStore {
  readonly #file: JsonStateFile<ReadBy<typeof credentialFile>>;
  readonly #secrets: Secrets | undefined;
  readonly #log: Log;
  readonly #path: string;
  readonly #owedWrites: Pick<OwedWrites, "owe" | "done">;
  /** What the file should hold, and found no room. */
  #unwritten: Record<string, string> | undefined;
  /** What is known to be in force; null after a deletion. */
  readonly #clear = new Map<CredentialKey, string | null>();

  constructor(
    path: string,
    secrets: Secrets | undefined,
    log: Log,
    owedWrites: Pick<OwedWrites, "owe" | "done"> = { owe: () => {}, done: () => {} },
  ) {
    this.#path = path;
    this.#owedWrites = owedWrites;
    this.#file = jsonStateFile(path, credentialFile, log);
    this.#secrets = secrets;
    this.#log = log;
  }

  get(key: CredentialKey): string | null {
    const known = this.#clear.get(key);
    if (known !== undefined) return known;
    const locked = this.#stored()?.[key];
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
    if (locked !== undefined) return this.#write({ ...this.#stored(), [key]: locked });
    // Else the value before would be back with the next start, perhaps that of another account.
    this.#forget(key);
    return false;
  }

  delete(key: CredentialKey): boolean {
    this.#clear.set(key, null);
    return this.#forget(key);
  }

  #forget(key: CredentialKey): boolean {
    const stored = this.#stored();
    // In a file that can't be read now it may come to light with the next start.
    const isGone = stored ? !Object.hasOwn(stored, key) : !this.#file.exists();
    if (isGone && !this.#unwritten) return true;
    // On a full disk those before it may still be there.
    const others = Object.entries(stored ?? {}).filter(
      ([name]) => name !== key && this.#clear.get(name as CredentialKey) !== null,
    );
    return this.#write(Object.fromEntries(others));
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

  #stored(): Record<string, string> | undefined {
    return this.#unwritten ?? this.#file.read()?.values;
  }

  #write(values: Record<string, string>): boolean {
    try {
      this.#put(values);
      return true;
    } catch (error) {
      // The cloud takes each token once: with the one before, the next start would find the sign-in ended.
      this.#unwritten = values;
      this.#owedWrites.owe(this.#path, error, () => this.#unwritten && this.#put(this.#unwritten));
      return false;
    }
  }

  #put(values: Record<string, string>): void {
    // What can't be read is set aside by writing.
    if (Object.keys(values).length === 0 && this.#file.read()) this.#file.remove();
    else this.#file.write({ version: 1, values });
    this.#unwritten = undefined;
    this.#owedWrites.done(this.#path);
  }
}
