import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { Listeners } from "#shared/listeners.ts";
import { refusable } from "../common/emitter.ts";
import type { ShellModel } from "../common/shell-model.ts";
import type { WindowModel } from "../common/window-model.ts";
import { FrontWatch } from "../linux/front-watch.ts";
import { XServer } from "../linux/x-server.ts";
import { ParentProcesses } from "../parent-processes.ts";
import type { Display, Log, Off, Permission, ShellWindow } from "../shell.ts";
import { Browser, type NewTarget } from "./browser.ts";
import { ChromiumWindow, type WindowSurroundings } from "./chromium-window.ts";
import { ForeignSessions } from "./foreign-sessions.ts";
import type { FrameHosts } from "./frame-hosts.ts";
import { Helper, writeHelper } from "./helper.ts";
import { listDisplays, listWindows, openWindow, type HelperEvent, type SystemDisplay } from "./helper-world.ts";
import { openInProfile, type BrowserEnd, type BrowserLaunch } from "./launch.ts";
import type { OnTopWindow } from "./on-top-window.ts";
import { setPermissions } from "./permissions.ts";
import { placeOf } from "./placement.ts";
import { BrowserGone, type Parameters as Params } from "./protocol.ts";
import { UnseenBrowsers } from "./unseen-browsers.ts";
import { sealStorage, setDamagedStorageAside } from "./storage-seal.ts";
import { clearTraces, markTraces } from "./traces.ts";

/** How often the browser may be lost within a minute before it isn't started again. */
const LOSSES_PER_MINUTE = 3;
/** One look soon after a change and one when everything has come to rest. */
const LOOKS_AT_WINDOWS = [50, 400];

/** As high as the title bars of the usual desktops. */
const TITLE_BAR = 36;

const PATIENCE_WITH_PAGE = 20_000;
/** By then this process has ended, too, if the user's session has. */
const PATIENCE_WITH_SESSION_END = 8000;
const A_YEAR = 365 * 24 * 3600_000;
/** By then everything has come that was sent before the browser got its cookie again. */
const LATE_REQUESTS = 10_000;

export type ShellSettings = {
  launch: BrowserLaunch;
  /** For the files of the helper. */
  folder: string;
  origin: string;
  cookie: { name: string; value: string };
  frameHosts: FrameHosts;
  permits: (permission: Permission) => boolean;
  /** Where pages save files without a display; with one the user's own setting holds. */
  downloads: string | undefined;
  /** Hears what concerns no single page. */
  happened: (method: string, params: Params) => void;
  /** Hears of pages that no page of the browser has opened, and this neither. */
  unasked: (address: string) => void;
  log: Log;
};
type Life = { browser: Browser; helper: Helper };

/** Holds the application's windows through the lives of the browser. */
export class ChromiumShell {
  readonly sessions: ForeignSessions;
  readonly #unseen: UnseenBrowsers;
  readonly #settings: ShellSettings;
  /** There is none before the first browser stands. */
  readonly #model: () => ShellModel | undefined;
  readonly #windows = new Set<ChromiumWindow>();
  readonly #onTop = new Set<OnTopWindow>();
  /** On Linux title bars stand above the place that the browser gives a window. */
  readonly #hasOuterFrames: boolean;
  #life: Promise<Life>;
  #browser: Browser | undefined;
  #helper: Helper | undefined;
  #making: Promise<void> = Promise.resolve();
  /** The window whose page must appear next. Any other page came by itself and is refused. */
  #awaited: { window: ChromiumWindow; came: () => void } | undefined;
  readonly #helperListeners = new Listeners<[event: HelperEvent]>();
  #looks: NodeJS.Timeout[] = [];
  #front: Promise<FrontWatch> | undefined;
  readonly #parents = new ParentProcesses();
  #cookieEnds = 0;
  /** Requests that were on their way without it come after its renewal, too. */
  #cookieRenewed = Promise.resolve(false);
  #losses: number[] = [];
  readonly #end = new AbortController();

