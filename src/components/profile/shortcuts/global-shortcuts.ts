import type { ShortcutBinding } from "#shared/shortcut-binding.ts";
import type { ShortcutAction } from "#src/stores/shortcuts/index.ts";
import { desktop } from "#src/utils/desktop.ts";

export type GlobalWrite = { error?: string | undefined; binding: ShortcutBinding | null };

/** Keys that work outside the pages are kept by whoever hears them. */
export type GlobalShortcut = {
  /** What is in force; undefined where there is no such shortcut. */
  read: () => Promise<ShortcutBinding | null | undefined>;
  write: (binding: ShortcutBinding | null) => Promise<GlobalWrite>;
};

/** The memory's collector hears these; without keys of the user's own it has others. */
const ofMemory = (intent: "pause" | "explicit"): GlobalShortcut => ({
  read: async () => (await desktop()?.portableMemory?.getHotkeys?.())?.[intent],
  async write(binding) {
    const answer = await desktop()?.portableMemory?.setHotkeyBinding?.(intent, binding);
    if (!answer) throw new Error("This host has no memory");
    return { binding: answer.binding, ...(!answer.success && { error: answer.error ?? "invalid" }) };
  },
});

export const globalShortcuts: Partial<Record<ShortcutAction, GlobalShortcut>> = {
  "pm-pause-recording": ofMemory("pause"),
  "pm-explicit-capture": ofMemory("explicit"),
  "toggle-main-window": {
    async read() {
      const shortcuts = desktop()?.shortcuts;
      return (await shortcuts?.isGlobalShortcutSupported?.()) ? shortcuts?.getGlobalShortcut?.() : undefined;
    },
    async write(binding) {
      const set = desktop()?.shortcuts?.setGlobalShortcut;
      if (!set) throw new Error("This host has no shortcut for its window");
      return set(binding);
    },
  },
};
