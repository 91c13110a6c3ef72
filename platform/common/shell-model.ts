import { broughtInto, centredIn, displayOf, primaryDisplay } from "../displays.ts";
import type {
  Appearance,
  Bounds,
  Caller,
  ChannelHandler,
  Display,
  Log,
  Off,
  Serves,
  Shell,
  ShellEvents,
  ShellOptions,
  ShellWindow,
  WindowLooks,
  WindowOptions,
} from "../shell.ts";
import { Emitter, refusable } from "./emitter.ts";
import { plainLooks, WindowModel, type WindowDriver } from "./window-model.ts";

/** Between a window on top and the edges of the screen. */
const MARGIN = 16;

/** What differs from one shell implementation to the next. */
export type ShellDriver = Pick<
  Shell,
  | "platform"
  | "origin"
  | "browser"
  | "sessions"
  | "dialogs"
  | "downloads"
  | "native"
  | "looks"
  | "cursor"
  | "setTheme"
  | "startAgainAfterEnd"
  | "forgetDeleted"
  | "beforeDeleting"
  | "end"
> & {
  /** Makes the real window and loads the address into it. */
  open(window: WindowModel, address: string | undefined, start: unknown): WindowDriver;
  /** Answers undefined when the browser refuses it. */
  openOnTop?: (
    opener: WindowModel,
    window: WindowModel,
    address: string,
    start: unknown,
  ) => Promise<WindowDriver | undefined>;
};

/** The rules that hold in every implementation: who is answered, what may close, in which order all ends. */
export class ShellModel implements Shell {
  readonly on: Shell["on"];
  displays: readonly Display[];
  appearance: Appearance;

  readonly #driver: ShellDriver;
  readonly #options: ShellOptions;
  readonly #log: Log;
  readonly #events: Emitter<ShellEvents>;
  #windows: readonly WindowModel[] = [];
  readonly #channels = new Map<string, ChannelHandler>();
  readonly #served = new Map<string, Serves>();
  #opened = 0;
  #ends = false;
  #quitting: Promise<boolean> | undefined;
  #ending: Promise<void> | undefined;

  constructor(
    driver: ShellDriver,
    options: ShellOptions,
    world: { displays: readonly Display[]; appearance: Appearance },
  ) {
    this.#driver = driver;
    this.#options = options;
    this.#log = options.log ?? (() => {});
    this.#events = new Emitter(this.#log);
    this.on = this.#events.on;
    this.displays = world.displays;
    this.appearance = world.appearance;
  }

  get platform(): Shell["platform"] {
    return this.#driver.platform;
  }
  get origin(): string {
    return this.#driver.origin;
  }
  get browser(): Shell["browser"] {
    return this.#driver.browser;
  }
  get windows(): readonly ShellWindow[] {
    return this.#windows;
  }
  get sessions(): Shell["sessions"] {
    return this.#driver.sessions;
  }
  get dialogs(): Shell["dialogs"] {
    return this.#driver.dialogs;
  }
  get downloads(): Shell["downloads"] {
    return this.#driver.downloads;
  }
  get native(): Shell["native"] {
    return this.#driver.native;
  }
  get cursor(): Shell["cursor"] {
    return this.#driver.cursor;
  }
  get looks(): Shell["looks"] {
    return this.#driver.looks;
  }

