import { waitAtMost, withinTime } from "#shared/within-time.ts";
import type { WindowDriver, WindowModel } from "../common/window-model.ts";
import type { ChooseQuestion } from "../services.ts";
import type { WindowLooks, WindowState } from "../shell.ts";
import type { Browser, NewTarget } from "./browser.ts";
import { chooseFiles } from "./dialogs/choose-files.ts";
import { Emulation } from "./emulation.ts";
import { zoomOfWindow, zoomWindow, type SystemWindow } from "./helper-world.ts";
import type { Helper } from "./helper.ts";
import { Navigation } from "./navigation.ts";
import { OnTopWindow, openOnTopInPage } from "./on-top-window.ts";
import { PageChannel, type Surroundings } from "./page-channel.ts";
import { evaluate, type PageCommand } from "./page-command.ts";
import { wantsToStay } from "./page-script.ts";
import type { FrameHosts } from "./frame-hosts.ts";
import { PageFrames } from "./page-frames.ts";
import { letComeForward } from "./outside.ts";
import { Placement } from "./placement.ts";
import type { Parameters } from "./protocol.ts";
import { answerStandstill } from "./standstill.ts";
import { bringForward } from "../mac/forward.ts";

/** After a refused close the browser asks its user, but not each time. */
const PATIENCE_WITH_QUESTION = 1000;
/** A page that hangs can't be asked; its window must close all the same. */
const PATIENCE_WITH_PAGE = 1500;

export type WindowSurroundings = Surroundings & {
  /** What runs in every document of a window before the page's own code. */
  scriptFor(start: unknown): string;
  mayNavigate(address: string, window: WindowModel): boolean;
  theme(): "dark" | "light" | "system";
  frameHosts: FrameHosts;
};

type Dialog = { type: string; hasBrowserHandler: boolean };
/** A window as it stands in one life of the browser. */
type Standing = { browser: Browser; helper: Helper; target: NewTarget; placement: Placement };

/** Drives one window and its page. After the browser was lost the same window stands again in the next one. */
export class ChromiumWindow implements WindowDriver {
  readonly model: WindowModel;
  readonly frames: PageFrames;
  readonly #around: WindowSurroundings;
  readonly #start: unknown;
  readonly #send: PageCommand = (method, params) => {
    if (!this.#browser || !this.#target) return Promise.reject(new Error("the window doesn't stand"));
    return this.#browser.send(method, params, this.#target.session);
  };
  readonly #emulation = new Emulation(this.#send);
  readonly #navigation: Navigation;
  #browser: Browser | undefined;
  #target: NewTarget | undefined;
  #channel: PageChannel | undefined;
  #standing = Promise.withResolvers<Standing>();
  /** Until its first sight the page works as if somebody saw it. Hidden later, it rests like that of a minimised window. */
  #isToCome: boolean;
  #stands = false;
  /** It has stood in a browser that was lost. */
  isBack = false;
  /** The browser's own question about a close that the host has refused. */
  #question: PromiseWithResolvers<void> | undefined;
  #hearStack: ((stack: string) => void) | undefined;
  #onTop: OnTopWindow | undefined;

  constructor(model: WindowModel, around: WindowSurroundings, address: string, start: unknown) {
    this.model = model;
    this.#around = around;
    this.#start = start;
    this.#isToCome = !model.state.visible;
    this.frames = new PageFrames({
      hosts: around.frameHosts,
      log: around.log,
      wantsWindow: (wanted) => around.refuses(wanted, "new-window", model),
      isHidden: () => !model.state.visible,
    });
    this.#navigation = new Navigation(model, address, this.#send, (wish) => around.mayNavigate(wish, model));
  }

  get target(): string | undefined {
    return this.#target?.id;
  }

  /** The address to show again after the page was lost. */
  get address(): string | undefined {
    return this.#navigation.address;
  }

  // How the window comes to stand.

