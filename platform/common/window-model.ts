import { Scope } from "#shared/scope.ts";
import { centredIn, displayOf } from "../displays.ts";
import type { Bounds, Display, Log, Page, ShellWindow, WindowEvents, WindowLooks, WindowState } from "../shell.ts";
import { Emitter, refusable } from "./emitter.ts";

/** What a window needs of the system below it. Calls come in the order in which they shall take effect. */
export type WindowDriver = Pick<ShellWindow, "frames"> & {
  load(address: string): Promise<boolean>;
  reload(): void;
  whereItStands?(): Promise<string>;
  /** Brings the real window into this state. */
  place(state: WindowState): void;
  focus(): void;
  draw(looks: Partial<WindowLooks>): void;
  /** Asks the page's own unload listeners. */
  wantsToStay(): Promise<boolean>;
  destroy(): void;
  screenshot(): Promise<Uint8Array>;
};

export const plainLooks: WindowLooks = {
  title: "",
  leastSize: { width: 1, height: 1 },
  resizable: true,
  movable: true,
  minimizable: true,
  maximizable: true,
  fullScreenable: true,
  closable: true,
  focusable: true,
  inTaskbar: true,
  alwaysOnTop: false,
  background: "#ffffff",
  zoom: 1,
  frame: true,
  transparent: false,
  shadow: true,
  clickThrough: false,
  titleBar: "system",
  titleBarOverlay: null,
  windowButtons: { x: 0, y: 0 },
  backgroundEffect: null,
};

type Beginning = {
  id: number;
  role: string;
  bounds: Bounds;
  visible: boolean;
  looks: WindowLooks;
  origin: string;
  displays: () => readonly Display[];
  log: Log;
};

/** A window's state and rules. What the host asks goes to the driver; what the system reports comes in below. */
export class WindowModel implements ShellWindow {
  readonly id: number;
  readonly role: string;
  readonly on: ShellWindow["on"];
  state: WindowState;
  looks: Readonly<WindowLooks>;
  page: Page | undefined;
  loading = false;
  closed = false;
  openOnTop?: NonNullable<ShellWindow["openOnTop"]>;

  readonly #origin: string;
  readonly #displays: () => readonly Display[];
  readonly #log: Log;
  readonly #events: Emitter<WindowEvents>;
  #driver: WindowDriver | undefined;
  #wasMaximized = false;
  #painted = false;
  #corrected: Bounds | undefined;
  #loads = 0;
  #closing: Promise<boolean> | undefined;

  constructor({ id, role, bounds, visible, looks, origin, displays, log }: Beginning) {
    this.id = id;
    this.role = role;
    this.looks = looks;
    const placed = whole(bounds);
    this.state = { bounds: placed, normalBounds: placed, visible, focused: false, mode: "normal" };
    this.#origin = origin;
    this.#displays = displays;
    this.#log = log;
    this.#events = new Emitter(log);
    this.on = this.#events.on;
  }

  drivenBy(driver: WindowDriver): void {
    this.#driver = driver;
  }

