import { join } from "node:path";
import type { ShellModel } from "../common/shell-model.ts";
import type { WindowModel } from "../common/window-model.ts";
import type { Display, Log, Permission } from "../shell.ts";
import { Browser, type NewTarget } from "./browser.ts";
import { ChromiumWindow, type WindowSurroundings } from "./chromium-window.ts";
import { Helper } from "./helper.ts";
import { listDisplays, listWindows, openWindow, type HelperEvent, type SystemDisplay } from "./helper-world.ts";
import type { BrowserLaunch } from "./launch.ts";
import { setPermissions } from "./permissions.ts";
import { placeOf } from "./placement.ts";
import { BrowserGone } from "./protocol.ts";

/** How often the browser may be lost within a minute before it isn't started again. */
const LOSSES_PER_MINUTE = 3;
/** One look soon after a change and one when everything has come to rest. */
const LOOKS_AT_WINDOWS = [50, 400];

const A_YEAR = 365 * 24 * 3600;

export type ShellSettings = {
  launch: BrowserLaunch;
  /** For the files of the helper. */
  folder: string;
  origin: string;
  cookie: { name: string; value: string };
  permits: (permission: Permission) => boolean;
  log: Log;
};
type Life = { browser: Browser; helper: Helper };

/** Holds the application's windows through the lives of the browser. */
export class ChromiumShell {
  readonly #settings: ShellSettings;
  readonly #model: () => ShellModel;
  readonly #windows = new Set<ChromiumWindow>();
  #life: Promise<Life>;
  #browser: Browser | undefined;
  #helper: Helper | undefined;
  #making: Promise<void> = Promise.resolve();
  /** The window whose page must appear next. Any other page came by itself and is refused. */
  #awaited: { window: ChromiumWindow; address: string; came: () => void } | undefined;
  #looks: NodeJS.Timeout[] = [];
  #losses: number[] = [];
  #ending = false;

  constructor(settings: ShellSettings, model: () => ShellModel) {
    this.#settings = settings;
    this.#model = model;
    this.#life = this.#begin();
  }

  get life(): Promise<Life> {
    return this.#life;
  }

  async displays(): Promise<Display[]> {
    const { helper } = await this.#life;
    return (await helper.call(listDisplays)).map(displayOf);
  }

  open(model: WindowModel, around: WindowSurroundings, address: string, start: unknown): ChromiumWindow {
    const window = new ChromiumWindow(model, around, address, start);
    this.#windows.add(window);
    this.#make(window);
    return window;
  }

  async followTheme(): Promise<void> {
    await Promise.all([...this.#windows].map((window) => window.followTheme().catch(() => {})));
  }

  async end(): Promise<void> {
    this.#ending = true;
    for (const look of this.#looks) clearTimeout(look);
    await (await this.#life).browser.end();
  }

  async #begin(): Promise<Life> {
    const { launch, folder, origin, cookie, permits } = this.#settings;
    const browser = await Browser.start(launch, {
      appeared: (target) => this.#appeared(target),
      gone: (target) => this.#gone(target),
      mayLoad: (address, frame) => this.#windowOf(frame)?.mayLoad(address) ?? true,
      happened: () => {},
    });
    const helper = new Helper(browser, (event) => this.#helperTells(event));
    this.#browser = browser;
    this.#helper = helper;
    void browser.ended.then((reason) => this.#lost(reason));
    await Promise.all([
      browser.watch(),
      helper.load(join(folder, "helper")),
      browser.send("Storage.setCookies", {
        // With the last window the browser forgets cookies that have no date.
        cookies: [{ ...cookie, url: origin, httpOnly: true, sameSite: "Strict", expires: Date.now() / 1000 + A_YEAR }],
      }),
      setPermissions(browser, origin, permits),
    ]);
    return { browser, helper };
  }

  /** Windows are made one after the other, so that the next page that appears is known. */
  #make(window: ChromiumWindow): void {
    const before = this.#making;
    this.#making = (async () => {
      await before;
      try {
        if (window.model.closed) this.#windows.delete(window);
        else await this.#makeNow(window, await this.#life);
      } catch (error) {
        // A lost browser makes its windows again in its next life.
        if (error instanceof BrowserGone) return;
        this.#settings.log("error", "[shell] a window couldn't be opened", error);
        this.#windows.delete(window);
        window.vanished();
      }
    })();
  }

  async #makeNow(window: ChromiumWindow, { browser, helper }: Life): Promise<void> {
    const { visible, bounds } = window.model.state;
    const address = window.address ?? "about:blank";
    const came = Promise.withResolvers<void>();
    this.#awaited = { window, address, came: came.resolve };
    const system = await helper.call(openWindow, address, visible ? placeOf(bounds) : { state: "minimized" });
    await Promise.race([came.promise, browser.ended.then(() => Promise.reject(new BrowserGone("open a window")))]);
    window.stands(browser, helper, system);
  }

  #appeared(target: NewTarget): void {
    const browser = this.#browser;
    if (!browser) return;
    if (target.type === "service_worker") {
      if (!this.#helper?.takes(target)) quietly(browser.resume(target));
      return;
    }
    const awaited = this.#awaited;
    if (awaited?.address !== target.address || target.opener !== undefined) {
      quietly(browser.refuse(target));
      return;
    }
    this.#awaited = undefined;
    quietly(awaited.window.takes(browser, target));
    awaited.came();
  }

  #gone(target: string): void {
    const window = this.#windowOf(target);
    if (!window) return;
    this.#windows.delete(window);
    window.vanished();
  }

  #lost(reason: string): void {
    if (this.#ending) return;
    const now = Date.now();
    this.#losses = [...this.#losses.filter((loss) => now - loss < 60_000), now];
    const returns = this.#losses.length <= LOSSES_PER_MINUTE;
    this.#settings.log("error", `[shell] the browser was lost: ${reason}`);
    for (const window of this.#windows) window.lost();
    if (returns) this.#life = this.#begin();
    this.#model().report("browser-lost", { reason, returns });
    for (const window of this.#windows) {
      if (returns) this.#make(window);
      else window.vanished();
    }
  }

  #helperTells(event: HelperEvent): void {
    if (event.kind === "windows") {
      for (const look of this.#looks) clearTimeout(look);
      this.#looks = LOOKS_AT_WINDOWS.map((after) => setTimeout(() => quietly(this.#lookAtWindows()), after));
    } else if (event.kind === "displays") {
      quietly(this.displays().then((displays) => this.#model().displaysAre(displays)));
    }
  }

  async #lookAtWindows(): Promise<void> {
    const { helper } = await this.#life;
    const windows = await helper.call(listWindows);
    for (const window of this.#windows) window.systemReports(windows);
  }

  #windowOf(target: string): ChromiumWindow | undefined {
    for (const window of this.#windows) if (window.target === target) return window;
    return undefined;
  }
}

/** For work on pages and windows that may be gone by now; their end is reported by itself. */
function quietly(work: Promise<unknown>): void {
  work.catch(() => {});
}

const displayOf = ({ id, isPrimary, bounds, workArea }: SystemDisplay): Display => ({
  id,
  primary: isPrimary,
  bounds: areaOf(bounds),
  workArea: areaOf(workArea),
});
const areaOf = ({ left, top, width, height }: SystemDisplay["bounds"]) => ({ x: left, y: top, width, height });
