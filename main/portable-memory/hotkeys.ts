import { isRecord } from "#shared/readers.ts";
import { type ShortcutBinding, shortcutOrNone } from "#shared/shortcut-binding.ts";

/** The keys that work wherever the user is: one pauses the memory, one keeps what was copied. */
export const HOTKEY_INTENTS = ["pause", "explicit"] as const;
export type HotkeyIntent = (typeof HOTKEY_INTENTS)[number];
export type Modifiers = { ctrl: boolean; shift: boolean; alt: boolean; meta: boolean };
export type HotkeyCombo = { key: number; modifiers: Modifiers };
export type HotkeyPlan = Record<HotkeyIntent, HotkeyCombo>;
export type HotkeyBindings = Record<HotkeyIntent, ShortcutBinding>;
export type StoredHotkeys = Partial<HotkeyBindings>;

const row = (first: number, letters: string) =>
  letters.split("").map((letter, at): [string, number] => [`Key${letter}`, first + at]);
const letters = Object.fromEntries([...row(16, "QWERTYUIOP"), ...row(30, "ASDFGHJKL"), ...row(44, "ZXCVBNM")]);

/** Keys that a combination may have, in the order in which a code gets its name back. */
const CODE_TO_VC = new Map<string, number>([
  ["F7", 65],
  ["F8", 66],
  ["Space", 57],
  ["Enter", 28],
  ["Tab", 15],
  ["Escape", 1],
  ["Backspace", 14],
  ["Comma", 51],
  ["Period", 52],
  ["Slash", 53],
  ["Semicolon", 39],
  ["Quote", 40],
  ["Backquote", 41],
  ["Minus", 12],
  ["Equal", 13],
  ["BracketLeft", 26],
  ["BracketRight", 27],
  ["Backslash", 43],
  ...Object.keys(letters)
    .toSorted()
    .map((name): [string, number] => [name, letters[name]!]),
  ...Array.from({ length: 10 }, (_, at): [string, number] => [`Digit${(at + 1) % 10}`, at + 2]),
]);
const nameOf = new Map([...CODE_TO_VC].toReversed().map(([name, code]) => [code, name]));

export const defaultHotkeyPlan = (platform: NodeJS.Platform): HotkeyPlan => {
  const held = () => ({ ctrl: true, shift: true, alt: false, meta: false });
  // There the function keys are for sound and light at first, and no program hears them.
  const [pause, explicit] = platform === "darwin" ? (["KeyP", "KeyM"] as const) : (["F7", "F8"] as const);
  return {
    pause: { key: CODE_TO_VC.get(pause)!, modifiers: held() },
    explicit: { key: CODE_TO_VC.get(explicit)!, modifiers: held() },
  };
};

/** Undefined for a key that no program can hear everywhere. */
export function hotkeyComboFromBinding(
  platform: NodeJS.Platform,
  { code, primary = false, control = false, shift = false, alt = false }: ShortcutBinding,
): HotkeyCombo | undefined {
  const key = CODE_TO_VC.get(code);
  if (key === undefined) return undefined;
  const isMac = platform === "darwin";
  return { key, modifiers: { ctrl: isMac ? control : primary || control, shift, alt, meta: isMac && primary } };
}

export function hotkeyBindingFromCombo(
  platform: NodeJS.Platform,
  { key, modifiers: { ctrl, shift, alt, meta } }: HotkeyCombo,
): ShortcutBinding {
  const isMac = platform === "darwin";
  return {
    code: nameOf.get(key) ?? `VC${key}`,
    ...((isMac ? meta : ctrl) && { primary: true }),
    ...(isMac && ctrl && { control: true }),
    ...(shift && { shift }),
    ...(alt && { alt }),
  };
}

const ofEach = <T>(make: (intent: HotkeyIntent) => T) =>
  Object.fromEntries(HOTKEY_INTENTS.map((intent) => [intent, make(intent)])) as Record<HotkeyIntent, T>;

