import { setTimeout as pause } from "node:timers/promises";
import type { OtherWindow, WindowThing } from "../desktop/desktop.ts";
import { type Layer, MOST_LAYERS, thingOf } from "../desktop/thing.ts";
import type { Point } from "../shell.ts";
import { ACCESSIBLE, type AccessibilityBus, has, type Reference, STATE } from "./accessible.ts";

export const COMPONENT = "org.a11y.atspi.Component";
export const TEXT = "org.a11y.atspi.Text";
const ACTION = "org.a11y.atspi.Action";
/** Places are counted from where the screen begins. */
export const SCREEN = 0;

/** Buttons, boxes to check, choices, links, fields, sliders, tabs, rows of menus. */
export const USABLE =
  /^(push button|toggle button|check box|radio button|combo box|link|entry|password text|text|spin button|slider|page tab|menu item|check menu item|radio menu item|list item|tree item|button)$/;
const DIALOG = /^(dialog|alert|file chooser)$/;
const SAYS_NOTHING = /button|menu|separator|scroll bar/;

/** Browsers answer at once with what they last knew to be there, and learn only then what is there now. */
const [LOOKS, PAUSE_MS] = [8, 25];
/** A drawing of this size that does something is a button without a name. What is larger holds others. */
const LARGEST_ICON = 120;
const MOST_DEPTH = 40;
const [MOST_BEFORE, DEEPEST] = [4, 4];
/** What they are called is the name of the whole. */
const HOLDS_OTHERS = /^(frame|window|panel|filler|canvas|drawing area|unknown|embedded|.* pane|document .*)$/;

const isSame = (one: Reference | undefined, other: Reference | undefined) => one?.join(" ") === other?.join(" ");

/** What lies at a point of a window, or the element that is given already. */
export async function thingIn(
  accessible: AccessibilityBus,
  window: OtherWindow,
  at: Point | Reference | undefined,
): Promise<WindowThing | undefined> {
  const innermost = at && "x" in at ? await innermostAt(accessible, window, at) : at;
  if (!innermost) return undefined;
  const around = [innermost];
  for (let next = await accessible.parentOf(innermost); next && around.length < MOST_LAYERS;) {
    if (next[1].endsWith("/root") || next[1].endsWith("/null")) break;
    around.push(next);
    next = await accessible.parentOf(next);
  }
  const layers = await Promise.all(around.map((one) => layerOf(accessible, one)));
  if (layers[0] && !layers[0].role) layers[0].isBlind = await isBlind(accessible, innermost);
  return thingOf(layers, async (layer) => {
    const [one, parent] = [around[layer]!, around[layer + 1]];
    const all = parent ? await accessible.childrenOf(parent) : [];
    const end = all.findIndex((child) => isSame(child, one));
    const before = all.slice(Math.max(0, end - MOST_BEFORE), Math.max(0, end));
    return (await Promise.all(before.map((sibling) => wordsOf(accessible, sibling)))).filter(Boolean).join("\n");
  });
}

/** Whether it only says that it is there: a game, a drawing, a program that tells no more than its window. */
async function isBlind(accessible: AccessibilityBus, one: Reference): Promise<boolean> {
  const role = (await accessible.ask<string>(one, ACCESSIBLE, "GetRoleName")) ?? "";
  return HOLDS_OTHERS.test(role) && (await accessible.childrenOf(one)).length === 0;
}

async function innermostAt(
  accessible: AccessibilityBus,
  window: OtherWindow,
  { x, y }: Point,
): Promise<Reference | undefined> {
  // Menus have no title by which their own frame could be told.
  const frames = window.title ? await accessible.framesWithTitle(window) : await accessible.framesOf(window.pid);
  const within = async (one: Reference) => {
    const inner = await accessible.ask<Reference>(one, COMPONENT, "GetAccessibleAtPoint", "iiu", x, y, SCREEN);
    return inner?.[1].endsWith("/null") || isSame(inner, one) ? undefined : inner;
  };
  const look = async () => {
    let found = (await Promise.all(frames.map(({ frame }) => within(frame)))).find(Boolean);
    // Browsers name the innermost at once, many others only the next one on the way to it.
    for (let depth = 0; found && depth < MOST_DEPTH; depth++) {
      const inner = await within(found);
      if (!inner || !isSame(await accessible.parentOf(inner), found)) break;
      found = inner;
    }
    return found;
  };
  let found = await look();
  for (let looks = 0; looks < LOOKS; looks++) {
    await pause(PAUSE_MS);
    const again = await look();
    if (isSame(again, found)) break;
    found = again;
  }
  return found;
}

async function layerOf(accessible: AccessibilityBus, one: Reference): Promise<Layer> {
  const [role = "", state, name, action, extents] = await Promise.all([
    accessible.ask<string>(one, ACCESSIBLE, "GetRoleName"),
    accessible.ask(one, ACCESSIBLE, "GetState"),
    accessible.nameOf(one),
    accessible.ask<string>(one, ACTION, "GetName", "i", 0),
    accessible.ask<number[]>(one, COMPONENT, "GetExtents", "u", SCREEN),
  ]);
  const [, , width = Infinity, height = Infinity] = extents ?? [];
  return {
    role: USABLE.test(role) ? role : "",
    name,
    editable: role === "password text" || role === "terminal" || has(state, STATE.editable),
    isClickable: action === "click" && Math.max(width, height) <= LARGEST_ICON,
    isDialog: DIALOG.test(role),
  };
}

/** What stands there to be read. */
async function wordsOf(accessible: AccessibilityBus, one: Reference, depth = 0): Promise<string> {
  const [role = "", name] = await Promise.all([
    accessible.ask<string>(one, ACCESSIBLE, "GetRoleName"),
    accessible.nameOf(one),
  ]);
  if (SAYS_NOTHING.test(role)) return "";
  if (name || depth >= DEEPEST) return name;
  const children = (await accessible.childrenOf(one)).slice(-MOST_BEFORE);
  return (await Promise.all(children.map((child) => wordsOf(accessible, child, depth + 1)))).filter(Boolean).join(" ");
}
