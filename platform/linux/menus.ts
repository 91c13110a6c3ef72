import { setTimeout as pause } from "node:timers/promises";
import type { OtherWindow } from "../desktop/desktop.ts";
import { isSameLine } from "../desktop/menu-line.ts";
import { ACCESSIBLE, type AccessibilityBus, has, type Reference, STATE } from "./accessible.ts";

const LINE = /^(menu|menu item|check menu item|radio menu item|tear off menu item)$/;
const MOST = 3000;
/** A menu that has just been opened needs a moment. */
const [LOOKS, PAUSE_MS] = [20, 100];

/** Chooses a line of a window's menus by the names on the way to it, as a user does: one menu after the other opens. */
export async function chooseMenuLine(
  accessible: AccessibilityBus,
  window: OtherWindow,
  names: readonly string[],
): Promise<boolean> {
  const isIt = async (one: Reference, name: string): Promise<boolean> => {
    const role = (await accessible.ask<string>(one, ACCESSIBLE, "GetRoleName")) ?? "";
    if (!LINE.test(role) || !isSameLine(await accessible.nameOf(one), name)) return false;
    const state = await accessible.ask(one, ACCESSIBLE, "GetState");
    return has(state, STATE.showing) && has(state, STATE.sensitive);
  };
  /** The one that is the fewest steps away. */
  const find = async (from: readonly Reference[], name: string): Promise<Reference | undefined> => {
    let looked = 0;
    for (let level = from; level.length > 0 && looked < MOST; looked += level.length) {
      const areIt = await Promise.all(level.map((one) => isIt(one, name)));
      if (areIt.includes(true)) return level[areIt.indexOf(true)];
      level = (await Promise.all(level.map(accessible.childrenOf))).flat();
    }
    return undefined;
  };
  const frames = (await accessible.framesWithTitle(window)).map(({ frame }) => frame);
  let opened: Reference | undefined;
  for (const name of names) {
    let line: Reference | undefined;
    for (let look = 0; !line && look < LOOKS; look++) {
      if (look > 0) await pause(PAUSE_MS);
      // Not every program has a menu below the line that opens it.
      line = (opened && (await find(await accessible.childrenOf(opened), name))) ?? (await find(frames, name));
    }
    if (!line || !(await accessible.ask<boolean>(line, "org.a11y.atspi.Action", "DoAction", "i", 0))) return false;
    opened = line;
  }
  return opened !== undefined;
}