export const effectiveHotkeyPlan = (platform: NodeJS.Platform, stored: StoredHotkeys): HotkeyPlan =>
  ofEach((intent) => {
    const binding = stored[intent];
    return (binding && hotkeyComboFromBinding(platform, binding)) ?? defaultHotkeyPlan(platform)[intent];
  });

/** What the collector really listens for. */
export const effectiveHotkeyBindings = (platform: NodeJS.Platform, stored: StoredHotkeys): HotkeyBindings =>
  ofEach((intent) => {
    const binding = stored[intent];
    const isUsable = binding && hotkeyComboFromBinding(platform, binding);
    return isUsable ? binding : hotkeyBindingFromCombo(platform, effectiveHotkeyPlan(platform, stored)[intent]);
  });

export const hasHotkeyModifier = ({ primary, control, alt }: ShortcutBinding): boolean =>
  Boolean(primary || control || alt);

export type HotkeyChange = { binding?: ShortcutBinding; error?: "invalid" | "missing-modifier" | "conflict" };

/** Whether a combination can be taken for an intent beside the other one. */
export function checkHotkey(
  platform: NodeJS.Platform,
  stored: StoredHotkeys,
  intent: HotkeyIntent,
  value: unknown,
): HotkeyChange {
  if (value === null || value === undefined) return {};
  const binding = shortcutOrNone(value);
  if (!binding) return { error: "invalid" };
  if (!hasHotkeyModifier(binding)) return { error: "missing-modifier" };
  const combo = hotkeyComboFromBinding(platform, binding);
  if (!combo) return { error: "invalid" };
  const other = effectiveHotkeyPlan(platform, stored)[intent === "pause" ? "explicit" : "pause"];
  return sameCombo(combo, other) ? { error: "conflict" } : { binding };
}

const sameModifiers = (one: Modifiers, other: Modifiers) =>
  one.ctrl === other.ctrl && one.shift === other.shift && one.alt === other.alt && one.meta === other.meta;
const sameCombo = (one: HotkeyCombo, other: HotkeyCombo) =>
  one.key === other.key && sameModifiers(one.modifiers, other.modifiers);

/** Drops what can't be a binding; other fields stay. */
export function readStoredHotkeys(value: unknown): Record<string, unknown> & StoredHotkeys {
  if (!isRecord(value)) return {};
  const { pause, explicit, ...others } = value;
  const [one, other] = [shortcutOrNone(pause), shortcutOrNone(explicit)];
  return { ...others, ...(one && { pause: one }), ...(other && { explicit: other }) };
}

export type HotkeyDetector = {
  keydown(key: number, modifiers: Modifiers): "pause-toggle" | "explicit-capture" | undefined;
  keyup(key: number): void;
};

/** A held key repeats itself, and counts once. */
export function createHotkeyDetector(plan: HotkeyPlan = defaultHotkeyPlan(process.platform)): HotkeyDetector {
  const held = new Set<HotkeyIntent>();
  return {
    keydown(key, modifiers) {
      const intent = HOTKEY_INTENTS.find((name) => !held.has(name) && sameCombo(plan[name], { key, modifiers }));
      if (!intent) return undefined;
      held.add(intent);
      return intent === "pause" ? "pause-toggle" : "explicit-capture";
    },
    keyup(key) {
      for (const intent of HOTKEY_INTENTS) if (plan[intent].key === key) held.delete(intent);
    },
  };
}

const letterOfKey = new Map(
  [...CODE_TO_VC].flatMap(([name, code]) => (/^(?:Key|Digit)/.test(name) ? [[code, name.at(-1)!]] : [])),
);

/** How a shortcut stands in what was typed: "[Ctrl+C]". */
export function compactShortcut(key: number, { ctrl, alt, meta }: Modifiers): string | undefined {
  const held = [ctrl && "Ctrl", alt && "Alt", meta && "Meta"].filter((name) => name !== false);
  const letter = letterOfKey.get(key);
  return held.length && letter ? `[${[...held, letter].join("+")}]` : undefined;
}