  get frames(): ShellWindow["frames"] {
    if (!this.#driver) throw new Error("the window isn't open yet");
    return this.#driver.frames;
  }

  async load(address: string): Promise<boolean> {
    const target = URL.parse(address, this.#origin);
    if (target?.origin !== this.#origin) {
      this.#log("error", "[shell] a window shows only addresses of the application", { window: this.role });
      return false;
    }
    const load = ++this.#loads;
    const loaded = (await this.#pageLetsGo()) && (await this.#live?.load(target.href));
    return loaded === true && load === this.#loads && !this.closed;
  }

  reload(): void {
    void this.#pageLetsGo().then((agreed) => agreed && this.#live?.reload());
  }

  async whereItStands(): Promise<string> {
    return (await this.#live?.whereItStands?.()) ?? "";
  }

  send(channel: string, value?: unknown): void {
    this.page?.send(channel, value);
  }

  show({ focus = true }: { focus?: boolean } = {}): void {
    this.#place({ visible: true });
    if (focus) this.focus();
  }

  hide(): void {
    this.#place({ visible: false, focused: false });
  }

  focus(): void {
    if (this.looks.focusable && this.state.visible) this.#live?.focus();
  }

  setMode(mode: WindowState["mode"]): void {
    const able = {
      normal: true,
      minimized: this.looks.minimizable,
      maximized: this.looks.maximizable,
      "full-screen": this.looks.fullScreenable,
    }[mode];
    if (!able) return;
    const { bounds, normalBounds } = this.state;
    const display = displayOf(this.#displays(), bounds);
    const shown = {
      normal: normalBounds,
      minimized: bounds,
      maximized: display.workArea,
      "full-screen": display.bounds,
    };
    this.#place({ mode, bounds: shown[mode] });
  }

  restore(): void {
    if (this.state.mode !== "minimized") return;
    this.setMode(this.#wasMaximized && this.looks.maximizable ? "maximized" : "normal");
  }

  setBounds(change: Partial<Bounds>): void {
    const normalBounds = this.#atLeast({ ...this.state.normalBounds, ...change });
    this.#place(this.state.mode === "normal" ? { bounds: normalBounds, normalBounds } : { normalBounds });
  }

  centre(): void {
    const { normalBounds } = this.state;
    this.setBounds(centredIn(displayOf(this.#displays(), normalBounds).workArea, normalBounds));
  }

  change(looks: Partial<WindowLooks>): void {
    if (this.closed) return;
    this.looks = { ...this.looks, ...looks };
    this.#live?.draw(looks);
    if (looks.leastSize) this.setBounds({});
  }

  async close(): Promise<boolean> {
    const agreed = await this.agreesToClose();
    if (agreed) this.destroy();
    return agreed;
  }

  /** Asks the host's listeners and then the page, without closing anything. */
  agreesToClose(): Promise<boolean> {
    this.#closing ??= this.#askToClose().finally(() => (this.#closing = undefined));
    return this.#closing;
  }

  async #askToClose(): Promise<boolean> {
    if (this.closed) return true;
    return this.#hostLetsGo() && this.#pageLetsGo();
  }

  async #pageLetsGo(): Promise<boolean> {
    return !(await this.#live?.wantsToStay()) || this.closed || this.overridesStay();
  }

  #hostLetsGo(): boolean {
    if (!this.looks.closable) return false;
    const close = refusable();
    this.#events.emit("close", close);
    return !close.refused;
  }

  destroy(): void {
    this.#live?.destroy();
    this.gone();
  }

  async screenshot(): Promise<Uint8Array> {
    if (!this.#live) throw new Error("the window is closed");
    return this.#live.screenshot();
  }

  // What the system reports.

  /** The real window changed, by the user or the system. */
  reported(change: Partial<Omit<WindowState, "normalBounds">>): void {
    const mode = change.mode ?? this.state.mode;
    const bounds = change.bounds ?? this.state.bounds;
    const { normalBounds } = this.state;
    this.#become({ ...change, ...(mode === "normal" ? { normalBounds: bounds } : {}) });
    // What the system insists on after one correction stays, else the two would pull at the window for ever.
    if (this.#corrected && sameBounds(this.#corrected, bounds)) return;
    const { width, height } = this.looks.resizable ? bounds : normalBounds;
    const allowed = this.#atLeast({ ...bounds, width, height });
    const mayStay = mode === "normal" ? sameBounds(allowed, bounds) : mode !== "maximized" || this.looks.maximizable;
    this.#corrected = mayStay ? undefined : bounds;
    if (mayStay) return;
    if (mode === "normal") this.setBounds(allowed);
    else this.setMode("normal");
  }

  navigates(address: string, inPlace: boolean): void {
    if (!inPlace) this.loading = true;
    this.#events.emit("navigation", { address, inPlace });
  }

  /** A new document stands in the window; the one before it is over. */
  pageBegins(address: () => string, send: Page["send"]): Page {
    this.#leavePage();
    const life = new Scope();
    const page: Page = {
      get address() {
        return address();
      },
      life,
      send: (channel, value) => {
        if (!life.ended) send(channel, value);
      },
    };
    if (this.closed) life.end();
    else this.page = page;
    return page;
  }

  painted(): void {
    if (this.#painted || this.closed) return;
    this.#painted = true;
    this.#events.emit("ready", undefined);
  }

  loaded(address: string): void {
    this.loading = false;
    this.#events.emit("loaded", { address });
  }

  loadFailed(address: string, error: string): void {
    this.loading = false;
    this.#events.emit("load-failed", { address, error });
  }

  mousePressed(pressed: boolean): void {
    this.#events.emit("pressed", pressed);
  }

  fileGiven(path: string): void {
    this.#events.emit("file-given", path);
  }

  pageLost(reason: WindowEvents["page-lost"]["reason"]): void {
    this.loading = false;
    this.#leavePage();
    this.#events.emit("page-lost", { reason });
  }

  /** The user closes the window and the system wants to know at once whether it may. */
  mayClose(pageWantsToStay: boolean): boolean {
    return this.#hostLetsGo() && (!pageWantsToStay || this.overridesStay());
  }

  /** The page wants to stay open; answers whether a listener overrides that. */
  overridesStay(): boolean {
    let overridden = false;
    this.#events.emit("stay", {
      get overridden() {
        return overridden;
      },
      override: () => void (overridden = true),
    });
    return overridden;
  }

  gone(): void {
    if (this.closed) return;
    this.closed = true;
    this.loading = false;
    this.#leavePage();
    this.#become({ visible: false, focused: false });
    this.#events.emit("closed", undefined);
  }

  get #live(): WindowDriver | undefined {
    return this.closed ? undefined : this.#driver;
  }

  #leavePage(): void {
    const left = this.page;
    this.page = undefined;
    left?.life.end();
  }

  #place(change: Partial<WindowState>): void {
    if (this.closed) return;
    this.#become(change);
    this.#live?.place(this.state);
  }

  #become(change: Partial<WindowState>): void {
    const before = this.state;
    const now = { ...before, ...change };
    const same =
      sameBounds(now.bounds, before.bounds) &&
      sameBounds(now.normalBounds, before.normalBounds) &&
      now.visible === before.visible &&
      now.focused === before.focused &&
      now.mode === before.mode;
    if (same) return;
    if (before.mode !== "minimized") this.#wasMaximized = before.mode === "maximized";
    this.state = now;
    this.#events.emit("state", { now, before });
  }

  #atLeast(bounds: Bounds): Bounds {
    const { width, height } = this.looks.leastSize;
    return whole({ ...bounds, width: Math.max(width, bounds.width), height: Math.max(height, bounds.height) });
  }
}

/** No system has anything else. A window at 110 % would seem to have been moved by it, and be put back. */
const whole = ({ x, y, width, height }: Bounds): Bounds => ({
  x: Math.round(x),
  y: Math.round(y),
  width: Math.round(width),
  height: Math.round(height),
});

const sameBounds = (a: Bounds, b: Bounds): boolean =>
  a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;
