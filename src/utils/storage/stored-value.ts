import { useSyncExternalStore } from "react";
import { Listeners } from "#shared/listeners.ts";
import { storage } from "./index.ts";

/** What found no room, by its key. It holds as long as the page, or until another window stores something else. */
const unstored = new Map<string, unknown>();
const changes = new Listeners<[key: string | null, isElsewhere: boolean]>();

globalThis.window?.addEventListener("storage", ({ key }) => {
  // A full clear names no key.
  if (key === null) unstored.clear();
  else unstored.delete(key);
  changes.tell(key, true);
});

type Listener = (isElsewhere: boolean) => void;

/** Calls the listener when another window has changed what is stored under a key, and when a `storedValue` here has. */
export const followStored = (key: string, listener: Listener): (() => void) =>
  changes.add((changed, isElsewhere) => {
    if (changed === key || changed === null) listener(isElsewhere);
  });

export type StoredValue<Value> = {
  get: () => Value;
  set: (value: Value) => void;
  follow: (listener: Listener) => () => void;
};

/**
 * A word, a number or a switch that all windows share. `read` makes it of the text that is stored, `write` says what is:
 * nothing for undefined. Without a key it is this page's alone.
 */
export const storedValue = <Value extends string | number | boolean>(
  key: string,
  read: (text: string | null) => Value,
  write: (value: Value) => unknown = (value) => value,
): StoredValue<Value> => ({
  get() {
    if (unstored.has(key)) return unstored.get(key) as Value;
    try {
      return read(key ? storage.getString(key) : null);
    } catch {
      // Some browsers have none for this page.
      return read(null);
    }
  },
  set(value) {
    if (key && storage.keep(key, write(value))) unstored.delete(key);
    else unstored.set(key, value);
    changes.tell(key, false);
  },
  follow: (listener) => followStored(key, listener),
});

export const useStored = <Value>({ follow, get }: StoredValue<Value>): Value => useSyncExternalStore(follow, get);
