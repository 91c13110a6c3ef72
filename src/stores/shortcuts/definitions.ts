import { type ShortcutBinding, TOGGLE_WINDOW_BINDING } from "#shared/shortcut-binding.ts";
import { isMac } from "./binding.ts";

/** Where a shortcut works: in the pages, or everywhere in the system through the host or the memory's collector. */
export type ShortcutScope = "page" | "host-global" | "collector-global";

const definitions = {
  "new-session": { scope: "page", defaultBinding: { code: "KeyN", primary: true } },
  "send-message": { scope: "page", defaultBinding: { code: "Enter" } },
  "insert-line-break": { scope: "page", defaultBinding: { code: "Enter", shift: true } },
  "stop-generation": { scope: "page", defaultBinding: { code: "Escape" } },
  "open-settings": { scope: "page", defaultBinding: { code: "Comma", primary: true } },
  "toggle-fullscreen": { scope: "page", defaultBinding: { code: "F11" } },
  "toggle-main-window": { scope: "host-global", defaultBinding: TOGGLE_WINDOW_BINDING },
  "pm-pause-recording": {
    scope: "collector-global",
    defaultBinding: { code: "KeyP", control: true, shift: true },
  },
  "pm-explicit-capture": {
    scope: "collector-global",
    defaultBinding: { code: "KeyM", control: true, shift: true },
  },
} satisfies Record<string, { scope: ShortcutScope; defaultBinding: ShortcutBinding }>;

export type ShortcutAction = keyof typeof definitions;
export type ShortcutDefinition = { id: ShortcutAction; scope: ShortcutScope; defaultBinding: ShortcutBinding };

export const shortcutActions = Object.keys(definitions) as ShortcutAction[];
export const definitionOf = (id: ShortcutAction): ShortcutDefinition => ({ id, ...definitions[id] });

/** Where a system has other keys for it. */
const onMac: Partial<Record<ShortcutAction, ShortcutBinding>> = {
  "toggle-fullscreen": { code: "KeyF", primary: true, control: true },
};
const elsewhere: Partial<Record<ShortcutAction, ShortcutBinding>> = {
  "pm-pause-recording": { code: "F7", primary: true, shift: true },
  "pm-explicit-capture": { code: "F8", primary: true, shift: true },
};

/** The same record each time, so that views can compare it. */
export const defaultBindingOf = (id: ShortcutAction): ShortcutBinding =>
  (isMac() ? onMac : elsewhere)[id] ?? definitions[id].defaultBinding;
export const getDefaultShortcutBinding = (id: ShortcutAction): ShortcutBinding => ({ ...defaultBindingOf(id) });
