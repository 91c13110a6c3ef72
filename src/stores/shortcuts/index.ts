import { create } from "zustand";

export type ShortcutBinding = { code: string; primary: boolean; control: boolean; alt: boolean; shift: boolean };

/** The shortcuts of the pages. None can be set yet. */
export const useShortcutStore = create(() => ({
  getBinding: (_action: "new-session"): ShortcutBinding | null => null,
}));

/** The keys of a shortcut, as they stand on the keyboard. */
export const formatBinding = ({ code }: ShortcutBinding): string[] => [code];
