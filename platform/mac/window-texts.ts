import { SECURE_TEXT } from "#shared/secret-words.ts";
import type { Focus, OtherWindow, WindowElement, WindowElements, WindowText, WrittenText } from "../desktop/desktop.ts";
import { TERMINAL_NAME } from "../desktop/terminal-name.ts";
import { ask, does, programOf, related, type Said, turnOn } from "./accessible.ts";
import { type Ref, release } from "./foundation.ts";
import { titleOf, withWindow } from "./window-list.ts";

const PASSED_BY = /^AX(?:MenuBar|Menu|Toolbar|ScrollBar|Splitter|GrowArea|Button|PopUpButton|MenuButton)$/;
const FIELD = /^AX(?:TextField|TextArea|ComboBox|SearchField)$/;
const USABLE: Record<string, string> = {
  AXButton: "push button",
  AXPopUpButton: "push button",
  AXMenuButton: "push button",
  AXCheckBox: "check box",
  AXRadioButton: "radio button",
  AXComboBox: "combo box",
  AXLink: "link",
  AXTextField: "entry",
  AXTextArea: "entry",
  AXSearchField: "entry",
  AXSlider: "slider",
  AXMenuItem: "menu item",
  AXTab: "page tab",
};
/** What is typed there is seen by nobody here, and may be a password. */
const TERMINALS = /\/(?:Terminal|iTerm2?|alacritty|kitty|wezterm(?:-gui)?|ghostty|Hyper|stable|Warp|Tabby|rio)$/i;
const DEEPEST = 60;
const PATIENCE = 5000;
const isSecret = ({ subrole }: Said): boolean => subrole === "AXSecureTextField";

/** Browsers of some programs say nothing of their pages before they are told that somebody listens. */
function withContent<T>(window: OtherWindow, work: (one: Ref) => T): T | undefined {
  const program = programOf(window.pid);
  turnOn(program, "AXManualAccessibility");
  release(program);
  return withWindow(window, work);
}

export function readWindow(window: OtherWindow, most: number): WindowText {
  const until = performance.now() + PATIENCE;
  const lines: string[] = [];
  const found = { objects: 0, secure: false, complete: true };
  const look = (one: Ref, depth: number): void => {
    if (found.objects++ >= most || performance.now() > until) {
      found.complete = false;
      return;
    }
    const said = ask(one);
    if (!said) return;
    const { role, name, value, children } = said;
    if (isSecret(said)) found.secure ||= said.isFocused;
    else if (!PASSED_BY.test(role)) {
      if (value) lines.push(value);
      else if (!children.length) lines.push(name);
      if (!FIELD.test(role) && depth < DEEPEST) for (const child of children) look(child, depth + 1);
    }
    said.end();
  };
  const title = withContent(window, (one) => (look(one, 0), titleOf(one))) ?? window.title;
  const text = lines
    .map((line) => line.trim())
    .filter((line, at, all) => line && line !== all[at - 1])
    .join("\n");
  return { window: title, text, complete: found.complete && found.objects > 1 && text !== "", secure: found.secure };
}

export function elementsOf(window: OtherWindow, most: number): WindowElements {
  const until = performance.now() + PATIENCE;
  const found: WindowElement[] = [];
  let objects = 0;
  let complete = true;
  const look = (one: Ref, place: readonly string[]): void => {
    if (objects++ >= most || performance.now() > until) {
      complete = false;
      return;
    }
    const said = ask(one);
    if (!said) return;
    const role = USABLE[said.role];
    const secure = isSecret(said);
    if (role && said.isEnabled) {
      found.push({
        role: secure ? "password text" : role,
        name: said.name,
        secure,
        focused: said.isFocused,
        ...(!secure && FIELD.test(said.role) && { value: said.value }),
        bounds: said.bounds,
        place,
      });
    }
    if (place.length < DEEPEST) for (const [at, child] of said.children.entries()) look(child, [...place, String(at)]);
    said.end();
  };
  withContent(window, (one) => look(one, [JSON.stringify(window)]));
  return { elements: found, complete };
}

/** Presses what lies at the element's place now, if that is still the same. */
export function pressElement({ place: [window = "", ...steps], name, role }: WindowElement): boolean {
  const press = (one: Ref, [step, ...rest]: readonly string[]): boolean => {
    const said = ask(one);
    if (!said) return false;
    const child = step === undefined ? undefined : said.children[Number(step)];
    const isIt = step === undefined && said.name === name && USABLE[said.role] === role;
    const isPressed = child === undefined ? isIt && does(one, "AXPress") : press(child, rest);
    said.end();
    return isPressed;
  };
  return withWindow(JSON.parse(window) as OtherWindow, (one) => press(one, steps)) ?? false;
}

/** What stands in the field that has the keys of a program. */
export function writtenIn({ pid, program: path }: OtherWindow): WrittenText | undefined {
  if (TERMINALS.test(path)) return undefined;
  const program = programOf(pid);
  const focused = related(program, "AXFocusedUIElement");
  const said = focused === undefined ? undefined : ask(focused);
  said?.end();
  for (const one of [focused, program]) if (one) release(one);
  if (!said || !FIELD.test(said.role) || isSecret(said)) return undefined;
  if (SECURE_TEXT.test(said.name) || TERMINAL_NAME.test(said.name)) return undefined;
  return { field: `${pid} ${said.bounds.x} ${said.bounds.y}`, text: said.value };
}

/** Where the keys of a program go. */
export function focusOf({ pid, title, program: path }: OtherWindow): Focus | undefined {
  if (TERMINALS.test(path)) return { pid, window: title, secure: false, editable: false };
  const program = programOf(pid);
  const focused = related(program, "AXFocusedUIElement");
  const window = related(program, "AXFocusedWindow");
  const said = focused === undefined ? undefined : ask(focused);
  const name = window ? titleOf(window) : title;
  said?.end();
  for (const one of [focused, window, program]) if (one) release(one);
  if (!said) return undefined;
  const editable = FIELD.test(said.role) && said.isEnabled && !TERMINAL_NAME.test(said.name);
  return { pid, window: name, secure: isSecret(said) || (editable && SECURE_TEXT.test(said.name)), editable };
}