  constructor(settings: ShellSettings, model: () => ShellModel | undefined) {
    this.#settings = settings;
    this.#model = model;
    const { launch } = settings;
    this.#hasOuterFrames = process.platform === "linux" && !launch.headless;
    if (this.#hasOuterFrames && XServer.isThere) {
      this.#front = FrontWatch.begin(() => this.#lookSoon());
      quietly(this.#front);
    }
    this.#life = clearTraces(launch.profile, settings.log).then(() => {
      setDamagedStorageAside(launch.profile, settings.log);
      return this.#begin();
    });
    this.#unseen = new UnseenBrowsers(
      launch,
      join(settings.folder, "unseen"),
      async () => (await this.#life).browser.userAgent,
      settings.unasked,
      settings.log,
    );
    this.sessions = new ForeignSessions(
      async () => (await this.#life).browser,
      // Without a display no second start reaches the running browser.
      launch.headless ? undefined : (profile, address) => openInProfile(launch, profile, address),
      this.#unseen,
      settings.log,
    );
  }

  get life(): Promise<Life> {
    return this.#life;
  }

  /** The next browser tells them when this one is lost, which also happens during the first start. */
  async displays(): Promise<Display[]> {
    const life = this.#life;
    try {
      const { browser, helper } = await life;
      const gone = browser.ended.then(() => Promise.reject(new BrowserGone("list displays")));
      const displays = (await Promise.race([helper.call(listDisplays), gone])).map(displayOf);
      return this.#hasOuterFrames ? displays.map(withRoomForTitleBar) : displays;
    } catch (error) {
      if (!(error instanceof BrowserGone)) throw error;
      if (this.#life === life) await this.#browser?.ended;
      if (this.#life === life) throw error;
      return this.displays();
    }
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
    this.#end.abort();
    for (const look of this.#looks) clearTimeout(look);
    if (this.#front) quietly(this.#front.then((front) => front.end()));
    const unseen = this.#unseen.end();
    // A browser that couldn't start again has nothing to end.
    const life = await this.#life.catch(() => undefined);
    if (life) {
      await life.browser.end();
      await clearTraces(this.#settings.launch.profile, this.#settings.log);
      sealStorage(this.#settings.launch.profile);
    }
    for (const window of this.#windows) window.vanished();
    await unseen;
  }

  async forgetDeleted(): Promise<void> {
    markTraces(this.#settings.launch.profile);
    // All pages share them.
    const [window] = this.#windows;
    await window?.deleteDatabases();
  }

  async #begin(): Promise<Life> {
    const { launch, folder, origin, permits, downloads, frameHosts } = this.#settings;
    const helperFolder = join(folder, "helper");
    const [browser] = await Promise.all([
      Browser.start(launch, {
        appeared: (target) => this.#appeared(target),
        gone: (target) => this.#gone(target),
        mayLoad: (address, frame) =>
          this.#windowOf(frame)?.mayLoad(address) ??
          (frameHosts.mayLoad(address, this.#browser) && this.sessions.mayLoad(address, frame)),
        happened: this.#settings.happened,
      }),
      writeHelper(helperFolder, launch.name),
    ]);
    const helper = new Helper(browser, helperFolder, (event) => this.#helperTells(event));
    this.#browser = browser;
    this.#helper = helper;
    void browser.ended.then((end) => this.#lost(end));
    await Promise.all([
      browser.watch(),
      helper.load(),
      this.#giveCookie(browser),
      setPermissions(browser, origin, permits),
      browser.send("Browser.setDownloadBehavior", {
        ...(downloads === undefined ? { behavior: "default" } : { behavior: "allow", downloadPath: downloads }),
        eventsEnabled: true,
      }),
    ]);
    return { browser, helper };
  }

  async #giveCookie(browser: Browser): Promise<void> {
    const { cookie, origin } = this.#settings;
    // With the last window the browser forgets cookies that have no date.
    this.#cookieEnds = Date.now() + A_YEAR;
    await browser.send("Storage.setCookies", {
      cookies: [{ ...cookie, url: origin, httpOnly: true, sameSite: "Strict", expires: this.#cookieEnds / 1000 }],
    });
  }

  /**
   * Whether a request that came without the cookie can come again with it. A clock that was years behind and is set right
   * ends the cookie, and pages could load nothing any more.
   */
  renewCookie(): Promise<boolean> {
    if (Date.now() > this.#cookieEnds) {
      this.#cookieRenewed = this.#life
        .then(({ browser }) => this.#giveCookie(browser))
        .then(
          () => true,
          () => false,
        );
      setTimeout(() => {
        this.#cookieRenewed = Promise.resolve(false);
      }, LATE_REQUESTS).unref();
    }
    return this.#cookieRenewed;
  }

  /** Windows are made one after the other, so that the next page that appears is known. */
  #make(window: ChromiumWindow): void {
    const before = this.#making;
    this.#making = (async () => {
      await before;
      try {
        const life = await this.#life;
        if (window.model.closed) this.#windows.delete(window);
        // Its turn from before the loss of a browser may come after that, and then the one that it got for it.
        else if (window.target === undefined) await this.#makeNow(window, life);
      } catch (error) {
        // A lost browser makes its windows again in its next life.
        if (error instanceof BrowserGone) return;
        // Should its page still come, it is refused.
        this.#awaited = undefined;
        this.#settings.log("error", "[shell] a window couldn't be opened", error);
        this.#windows.delete(window);
        window.vanished();
      }
    })();
  }

  async #makeNow(window: ChromiumWindow, { browser, helper }: Life): Promise<void> {
    const { visible, mode, normalBounds, focused } = window.model.state;
    const isInSight = visible && mode !== "minimized";
    // Who has gone on in another program, or another window, keeps the keyboard there.
    const look = { ...placeOf(normalBounds), focused: focused || !window.isBack };
    const address = window.address ?? "about:blank";
    const came = Promise.withResolvers<void>();
    this.#awaited = { window, came: came.resolve };
    const [{ id }] = await Promise.race([
      // The answer may still tell how the window was on the way.
      Promise.all([helper.call(openWindow, address, isInSight ? look : { state: "minimized" }), came.promise]),
      browser.ended.then(() => Promise.reject(new BrowserGone("open a window"))),
      pause(PATIENCE_WITH_PAGE, undefined, { ref: false }).then(() =>
        Promise.reject(new Error("its page didn't come")),
      ),
    ]);
    window.stands(browser, helper, id, isInSight ? "normal" : "minimized");
  }

  #appeared(target: NewTarget): void {
    const browser = this.#browser;
    if (!browser) return;
    if (target.type !== "page") {
      if (this.sessions.isOfOne(target)) quietly(browser.refuse(target));
      else if (!this.#helper?.takes(target)) quietly(browser.resume(target));
      return;
    }
    if (this.sessions.takes(browser, target)) return;
    const onTop = this.#windowOf(target.opener)?.takesOnTop(browser, target);
    if (onTop) {
      this.#onTop.add(onTop);
      return;
    }
    const awaited = this.#awaited;
    // The browser may write an address in another way, so its origin is enough.
    const own = target.address === "about:blank" || target.address.startsWith(`${this.#settings.origin}/`);
    if (!awaited || !own || target.opener !== undefined) {
      quietly(browser.refuse(target));
      if (target.opener === undefined && !this.sessions.isOfOne(target)) this.#settings.unasked(target.address);
      return;
    }
    this.#awaited = undefined;
    quietly(awaited.window.takes(browser, target));
    awaited.came();
  }

  #gone(target: string): void {
    this.sessions.gone(target);
    if (!this.#end.signal.aborted) this.#helper?.gone(target);
    for (const window of this.#onTop) if (window.target === target) this.#leaveOnTop(window);
    const window = this.#windowOf(target);
    if (!window) return;
    this.#windows.delete(window);
    window.vanished();
  }

  /** A session that ends has no room for another browser, and work of this process that has to be done by then. */
  async #beginAfterSession(): Promise<Life> {
    const { signal } = this.#end;
    await pause(PATIENCE_WITH_SESSION_END, undefined, { signal }).catch(() => {
      throw new BrowserGone("wait for the next one");
    });
    return this.#begin();
  }

  #lost({ reason, quit, withSession }: BrowserEnd): void {
    if (this.#end.signal.aborted) return;
    const now = Date.now();
    this.#losses = [...this.#losses.filter((loss) => now - loss < 60_000), now];
    const end = refusable();
    if (quit) this.#model()?.report("browser-quit", end);
    const returns = (!quit || end.refused) && this.#losses.length <= LOSSES_PER_MINUTE;
    this.#settings.log("error", `[shell] the browser was lost: ${reason}`);
    this.sessions.lost();
    for (const window of this.#onTop) this.#leaveOnTop(window);
    for (const window of this.#windows) window.lost();
    if (returns) {
      this.#life = withSession ? this.#beginAfterSession() : this.#begin();
      this.#life.catch((error: unknown) => {
        // The screen may have ended with it. An application without a window would then run on, seen by nobody.
        if (this.#end.signal.aborted || error instanceof BrowserGone) return;
        this.#model()?.report("browser-lost", { reason: String(error), returns: false });
      });
    }
    this.#model()?.report("browser-lost", { reason, returns });
    for (const window of this.#windows) {
      if (returns) this.#make(window);
      else window.vanished();
    }
  }

  #leaveOnTop(window: OnTopWindow): void {
    this.#onTop.delete(window);
    window.model.gone();
  }

  /** Opens a window on top of all others for the page of one that stands. */
  async openOnTop(
    opener: WindowModel,
    ...wanted: Parameters<ChromiumWindow["openOnTop"]>
  ): Promise<OnTopWindow | undefined> {
    const stands = await this.#front?.then((front) => front.keepFront()).catch(() => undefined);
    try {
      return await [...this.#windows].find(({ model }) => model === opener)?.openOnTop(...wanted);
    } finally {
      stands?.();
    }
  }

  onHelper(listener: (event: HelperEvent) => void): Off {
    return this.#helperListeners.add(listener);
  }

  /** For wishes that nobody waits for. */
  quietly(work: (life: Life) => Promise<unknown>): void {
    quietly(this.#life.then(work));
  }

  /** The window that stands for the application when none is named. */
  windowFor(model: ShellWindow | undefined): ChromiumWindow | undefined {
    const windows = [...this.#windows];
    return (
      windows.find((window) => window.model === model) ??
      windows.find((window) => window.model.state.focused) ??
      windows[0]
    );
  }

  #helperTells(event: HelperEvent): void {
    this.#helperListeners.tell(event);
    if (event.kind === "windows") {
      this.#lookSoon();
    } else if (event.kind === "displays") {
      quietly(this.displays().then((displays) => this.#model()?.displaysAre(displays)));
    }
  }

  #lookSoon(): void {
    if (this.#end.signal.aborted) return;
    for (const look of this.#looks) clearTimeout(look);
    this.#looks = LOOKS_AT_WINDOWS.map((after) => setTimeout(() => quietly(this.lookAtWindows()), after));
  }

  /** The browser doesn't always tell when another program comes to the front. */
  async lookAtWindows(): Promise<void> {
    const { browser, helper } = await this.#life;
    const told = await helper.call(listWindows);
    const isBehind = await this.#isOtherInFront(browser).catch(() => false);
    const windows = isBehind ? told.map((window) => ({ ...window, focused: false })) : told;
    for (const window of this.#windows) {
      // That holds also for one that is still on its way to another place.
      if (isBehind) window.model.reported({ focused: false });
      window.systemReports(windows);
    }
  }

  async #isOtherInFront({ pid }: Browser): Promise<boolean> {
    const front = await (await this.#front)?.program();
    return front !== undefined && pid !== undefined && !(await this.#parents.isBelow(front, pid));
  }

  #windowOf(target: string | undefined): ChromiumWindow | undefined {
    if (target === undefined) return undefined;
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
const withRoomForTitleBar = ({ workArea: { x, y, width, height }, ...display }: Display): Display => ({
  ...display,
  workArea: { x, y: y + TITLE_BAR, width, height: height - TITLE_BAR },
});