  /** Its page has appeared and waits. */
  async takes(browser: Browser, target: NewTarget): Promise<void> {
    this.#browser = browser;
    this.#target = target;
    this.#channel = new PageChannel(this.model, this.#around, target.id, this.#send);
    this.#navigation.begins(this.#channel);
    browser.listen(target.session, (method, params) => this.#happened(method, params));
    this.frames.pageStands(browser, target.session);
    const { looks, state } = this.model;
    // Sent in one go: the page waits for none of them longer than for the last.
    await Promise.all([
      this.#send("Page.enable"),
      this.#send("Runtime.enable"),
      this.#send("Debugger.enable"),
      this.#send("Page.setLifecycleEventsEnabled", { enabled: true }),
      this.#send("Runtime.addBinding", { name: this.#around.binding }),
      this.#send("Page.addScriptToEvaluateOnNewDocument", { source: this.#around.scriptFor(this.#start) }),
      this.#emulation.paint(looks.background),
      this.followTheme(),
      this.#isToCome ? this.#emulation.seemVisible(state.normalBounds) : undefined,
      browser.resume(target),
    ]);
  }

  stands(browser: Browser, helper: Helper, id: number, asked: SystemWindow["state"]): void {
    if (!this.#target) return;
    const placement = new Placement(this.model, helper, id, asked);
    this.#stands = true;
    this.#standing.resolve({ browser, helper, target: this.#target, placement });
    // Made anew after the browser was lost, it is maximised or minimised again. Only its page could leave a full screen.
    const { state } = this.model;
    if (state.visible && ["maximized", "minimized"].includes(state.mode))
      this.#do(({ placement }) => placement.place(state));
  }

  /** The browser is gone and the window with it, until it stands in the next one. */
  lost(): void {
    // Whoever waits for one that was only being opened waits on.
    if (this.#stands) {
      this.isBack = true;
      this.#standing = Promise.withResolvers();
    }
    this.#stands = false;
    this.#target = undefined;
    this.#channel = undefined;
    this.#navigation.lost();
    this.frames.pageGone();
    this.model.pageLost("killed");
  }

  /** The system's window was closed. */
  vanished(): void {
    this.#navigation.arrive(false);
    this.frames.pageGone();
    this.model.gone();
    // For those who still wait for it to stand.
    this.#standing.promise.catch(() => {});
    this.#standing.reject(new Error("the window is closed"));
  }

  /** Opens a window on top of all others, whose page then appears as one that this page has opened. */
  async openOnTop(model: WindowModel, address: string, start: unknown): Promise<OnTopWindow | undefined> {
    await this.#standing.promise;
    const window = new OnTopWindow(model, this.#around, address, start);
    this.#onTop = window;
    const opened = evaluate(this.#send, openOnTopInPage(model.state.bounds), true);
    return (await opened) === true && (await window.shows()) ? window : undefined;
  }

  /** Takes a page that this one has opened, if the host wanted it. */
  takesOnTop(browser: Browser, target: NewTarget): OnTopWindow | undefined {
    const window = this.#onTop;
    this.#onTop = undefined;
    window?.takes(browser, target);
    return window;
  }

  // What the host asks.

  async load(address: string): Promise<boolean> {
    try {
      await this.#standing.promise;
      return await this.#navigation.load(address);
    } catch {
      // The window or the whole browser is gone.
      return false;
    }
  }

  reload(): void {
    this.#do(this.#navigation.orderAgain());
  }

  /** An idle page stops only with its next script, and tells nothing by then. */
  whereItStands(): Promise<string> {
    const stops = new Promise<string>((resolve) => {
      this.#hearStack = resolve;
      this.#quietly(this.#send("Debugger.pause"));
    });
    return waitAtMost(PATIENCE_WITH_PAGE, stops, "");
  }

  place(state: WindowState): void {
    // Neither waits for the other: a busy page must not keep its window from moving, nor wishes from their order.
    this.#do(async ({ placement }) => {
      // A window that is minimised under the question stays dimmed for good.
      await this.#question?.promise;
      await placement.place(state);
    });
    this.#mayBeSeen();
  }

  focus(): void {
    this.#do(async ({ browser, placement }) => {
      if (process.platform === "win32") await letComeForward();
      await placement.focus();
      if (process.platform === "darwin") bringForward(browser.pid);
      // A window that was hidden comes forward without giving its page the keyboard.
      await this.#send("Page.bringToFront");
    });
  }

