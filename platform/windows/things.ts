import { type Layer, MOST_LAYERS } from "../desktop/thing.ts";
import { TERMINAL_NAME } from "../desktop/terminal-name.ts";
import type { Point } from "../shell.ts";
import { Accessible, ROLE, STATE } from "./accessible.ts";
import type { Around } from "./looking.ts";
import { classOf, focusedWindow, hasOpenMenu, partAt, topWindowOf } from "./window-calls.ts";
import { innermostFocus, isWritten, TERMINALS, USABLE } from "./window-texts.ts";

const DIALOG = new Set([8, 18]);
const SAYS_NOTHING = new Set([ROLE.menuBar, ROLE.scrollBar, ROLE.separator, ...ROLE.buttons]);
/** Windows, what they show, documents and panes. What they are called is the name of the whole. */
const HOLDS_OTHERS = new Set([ROLE.window, 10, ROLE.document, 16]);
const [MOST_BEFORE, MOST_BESIDE, DEEPEST, LOOKS] = [4, 60, 4, 30];

/** What lies at a point of a window; without a point, what has its keys. */
export function thingIn(window: number, at?: Point): Around {
  const plain = { editable: false, isClickable: false, isDialog: false };
  if (!at && hasOpenMenu(window)) return { layers: [{ ...plain, role: "menu", name: "" }], said: [] };
  if (TERMINALS.has(classOf(topWindowOf(window)))) return { layers: [], said: [] };
  const innermost = at ? innermostAt(window, at) : innermostFocus(Accessible.of(focusedWindow(window) || window));
  const around: Accessible[] = [];
  for (let one = innermost; one && around.length < MOST_LAYERS; one = one.parent) {
    around.push(one);
    if (DIALOG.has(one.role ?? 0)) break;
  }
  const layers = around.map(layerOf);
  if (innermost && layers[0] && HOLDS_OTHERS.has(innermost.role ?? 0)) {
    const inner = innermost.children(1);
    layers[0].isBlind = inner.length === 0;
    for (const one of inner) one.release();
  }
  const said = around.slice(0, -1).map((one, depth) => saidBefore(one, around[depth + 1]!));
  for (const one of around) one.release();
  return { layers, said };
}

function innermostAt(window: number, at: Point): Accessible | undefined {
  const part = partAt(at);
  // Another window may have come over it in this moment.
  let one = Accessible.of(topWindowOf(part) === window ? part : window);
  for (let looks = 0; one && looks < LOOKS; looks++) {
    const inner = one.at(at.x, at.y);
    if (!inner) break;
    one.release();
    one = inner;
  }
  return one;
}

function layerOf(one: Accessible): Layer {
  const { role = 0, state, name } = one;
  const canBeWritten = isWritten(role) && !(state & (STATE.readOnly | STATE.unavailable));
  return {
    role: USABLE[role] ?? "",
    name,
    editable: canBeWritten && !TERMINAL_NAME.test(name),
    isClickable: false,
    isDialog: DIALOG.has(role),
  };
}

/** A program can give the same thing as another object each time. */
const isSame = (one: Accessible, other: Accessible) =>
  one.role === other.role && one.name === other.name && JSON.stringify(one.bounds) === JSON.stringify(other.bounds);

function saidBefore(one: Accessible, parent: Accessible): string {
  const beside = parent.children(MOST_BESIDE);
  const end = beside.findIndex((child) => isSame(child, one));
  const words = beside.slice(Math.max(0, end - MOST_BEFORE), Math.max(0, end)).map((child) => wordsOf(child));
  for (const child of beside) child.release();
  return words.filter(Boolean).join("\n");
}

/** What stands there to be read. */
function wordsOf(one: Accessible, depth = 0): string {
  if (SAYS_NOTHING.has(one.role ?? 0)) return "";
  const { name } = one;
  if (name || depth >= DEEPEST) return name;
  const children = one.children(MOST_BEFORE);
  const words = children.map((child) => wordsOf(child, depth + 1));
  for (const child of children) child.release();
  return words.filter(Boolean).join(" ");
}
