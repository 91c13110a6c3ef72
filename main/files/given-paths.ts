import { dirname, resolve } from "node:path";
import type { ShellWindow } from "#platform/shell.ts";

const MOST_GIVEN = 100_000;

/**
 * Files and folders of this computer that the user has put into a window's hands: in a dialog, by dropping them there,
 * from a menu of the system. A page knows no others, whatever it says.
 */
export class GivenPaths {
  /** Main windows follow each other. */
  readonly #ofMain = new Set<string>();
  #user: string | undefined;
  #ofOthers = new WeakMap<ShellWindow, Set<string>>();

  give(window: ShellWindow, paths: readonly string[]): void {
    const given = this.#of(window);
    for (const path of paths) if (path) given.add(resolve(path));
    for (const path of given) {
      if (given.size <= MOST_GIVEN) break;
      given.delete(path);
    }
  }

  /** Also what lies below a given folder. */
  has(window: ShellWindow, path: string): boolean {
    const given = this.#of(window);
    for (let at = resolve(path); ; at = dirname(at)) {
      if (given.has(at)) return true;
      if (at === dirname(at)) return false;
    }
  }

  /** Who is signed in now. Another user than before has given nothing yet. */
  userIs(ownerId: string | undefined): void {
    if (ownerId === undefined || ownerId === this.#user) return;
    this.#user = ownerId;
    this.#ofMain.clear();
    this.#ofOthers = new WeakMap();
  }

  #of(window: ShellWindow): Set<string> {
    if (window.role === "main") return this.#ofMain;
    const given = this.#ofOthers.get(window) ?? new Set();
    this.#ofOthers.set(window, given);
    return given;
  }
}
