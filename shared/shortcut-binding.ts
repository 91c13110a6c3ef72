import { flag, nullable, optional, type ReadBy, record, sound, text } from "./readers.ts";

/** One key combination. A flag that is missing counts as false. */
const shortcutBinding = record({
  /** The physical key, as keyboard events name it: "KeyK", "Digit1", "Comma". */
  code: text(64),
  /** Command on macOS, Control elsewhere. */
  primary: optional(flag),
  /** Control beside Command, so on macOS only. */
  control: optional(flag),
  alt: optional(flag),
  shift: optional(flag),
});
export type ShortcutBinding = ReadBy<typeof shortcutBinding>;
/** With a modifier that can't be read, it would be another combination. */
export const shortcutOrNone = nullable(
  sound(shortcutBinding, { primary: flag, control: flag, alt: flag, shift: flag }),
);

export const MODIFIERS = ["primary", "control", "alt", "shift"] as const;

export const sameBinding = (one: ShortcutBinding | null, other: ShortcutBinding | null): boolean =>
  one?.code === other?.code && MODIFIERS.every((flag) => (one?.[flag] ?? false) === (other?.[flag] ?? false));

/** Shows or hides the workspace from anywhere in the system, until the user chooses other keys. */
export const TOGGLE_WINDOW_BINDING: ShortcutBinding = { code: "KeyK", primary: true, shift: true };
