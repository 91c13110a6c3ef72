import { storage } from "../storage/index.ts";

/** What found no room in the storage. */
const unstored = new Map<string, string>();

/**
 * What the session can't do without. A full storage neither ends it nor keeps anybody from signing in: such a text then
 * holds in this window, for as long as it is open.
 */
export const sessionState = {
  get: (key: string): string | null => unstored.get(key) ?? storage.getString(key),
  /** False when the text won't outlive this page. */
  set(key: string, text: string): boolean {
    unstored.delete(key);
    const isKept = storage.keep(key, text);
    if (!isKept) unstored.set(key, text);
    return isKept;
  },
  delete(key: string): void {
    unstored.delete(key);
    storage.delete(key);
  },
};
