import type { GuestInput } from "#shared/bridge/computer-calls.ts";

type Modified = { altKey: boolean; ctrlKey: boolean; metaKey: boolean; shiftKey: boolean };
const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: Modified) =>
  (altKey ? 1 : 0) + (ctrlKey ? 2 : 0) + (metaKey ? 4 : 0) + (shiftKey ? 8 : 0);

const BUTTONS = ["left", "middle", "right"] as const;
/** Lines and pages of a wheel, in pixels. */
const WHEEL = [1, 16, 400];

export type Place = (event: { clientX: number; clientY: number }) => { x: number; y: number };

export const mouseInput = (
  what: "move" | "down" | "up",
  event: PointerEvent,
  place: Place,
  clicks: number,
): GuestInput => ({
  kind: "mouse",
  what,
  ...place(event),
  button: what === "move" ? "none" : (BUTTONS[event.button] ?? "none"),
  buttons: event.buttons,
  clicks,
  modifiers: modifiersOf(event),
});

export const wheelInput = (event: WheelEvent, place: Place): GuestInput => {
  const unit = WHEEL[event.deltaMode] ?? 1;
  const deltas = { deltaX: event.deltaX * unit, deltaY: event.deltaY * unit };
  return { kind: "wheel", ...place(event), ...deltas, modifiers: modifiersOf(event) };
};

/**
 * A key with the letter that it writes. What an input method makes of several comes as text, and copying and pasting is
 * ours.
 */
export function keyInput(what: "down" | "up", event: KeyboardEvent): GuestInput | undefined {
  if (event.isComposing || ["F6", "Unidentified", "Process", "Dead"].includes(event.key)) return undefined;
  const { key, code, keyCode, repeat } = event;
  const isLetter = Array.from(key).length === 1;
  const given = { kind: "key", what, key, code, keyCode, repeat } as const;
  // The third letter of a key is written with keys that else mean a shortcut.
  if (isLetter && event.getModifierState("AltGraph")) return { ...given, modifiers: 0, text: key };
  const isShortcut = event.ctrlKey || event.metaKey;
  if (isShortcut && /^[cv]$/i.test(key)) return undefined;
  return { ...given, modifiers: modifiersOf(event), text: isLetter && !isShortcut ? key : "" };
}
