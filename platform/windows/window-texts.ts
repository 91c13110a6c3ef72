import { SECURE_TEXT } from "#shared/secret-words.ts";
import type { Focus, WindowElement, WindowElements, WindowText, WrittenText } from "../desktop/desktop.ts";
import { TERMINAL_NAME } from "../desktop/terminal-name.ts";
import { Accessible, ROLE, STATE } from "./accessible.ts";
import type { Spot } from "./looking.ts";
import { classOf, focusedWindow, titleOf, topWindowOf } from "./window-calls.ts";

/** They say nothing of what the user reads. */
const PASSED_BY = new Set([
  ROLE.titleBar,
  ROLE.menuBar,
  ROLE.scrollBar,
  ROLE.grip,
  ROLE.menu,
  ROLE.separator,
  ROLE.toolBar,
  ...ROLE.buttons,
]);
/** What can be pressed or written into. */
export const USABLE: Record<number, string> = {
  12: "menu item",
  30: "link",
  34: "list item",
  36: "tree item",
  37: "page tab",
  42: "entry",
  43: "push button",
  44: "check box",
  45: "radio button",
  46: "combo box",
  51: "slider",
  52: "spin button",
  56: "push button",
  57: "push button",
  62: "push button",
};
const CAN_BE_TICKED = /^(check box|radio button)$/;
const DEEPEST = 60;
/** A program that answers slowly isn't asked without end. */
const PATIENCE = 5000;
/** What is typed there is seen by nobody here, and may be a password. */
export const TERMINALS = new Set([
  "ConsoleWindowClass",
  "CASCADIA_HOSTING_WINDOW_CLASS",
  "mintty",
  "PuTTY",
  "VirtualConsoleClass",
]);

/** The whole name of a window: browsers say only there that it is a private one. */
function wholeName(window: number): string {
  const title = titleOf(window);
  const content = Accessible.of(window);
  const name = content?.name ?? "";
  content?.release();
  return name && name !== title ? `${title}\n${name}` : title;
}

export function readWindow(window: number, title: string, most: number): WindowText {
  const until = performance.now() + PATIENCE;
  const lines: string[] = [];
  const found = { objects: 0, secure: false, complete: true };
  const look = (one: Accessible, depth: number): void => {
    const state = one.state;
    const role = one.role ?? 0;
    if (state & (STATE.invisible | STATE.offScreen) || PASSED_BY.has(role)) return;
    if (role === ROLE.text && one.isSecret(state)) {
      // The user is in it: the whole window is secret now.
      found.secure ||= (state & STATE.focused) !== 0;
      return;
    }
    if (role === ROLE.text || role === ROLE.comboBox) {
      const value = one.value;
      if (value) return void lines.push(value);
    }
    const inner = depth < DEEPEST ? one.children(most - found.objects) : [];
    if (!inner.length && depth) lines.push(one.name);
    for (const child of inner) {
      if (found.objects++ >= most || performance.now() > until) found.complete = false;
      else look(child, depth + 1);
      child.release();
    }
  };
  const content = Accessible.of(window);
  if (content) look(content, 0);
  content?.release();
  const text = lines
    .map((line) => line.replaceAll("\r\n", "\n").trim())
    .filter((line, at, all) => line && line !== all[at - 1])
    .join("\n");
  // A program that tells only its frame shows more than it tells.
  const complete = found.complete && found.objects > 0 && text !== title && text !== "";
  return { window: wholeName(window), text, complete, secure: found.secure };
}

export function elementsOf(window: number, most: number): WindowElements {
  const until = performance.now() + PATIENCE;
  const found: WindowElement[] = [];
  let [objects, complete] = [0, true];
  const look = (one: Accessible, place: readonly string[]): void => {
    const state = one.state;
    if (state & STATE.invisible) return;
    const role = USABLE[one.role ?? 0];
    if (role && !(state & STATE.unavailable)) {
      const secure = role === "entry" && one.isSecret(state);
      const isField = !secure && (role === "entry" || role === "combo box" || role === "spin button");
      found.push({
        role: secure ? "password text" : role,
        name: one.name,
        secure,
        focused: (state & STATE.focused) !== 0,
        ...(isField && { value: one.value }),
        ...((state & STATE.selectable || CAN_BE_TICKED.test(role)) && {
          selected: (state & (STATE.selected | STATE.checked | STATE.pressed)) !== 0,
        }),
        bounds: one.bounds,
        place,
      });
    }
    const inner = place.length < DEEPEST ? one.children(most + 1 - objects) : [];
    for (const [at, child] of inner.entries()) {
      if (objects++ < most && performance.now() < until) look(child, [...place, String(at)]);
      else complete = false;
      child.release();
    }
  };
  const content = Accessible.of(window);
  if (content) look(content, [String(window)]);
  content?.release();
  return { elements: found, complete };
}

/** Presses what lies at the element's place now, if that is still the same. */
export function pressElement({ place: [window = "0", ...steps], name, role }: WindowElement): boolean {
  let one = Accessible.of(Number(window));
  for (const step of steps) {
    const children: Accessible[] = one?.children(Number(step) + 1) ?? [];
    const next = children[Number(step)];
    for (const child of children) if (child !== next) child.release();
    one?.release();
    one = next;
  }
  try {
    return one !== undefined && one.name === name && USABLE[one.role ?? 0] === role && one.press();
  } finally {
    one?.release();
  }
}

export function innermostFocus(from: Accessible | undefined): Accessible | undefined {
  let one = from;
  for (let depth = 0; one && depth < DEEPEST; depth++) {
    const deeper: Accessible | undefined = one.focused;
    if (!deeper) break;
    one.release();
    one = deeper;
  }
  return one;
}

export const isWritten = (role: number) => role === ROLE.text || role === ROLE.document || role === ROLE.comboBox;

/** What stands in the field that has the keys of a window. */
export function writtenIn(window: number): WrittenText | undefined {
  const within = focusedWindow(window) || window;
  const top = topWindowOf(within);
  if (TERMINALS.has(classOf(top))) return undefined;
  const one = innermostFocus(Accessible.of(within));
  if (!one) return undefined;
  const { role = 0, state, name } = one;
  const isHidden = one.isSecret(state) || SECURE_TEXT.test(name) || TERMINAL_NAME.test(name);
  const { x, y } = one.bounds;
  const found = isWritten(role) && !isHidden ? { field: `${within} ${x} ${y}`, text: one.value } : undefined;
  one.release();
  return found;
}

export function focusIn(window: number, spot?: Spot): Omit<Focus, "pid"> | undefined {
  const within = spot?.window ?? focusedWindow(window);
  const top = topWindowOf(within || window);
  if (TERMINALS.has(classOf(top))) return { window: titleOf(top), secure: false, editable: false };
  const one = spot
    ? Accessible.ofEvent(spot.window, spot.object, spot.child)
    : innermostFocus(Accessible.of(within || window));
  if (!one) return undefined;
  const { role = 0, state } = one;
  const name = one.name;
  const editable = isWritten(role) && !(state & (STATE.readOnly | STATE.unavailable)) && !TERMINAL_NAME.test(name);
  const secure = one.isSecret(state) || (editable && SECURE_TEXT.test(name));
  one.release();
  return { window: wholeName(top), secure, editable };
}
