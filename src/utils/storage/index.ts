import { changeOf, onDisk, restoreLost } from "./kept-twice.ts";

export { STORAGE_KEYS } from "./keys.ts";

restoreLost();

export type StoredObject = { kind: "absent" } | { kind: "ok"; value: unknown } | { kind: "corrupt" };

function jsonOf(key: string, value: unknown): string {
  const text = JSON.stringify(value) as string | undefined;
  if (text === undefined) throw new TypeError(`The value for "${key}" has no JSON form`);
  return text;
}

function write(key: string, text: string): void {
  localStorage.setItem(key, text);
  changeOf(key);
}

/**
 * Small persistent state of the pages: text under text keys, shared by all windows. Damaged JSON is reported and
 * stays; every other failure (no storage, quota, a value without a JSON form) reaches the caller.
 */
export const storage = {
  getString: (key: string): string | null => localStorage.getItem(key),
  setString: write,

  /** For features that treat any unusable value as nothing stored. */
  getObject(key: string): unknown {
    const outcome = storage.readObject(key);
    return outcome.kind === "ok" ? outcome.value : null;
  },

  /** For features that must tell a damaged value from a missing one. */
  readObject(key: string): StoredObject {
    const text = localStorage.getItem(key);
    if (text === null) return { kind: "absent" };
    try {
      return { kind: "ok", value: JSON.parse(text) };
    } catch {
      return { kind: "corrupt" };
    }
  },

  setObject(key: string, value: unknown): void {
    write(key, jsonOf(key, value));
  },

  /**
   * For what the next page can do without: keeps texts as they are and all else as JSON; undefined deletes. A storage that
   * is full or closed stops nothing that the user does. False when it couldn't be kept. What stands there already, as most
   * of what is told again and again, isn't written again.
   */
  keep(key: string, value: unknown): boolean {
    try {
      if (value === undefined) storage.delete(key);
      else {
        const text = typeof value === "string" ? value : jsonOf(key, value);
        if (text !== localStorage.getItem(key)) write(key, text);
      }
      return true;
    } catch (error) {
      console.warn(`[storage] "${key}" can't be kept:`, error);
      return false;
    }
  },

  keys: (): string[] => Object.keys(localStorage),
  contains: (key: string): boolean => localStorage.getItem(key) !== null,
  delete(key: string): void {
    if (localStorage.getItem(key) === null) return;
    localStorage.removeItem(key);
    changeOf(key);
  },
  deleteMany: (keys: readonly string[]): void => keys.forEach((key) => storage.delete(key)),
  onDisk,
};
