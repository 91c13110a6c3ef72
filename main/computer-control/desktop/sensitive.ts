import type { HostCommand } from "../commands.ts";
import { modifiersOf, pointsAtPixels } from "./parameters.ts";
import type { Payload } from "./payload.ts";
import type { Target } from "./steps.ts";
import { CONFIRM_TEXT } from "./words.ts";

/** These press something where they point. */
const PRESSES = ["ui.click", "ui.invoke", "ui.drag", "ui.type-text", "ui.set-value"];

const isButton = ({ role }: Payload) => /^(ax)?((push|toggle) )?button$/i.test(String(role));
/** Nobody knows what such a button does. */
const isNameless = (element: Payload) => isButton(element) && !String(element["name"]).trim();

/** Terminals take them for the return key, also those within other programs. */
const isLikeReturn = (keys: string) => /\b(?:ctrl|control|cmd|command)\+/i.test(keys) && /\+[jmo]$/i.test(keys);

/** What may send, pay, delete or change something outside of the window. Whatever may press something counts as a press. */
export function isSensitiveAction({ action, params }: HostCommand, target: Target): boolean {
  if (["ui.kill-app", "ui.clipboard-write", "ui.launch"].includes(action)) return true;
  const { element, key, text, value, path } = params;
  const keys = action === "ui.keystroke" ? [...modifiersOf(params), String(key)].join("+") : "";
  const written = { "ui.type-text": text, "ui.set-value": value }[action];
  if (target.kind === "window") {
    const { confirmation, elements, focus } = target.set;
    if (CONFIRM_TEXT.test(target.window.app)) return true;
    if (typeof element === "number" && confirmation.has(element)) return true;
    if (elements.some((one) => one["index"] === element && isNameless(one))) return true;
    // A program that names nothing, or none of its buttons, may have such a one anywhere.
    const buttons = elements.filter(isButton);
    const isBlind = elements.length === 0 || (buttons.length > 0 && buttons.every(isNameless));
    const mayConfirm = confirmation.size > 0 || isBlind;
    // Nobody knows what lies at a point.
    if (mayConfirm && PRESSES.includes(action) && pointsAtPixels(params)) return true;
    // A blank presses the button that has the keys, and a letter with "Alt" one that has not.
    const typed = action === "ui.type-text" && element === undefined ? String(text) : "";
    if (mayConfirm && focus !== "field" && (/\s|space/i.test(keys) || /\s/.test(typed))) return true;
    if (mayConfirm && /\b(alt|option)\+/i.test(keys)) return true;
    // A tab leaves the field, and what follows it may press the button beside.
    if (mayConfirm && typeof written === "string" && written.includes("\t")) return true;
  }
  if (action === "ui.invoke-menu" && CONFIRM_TEXT.test(JSON.stringify(path ?? ""))) return true;
  if (/return|enter|[\r\n]/i.test(keys) || isLikeReturn(keys)) return true;
  return typeof written === "string" && /[\r\n]/.test(written);
}
