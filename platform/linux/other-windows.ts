import { readlink } from "node:fs/promises";
import { Listeners } from "#shared/listeners.ts";
import type { OtherWindow, OtherWindows } from "../desktop/desktop.ts";
import type { Bounds, Off, Point } from "../shell.ts";
import type { XServer } from "./x-server.ts";

const PROPERTY_CHANGE = 1 << 22;
const FOCUS_CHANGE = 1 << 21;
const STRUCTURE_CHANGE = 1 << 17;
/** How the keyboard went: it was taken, or let go of, by a program that wants every key. */
const [TAKEN, LET_GO] = [1, 2];
/** Says that the wish comes from the user's own doing, or the window manager only lets the window blink. */
const FROM_A_PAGER = 2;
/** Left, top, width and height are all meant, of what is within the frame, and by a program like that one. */
const PLACE_AND_SIZE = 10 | (0b1111 << 8) | (FROM_A_PAGER << 12);
const NEAR = 30;

type Geometry = { width: number; height: number };
type Place = { destX: number; destY: number; child: number };

/** The windows of all programs, as the window manager tells them. */
export class XWindows implements OtherWindows {
  readonly #server: XServer;
  readonly #listeners = new Listeners<[window: OtherWindow | undefined]>();
  readonly #takenListeners = new Listeners<[isTaken: boolean]>();
  #isTaken = false;
  #watching: Promise<void> | undefined;
  #watched: number | undefined;
  #asked = 0;

  constructor(server: XServer) {
    this.#server = server;
  }

  async front(): Promise<OtherWindow | undefined> {
    const id = await this.#frontId();
    return id === undefined ? undefined : this.#window(id);
  }

  onFront(listener: (window: OtherWindow | undefined) => void): Off {
    void this.#watchOnce().then(() => this.#tellSoon());
    return this.#listeners.add(listener);
  }

  onKeyboardTaken(listener: (isTaken: boolean) => void): Off {
    void this.#watchOnce();
    return this.#takenListeners.add(listener);
  }

