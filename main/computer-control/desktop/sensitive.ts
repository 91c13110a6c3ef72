import type { HostCommand } from "../commands.ts";
import { keysOf, pointsAtPixels } from "./parameters.ts";
import type { ElementSet, Hit, Payload, Thing } from "./payload.ts";
import { CONFIRM_TEXT, doesMore } from "./words.ts";

/** What a step hits, and what else its window has. */
export type JudgedHit = Hit & { set: ElementSet };

/** These press something where they point. */
const PRESSES = ["ui.click", "ui.invoke", "ui.drag", "ui.type-text", "ui.set-value"];
/** Longer words are read, not pressed. */
const LONGEST_LABEL = 40;

const isButton = ({ role }: { role?: unknown }) => /^(ax)?((push|toggle) )?button$/i.test(String(role));
/** Nobody knows what such a button does. */
const isNameless = (one: Payload | Thing) => isButton(one) && !String(one.name).trim();

/** Whether pressing it may send, pay or delete. */
function mayDo(thing: Thing): boolean {
  if (thing.editable) return false;
  if (thing.role === "text" && thing.name.length > LONGEST_LABEL) return false;
  return isNameless(thing) || doesMore(thing);
}

/** Whether a window may have something that sends, pays or deletes, for where nobody knows what is hit. */
function mayConfirm({ confirmation, elements, isCut }: ElementSet): boolean {
  // A program that names nothing, or none of its buttons, may have such a one anywhere.
  const buttons = elements.filter(isButton);
  const isBlind = elements.length === 0 || (buttons.length > 0 && buttons.every(isNameless));
  return confirmation.size > 0 || isBlind || isCut;
}

const isPressAsked = ({ thing, set }: JudgedHit): boolean => (thing ? mayDo(thing) : mayConfirm(set));

/** Terminals take them for the return key, also those within other programs. */
const isLikeReturn = (keys: string) => /\b(?:ctrl|control|cmd|command)\+/.test(keys) && /\+[jmo]$/.test(keys);
const IS_HELD = /^(?:ctrl|control|cmd|command|shift|alt|option|super|meta)$/;
const HELD = "(?:(?:ctrl|control|cmd|command|shift|alt|option|super)\\+)*";
const COMMAND = "(?:ctrl|control|cmd|command)\\+";
const MOVES = new RegExp(`^${HELD}(?:(?:arrow)?(?:up|down|left|right)|home|end|page_?(?:up|down)|tab|esc|escape)$`);
/** Copying, searching, tabs and zoom. */
const USUAL = new RegExp(`^(?:${COMMAND}(?:[acfgtwl\\d=-]|plus|minus|shift\\+[gt])|f3|shift\\+f3)$`);
const EDITS = new RegExp(`^(?:${COMMAND}(?:shift\\+)?[vxyzbius]|(?:shift\\+)?(?:\\S|space|insert))$`, "u");
const DELETES = new RegExp(`^${HELD}(?:delete|del|backspace|forward_?delete)$`);

/** Each key that is pressed, with those that are held for it: several can go down in one stroke, in any order. */
function pressesOf(params: HostCommand["params"]): string[] {
  const keys = keysOf(params).map((key) => key.toLowerCase());
  const held = keys.filter((key) => IS_HELD.test(key));
  const pressed = keys.filter((key) => !IS_HELD.test(key));
  return pressed.length > 0 ? pressed.map((key) => [...held, key].join("+")) : [held.join("+")];
}

/** A letter outside of a field is an order to the program, which may do anything that its window or a menu offers. */
const mayOrder = ({ thing, set }: JudgedHit): boolean =>
  mayConfirm(set) || (thing !== undefined && (mayDo(thing) || /menu/i.test(thing.role)));

/** In a field keys write and edit; elsewhere most of them press something, and only the program knows what. */
function isKeyAsked(keys: string, hit: JudgedHit): boolean {
  const { thing } = hit;
  if (DELETES.test(keys)) return !thing?.editable;
  if (MOVES.test(keys) || USUAL.test(keys)) return false;
  if (thing?.editable && EDITS.test(keys)) return false;
  // It presses what has the keys, and nothing else.
  if (/^(?:space|\s)$/.test(keys)) return isPressAsked(hit);
  return mayOrder(hit);
}

/** What may send, pay, delete or change something outside of the window. Whatever may press something counts as a press. */
export function isSensitiveAction({ action, params }: HostCommand, hits: readonly JudgedHit[]): boolean {
  if (["ui.kill-app", "ui.clipboard-write", "ui.launch"].includes(action)) return true;
  if (hits.some(({ window }) => CONFIRM_TEXT.test(window.app))) return true;
  const { element, text, value, path } = params;
  if (action === "ui.invoke-menu") return CONFIRM_TEXT.test(JSON.stringify(path ?? ""));
  if (action === "ui.keystroke") {
    return pressesOf(params).some(
      (keys) => /return|enter|[\r\n]/.test(keys) || isLikeReturn(keys) || hits.some((hit) => isKeyAsked(keys, hit)),
    );
  }
  if (!PRESSES.includes(action)) return false;
  const written = { "ui.type-text": text, "ui.set-value": value }[action];
  if (typeof written === "string" && /[\r\n]/.test(written)) return true;
  const isPointed = pointsAtPixels(params) || element !== undefined;
  return hits.some((hit) => {
    const { thing, set } = hit;
    const named = set.elements.find((one) => one["index"] === element);
    if (named && (set.confirmation.has(element as number) || isNameless(named))) return true;
    // The driver finds it by its name, where it can't tell what lies there.
    if (isPointed && (thing || !named) && isPressAsked(hit)) return true;
    if (typeof written !== "string") return false;
    const isInField = thing ? thing.editable : named !== undefined;
    // A tab leaves the field, and what follows it may press the button beside.
    return isInField ? written.includes("\t") && mayConfirm(set) : mayOrder(hit);
  });
}