  open({ role, address, bounds, visible = true, start, ...looks }: WindowOptions): ShellWindow {
    const size = bounds ?? { width: 1280, height: 800 };
    const wanted = { ...centredIn(primaryDisplay(this.displays).workArea, size), ...bounds };
    const window = this.#newWindow(role, wanted, visible, looks);
    const first = address === undefined ? undefined : new URL(address, this.origin).href;
    window.drivenBy(this.#driver.open(window, first, start));
    return window;
  }

  #newWindow(role: string, wanted: Bounds, visible: boolean, looks: Partial<WindowLooks>): WindowModel {
    const window = new WindowModel({
      id: ++this.#opened,
      role,
      // A place that was remembered may lie on a display that is gone.
      bounds: broughtInto(displayOf(this.displays, wanted).workArea, wanted),
      visible,
      looks: { ...plainLooks, title: this.#options.name, ...looks },
      origin: this.origin,
      displays: () => this.displays,
      log: this.#log,
    });
    this.#windows = [...this.#windows, window];
    window.on("closed", () => {
      this.#windows = this.#windows.filter((other) => other !== window);
      if (this.#windows.length === 0 && !this.#ends) this.#events.emit("all-closed", undefined);
    });
    const onTop = this.#driver.openOnTop;
    if (!onTop) return window;
    window.openOnTop = async (address, size, { role, start }) => {
      if (window.closed) return undefined;
      const { workArea } = displayOf(this.displays, window.state.bounds);
      // Out of the way of what the user works on.
      const place = { x: workArea.x + workArea.width - size.width - MARGIN, y: workArea.y + MARGIN };
      const small = this.#newWindow(role, { ...size, ...place }, true, { alwaysOnTop: true });
      const driver = await onTop(window, small, new URL(address, this.origin).href, start).catch((error: unknown) => {
        this.#log("warning", "[shell] a window can't stay on top", error);
        return undefined;
      });
      if (driver) small.drivenBy(driver);
      else small.gone();
      return driver && small;
    };
    return window;
  }

  handle(channel: string, handler: ChannelHandler): Off {
    if (this.#channels.has(channel)) throw new Error(`"${channel}" has a handler already`);
    this.#channels.set(channel, handler);
    return () => this.#forget(this.#channels, channel, handler);
  }

  serve(path: string, answer: Serves): Off {
    if (this.#served.has(path)) throw new Error(`"${path}" is served already`);
    this.#served.set(path, answer);
    return () => this.#forget(this.#served, path, answer);
  }

  /** Ending a subscription twice must not end its successor. */
  #forget<T>(from: Map<string, T>, name: string, mine: T): void {
    if (from.get(name) === mine) from.delete(name);
  }

  setTheme(theme: "dark" | "light" | "system"): void {
    this.#driver.setTheme(theme);
  }

  forgetDeleted(): Promise<void> {
    return this.#driver.forgetDeleted();
  }

  beforeDeleting(): void {
    this.#driver.beforeDeleting();
  }

  startAgainAfterEnd(launchArguments?: readonly string[]): void {
    this.#driver.startAgainAfterEnd(launchArguments);
  }

  quit(): Promise<boolean> {
    this.#quitting ??= this.#quit().finally(() => (this.#quitting = undefined));
    return this.#quitting;
  }

  async #quit(): Promise<boolean> {
    const quit = refusable();
    this.#events.emit("before-quit", quit);
    if (quit.refused) return false;
    // Everybody is asked before anything closes, so a refusal leaves all windows standing.
    for (const window of this.#windows) if (!(await window.agreesToClose())) return false;
    await this.end();
    return true;
  }

  end(): Promise<void> {
    this.#ending ??= this.#end();
    return this.#ending;
  }

  async #end(): Promise<void> {
    this.#ends = true;
    for (const window of this.#windows) window.destroy();
    this.#events.emit("will-quit", undefined);
    await this.#driver.end();
    this.#events.emit("ended", undefined);
  }

  // What the driver reports.

  report<Name extends keyof ShellEvents>(name: Name, event: ShellEvents[Name]): void {
    this.#events.emit(name, event);
  }

  displaysAre(displays: readonly Display[]): void {
    this.displays = displays;
    this.#events.emit("displays", displays);
  }

  appearanceIs(appearance: Appearance): void {
    this.appearance = appearance;
    this.#events.emit("appearance", appearance);
  }

  /** Focus rests on one window at most. */
  focusMoved(to: ShellWindow | undefined): void {
    for (const window of this.#windows) if (window !== to && window.state.focused) window.reported({ focused: false });
    for (const window of this.#windows) if (window === to) window.reported({ focused: true });
  }

  /** Answers a page's call. The driver has checked that it comes from the document that the window shows. */
  answer(channel: string, argument: unknown, caller: Caller): unknown {
    const handler = this.#channels.get(channel);
    if (!handler) throw new Error(`nothing answers "${channel}"`);
    return handler(argument, caller);
  }

  async respond(request: Request, from: Caller | undefined): Promise<Response> {
    const answer = this.#serverOf(new URL(request.url).pathname);
    if (!answer) return new Response(null, { status: 404 });
    try {
      return await answer(request, from);
    } catch (error) {
      this.#log("error", "[shell] a request of a page failed", error);
      return new Response(null, { status: 500 });
    }
  }

  #serverOf(path: string): Serves | undefined {
    for (let prefix = path; prefix; prefix = prefix.slice(0, prefix.lastIndexOf("/"))) {
      const server = this.#served.get(prefix);
      if (server) return server;
    }
    return this.#served.get("/");
  }

  /** Whether a page may replace itself by this address; what it may not is reported to the host. */
  mayNavigate(address: string, window: ShellWindow): boolean {
    const target = URL.parse(address);
    const shown = URL.parse(window.page?.address ?? "");
    const allowed = this.#options.navigation?.allows?.(address, window) ?? target?.pathname === shown?.pathname;
    if (allowed && target?.origin === this.origin) return true;
    this.refuses(address, "navigation", window);
    return false;
  }

  refuses(address: string, way: "navigation" | "new-window", window: ShellWindow): void {
    this.#options.navigation?.refused?.(address, way, window);
  }
}