  async all(): Promise<OtherWindow[]> {
    const ids = await this.#ids();
    return (await Promise.all(ids.map((id) => this.#window(id)))).filter((window) => window !== undefined);
  }

  async at({ x, y }: Point): Promise<OtherWindow | undefined> {
    const server = this.#server;
    const { child: outermost } = await server.ask<Place>("TranslateCoordinates", server.root, server.root, x, y);
    if (!outermost) return undefined;
    // Around most windows the window manager has put one of its own. Menus have none.
    const ids = await this.#ids();
    const frames = await Promise.all(ids.map((id) => this.#outermost(id)));
    const found = await this.#window(ids[frames.indexOf(outermost)] ?? outermost);
    const owner = found && (await server.property(found.id, "WM_TRANSIENT_FOR").catch(() => Buffer.alloc(0)));
    return found && { ...found, ...(owner && owner.length >= 4 && { owner: owner.readUInt32LE(0) }) };
  }

  async bringForward({ id }: OtherWindow): Promise<boolean> {
    const { root } = this.#server;
    const wish = await this.#server.atom("_NET_ACTIVE_WINDOW");
    await this.#server.ask("SendClientMessage", root, id, wish, 32, [FROM_A_PAGER, 0, 0, 0, 0]);
    for (let looks = 0; looks < 20; looks++) {
      // A closed one can still be named.
      if ((await this.front())?.id === id) return true;
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
    return false;
  }

  async place(window: OtherWindow, { x, y, width, height }: Bounds): Promise<boolean> {
    const { root } = this.#server;
    const wish = await this.#server.atom("_NET_MOVERESIZE_WINDOW");
    const given = [PLACE_AND_SIZE, x, y, width, height].map(Math.round);
    await this.#server.ask("SendClientMessage", root, window.id, wish, 32, given);
    for (let looks = 0; looks < 20; looks++) {
      // Some programs take whole letters only.
      const { bounds } = (await this.#window(window.id)) ?? window;
      const isNear = Math.abs(bounds.width - width) < NEAR && Math.abs(bounds.height - height) < NEAR;
      if (isNear && Math.abs(bounds.x - x) < NEAR && Math.abs(bounds.y - y) < NEAR) return true;
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
    return false;
  }

  async #ids(): Promise<number[]> {
    const list = await this.#server.property(this.#server.root, "_NET_CLIENT_LIST_STACKING");
    return Array.from({ length: list.length >> 2 }, (_, at) => list.readUInt32LE(at * 4)).toReversed();
  }

  /** The one on the root in which a window lies. Undefined once it is closed. */
  async #outermost(id: number): Promise<number | undefined> {
    const tree = await this.#server.ask<{ parent: number }>("QueryTree", id).catch(() => undefined);
    if (!tree?.parent) return undefined;
    return tree.parent === this.#server.root ? id : this.#outermost(tree.parent);
  }

  async #frontId(): Promise<number | undefined> {
    const told = await this.#server.property(this.#server.root, "_NET_ACTIVE_WINDOW");
    // Between two windows there is none for a moment.
    return (told.length >= 4 && told.readUInt32LE(0)) || undefined;
  }

  /** Undefined once it is closed. */
  async #window(id: number): Promise<OtherWindow | undefined> {
    const server = this.#server;
    try {
      const [name, oldName, pidOf, kind, size, place] = await Promise.all([
        server.property(id, "_NET_WM_NAME"),
        server.property(id, "WM_NAME"),
        server.property(id, "_NET_WM_PID"),
        server.property(id, "WM_CLASS"),
        server.ask<Geometry>("GetGeometry", id),
        server.ask<Place>("TranslateCoordinates", id, server.root, 0, 0),
      ]);
      const pid = pidOf.length >= 4 ? pidOf.readUInt32LE(0) : 0;
      const program = pid ? await readlink(`/proc/${pid}/exe`).catch(() => "") : "";
      const application = kind.toString().split("\0")[1] ?? "";
      return {
        id,
        pid,
        title: name.toString() || oldName.toString("latin1"),
        program: program || application,
        ...(application && { application }),
        bounds: { x: place.destX, y: place.destY, width: size.width, height: size.height },
      };
    } catch {
      return undefined;
    }
  }

  #watchOnce(): Promise<void> {
    this.#watching ??= this.#watch().catch(() => {});
    return this.#watching;
  }

  async #watch(): Promise<void> {
    const server = this.#server;
    const front = await server.atom("_NET_ACTIVE_WINDOW");
    const titles = new Set([await server.atom("_NET_WM_NAME"), await server.atom("WM_NAME")]);
    server.on(({ name, atom, wid, mode }) => {
      if ((name === "FocusIn" || name === "FocusOut") && (mode === TAKEN || mode === LET_GO))
        this.#taken(mode === TAKEN);
      // Some window managers go on naming the last window when it is closed.
      if (name === "DestroyNotify") this.#tellSoon();
      if (name !== "PropertyNotify") return;
      if (atom === front || (wid === this.#watched && titles.has(atom as number))) this.#tellSoon();
    });
    await server.ask("ChangeWindowAttributes", server.root, { eventMask: PROPERTY_CHANGE });
  }

  /** Nobody waits for it, so a server that has ended mustn't make a failure of it. */
  #tellSoon(): void {
    this.#tell().catch(() => {});
  }

  async #tell(): Promise<void> {
    const asked = ++this.#asked;
    const window = await this.front();
    // Something newer is on its way.
    if (asked !== this.#asked) return;
    if (window && window.id !== this.#watched) {
      this.#watched = window.id;
      this.#taken(false);
      const eventMask = PROPERTY_CHANGE | FOCUS_CHANGE | STRUCTURE_CHANGE;
      await this.#server.ask("ChangeWindowAttributes", window.id, { eventMask }).catch(() => {});
      // Its title may have changed before anybody listened.
      this.#tellSoon();
    }
    this.#listeners.tell(window);
  }

  #taken(isTaken: boolean): void {
    if (this.#isTaken === isTaken) return;
    this.#isTaken = isTaken;
    this.#takenListeners.tell(isTaken);
  }
}