  draw({ background, title, zoom }: Partial<WindowLooks>): void {
    this.#do(async ({ helper, placement }) => {
      if (background !== undefined) await this.#emulation.paint(background);
      if (title !== undefined) await evaluate(this.#send, `document.title = ${JSON.stringify(title)}`);
      if (zoom !== undefined) await helper.call(zoomWindow, placement.id, zoom);
    });
  }

  async wantsToStay(): Promise<boolean> {
    if (!this.model.page) return false;
    const wish = evaluate(this.#send, `(${wantsToStay.toString()})()`);
    const answer = withinTime(PATIENCE_WITH_PAGE, wish, () => new Error("late"));
    return (await answer.catch(() => false)) === true;
  }

  destroy(): void {
    this.#do(({ browser, target }) => browser.send("Target.closeTarget", { targetId: target.id }));
  }

  /** Of all pages of the application, with their files. Each makes anew what it needs. */
  async deleteDatabases(): Promise<void> {
    await this.#standing.promise;
    await this.#send("Storage.clearDataForOrigin", {
      origin: this.#around.origin,
      storageTypes: "indexeddb,cache_storage",
    });
  }

  async screenshot(): Promise<Uint8Array> {
    await this.#standing.promise;
    const { data } = await this.#send<{ data: string }>("Page.captureScreenshot", { format: "png" });
    return Buffer.from(data, "base64");
  }

  chooseFiles(question: ChooseQuestion): Promise<string[]> {
    return chooseFiles(question, this.#send);
  }

  /** How large the user has made the pages of the application, by the browser's own keys: all of them at once. */
  async zoom(): Promise<number> {
    const { helper, placement } = await this.#standing.promise;
    return helper.call(zoomOfWindow, placement.id);
  }

  followTheme(): Promise<void> {
    return this.#emulation.follow(this.#around.theme());
  }

  systemReports(windows: readonly SystemWindow[]): void {
    this.#do(async ({ placement }) => {
      const now = windows.find(({ id }) => id === placement.id);
      if (now) await placement.reported(now);
      // Also where the user has brought it up by the system's own list of windows.
      this.#mayBeSeen();
    });
  }

  // What the page does.

  mayLoad(address: string): boolean {
    return this.#navigation.mayLoad(address);
  }

  #happened(method: string, params: Parameters): void {
    switch (method) {
      case "Page.javascriptDialogOpening":
        this.#answerDialog(params as Dialog);
        return;
      case "Page.javascriptDialogClosed":
        this.#question?.resolve();
        return;
      case "Page.windowOpen":
        this.#around.refuses(params["url"] as string, "new-window", this.model);
        return;
      case "Debugger.paused":
        this.#quietly(
          answerStandstill(
            params,
            this.#send,
            (wantsToStay) => this.#mayUnload(wantsToStay),
            (path) => this.model.fileGiven(path),
            this.#hearStack,
          ),
        );
        this.#hearStack = undefined;
        return;
      default:
        this.#navigation.happened(method, params);
        this.#channel?.happened(method, params);
        this.frames.happened(method, params);
    }
  }

  #mayUnload(wantsToStay: boolean): boolean {
    const question = Promise.withResolvers<void>();
    // Before anybody hears of the close and may want the window elsewhere.
    this.#question = question;
    const may = this.#navigation.mayUnload(wantsToStay);
    if (may) question.resolve();
    else setTimeout(question.resolve, PATIENCE_WITH_QUESTION);
    return may;
  }

  /** The browser asks once more when the host has refused an unload. Nobody answers it without a display. */
  #answerDialog({ type, hasBrowserHandler }: Dialog): void {
    if (type !== "beforeunload" && hasBrowserHandler) return;
    this.#quietly(this.#send("Page.handleJavaScriptDialog", { accept: false }));
  }

  // Tools.

  #mayBeSeen(): void {
    if (!this.#isToCome || !this.model.state.visible) return;
    this.#isToCome = false;
    this.#do(() => this.#emulation.beAsItIs());
  }

  #do(run: (standing: Standing) => Promise<unknown>): void {
    this.#quietly(this.#standing.promise.then(run));
  }

  /** The page or the whole browser may be gone in the meantime; their end is reported by itself. */
  #quietly(work: Promise<unknown>): void {
    work.catch((error: unknown) => {
      if (!this.model.closed) this.#around.log("info", "[shell] a window didn't follow", error);
    });
  }
}
