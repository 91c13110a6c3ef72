import { create } from "zustand";
import { dictionary } from "#shared/readers.ts";
import { sameBinding, type ShortcutBinding, shortcutOrNone } from "#shared/shortcut-binding.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import { followStored } from "#src/utils/storage/stored-value.ts";
import { defaultBindingOf, definitionOf, type ShortcutAction, shortcutActions } from "./definitions.ts";

export * from "./binding.ts";
export * from "./definitions.ts";

/** What differs from the defaults; null for an action without keys. */
type Chosen = Partial<Record<ShortcutAction, ShortcutBinding | null>>;

type ShortcutState = {
  chosen: Chosen;
  /** The settings take the next key press; no shortcut may act on it. */
  recording: boolean;
  getBinding: (id: ShortcutAction) => ShortcutBinding | null;
  /** False, and nothing changes, when another action has these keys. */
  setBinding: (id: ShortcutAction, binding: ShortcutBinding | null) => boolean;
  resetAll: () => void;
};

const readChosen = dictionary(shortcutOrNone, 100);
const stored = (): Chosen => readChosen(storage.getObject(STORAGE_KEYS.shortcuts)) ?? {};

/** The host and the collector keep theirs themselves. */
const isKeptHere = (id: string) => definitionOf(id as ShortcutAction).scope === "page";
const only = (chosen: Chosen, isWanted: (id: string) => boolean): Chosen =>
  Object.fromEntries(Object.entries(chosen).filter(([id]) => isWanted(id)));
const keep = (chosen: Chosen): void => storage.setObject(STORAGE_KEYS.shortcuts, only(chosen, isKeptHere));

/** The keys of every action. */
export const useShortcutStore = create<ShortcutState>((set, get) => ({
  chosen: stored(),
  recording: false,
  getBinding(id) {
    const chosen = get().chosen[id];
    return chosen === undefined ? defaultBindingOf(id) : chosen;
  },
  setBinding(id, binding) {
    const { chosen, getBinding } = get();
    // Not every computer has those outside the pages; where they are in force, their keys are known.
    const exists = (other: ShortcutAction) => isKeptHere(other) || chosen[other] !== undefined;
    const isTaken = (other: ShortcutAction) => other !== id && exists(other) && sameBinding(getBinding(other), binding);
    if (binding && shortcutActions.some(isTaken)) return false;
    const next = { ...chosen, [id]: binding };
    keep(next);
    set({ chosen: next });
    return true;
  },
  resetAll() {
    keep({});
    set({ chosen: {} });
  },
}));

/** Takes over what is changed in another window. */
export const followShortcutsOfOtherWindows = (): (() => void) =>
  followStored(STORAGE_KEYS.shortcuts, () =>
    useShortcutStore.setState(({ chosen }) => ({ chosen: { ...only(chosen, (id) => !isKeptHere(id)), ...stored() } })),
  );
