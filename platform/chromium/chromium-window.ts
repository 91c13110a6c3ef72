import type { WindowDriver, WindowModel } from "../common/window-model.ts";
import type { ChooseQuestion } from "../services.ts";
import type { WindowLooks, WindowState } from "../shell.ts";
import type { Browser, NewTarget } from "./browser.ts";
import { Emulation } from "./emulation.ts";
import type { Helper } from "./helper.ts";
import { zoomWindow, type SystemWindow } from "./helper-world.ts";
import { chooseFiles } from "./choose-files.ts";
import { PageChannel, type Surroundings } from "./page-channel.ts";
import { wantsToStay } from "./page-script.ts";
import { Placement } from "./placement.ts";
import type { Parameters } from "./protocol.ts";
import { answerStandstill } from "./standstill.ts";

/** A page that hangs can't be asked; its window must close all the same. */
const PATIENCE_WITH_PAGE = 1500;
/** A page that says nothing for this long won't make way for the next by itself. */
const PATIENCE_WITH_OLD_PAGE = 3000;
/** A page that paints nothing is ready all the same. */
const PATIENCE_WITH_PAINT = 1000;

export type WindowSurroundings = Surroundings & {
  /** What runs in every document of a window before the page's own code. */
  scriptFor(start: unknown): string;
  mayNavigate(address: string, window: WindowModel): boolean;
  theme(): "dark" | "light" | "system";
};

type Navigating = { frameId: string; disposition?: string; navigationType?: string };
type Frame = { id: string; url: string; urlFragment?: string; unreachableUrl?: string };
type Dialog = { type: string; hasBrowserHandler: boolean };
/** A window as it stands in one life of the browser. */
type Standing = { browser: Browser; helper: Helper; target: NewTarget; placement: Placement };

/** Drives one window and its page. After the browser was lost the same window stands again in the next one. */
export class ChromiumWindow implements WindowDriver {
  readonly model: WindowModel;
  readonly #around: WindowSurroundings;
  readonly #start: unknown;
  readonly #emulation = new Emulation((method, params) => this.#send(method, params));
  #browser: Browser | undefined;
  #target: NewTarget | undefined;
  #channel: PageChannel | undefined;
  #standing = Promise.withResolvers<Standing>();
  /** The address that the host itself asked for; only a page's own wishes are questioned. */
  #ordered: string | undefined;
  #leaving = false;
  #failed = false;
  #crashed = false;
  /** Set while the host itself ends the page's process. */
  #whenEnded: (() => void) | undefined;
  #hidden = false;
  #arrivals: ((arrived: boolean) => void)[] = [];

  constructor(model: WindowModel, around: WindowSurroundings, address: string, start: unknown) {
    this.model = model;
    this.#around = around;
    this.#start = start;
    this.#ordered = address;
  }

  get target(): string | undefined {
    return this.#target?.id;
  }

  /** The address to show again after the page was lost. */
  get address(): string | undefined {
    return this.#ordered ?? this.#channel?.address;
  }

  // How the window comes to stand.

  /** Its page has appeared and waits. */
  async takes(browser: Browser, target: NewTarget): Promise<void> {
    this.#browser = browser;
    this.#target = target;
    this.#channel = new PageChannel(this.model, this.#around, target.id, (method, params) =>
      this.#send(method, params),
    );
    browser.listen(target.session, (method, params) => this.#happened(method, params));
    this.#hidden = !this.model.state.visible;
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
      this.#hidden ? this.#emulation.seemVisible(state.normalBounds) : undefined,
      browser.resume(target),
    ]);
  }

  stands(browser: Browser, helper: Helper, id: number, asked: SystemWindow["state"]): void {
    if (!this.#target) return;
    const placement = new Placement(this.model, helper, id, asked);
    this.#standing.resolve({ browser, helper, target: this.#target, placement });
  }

  /** The browser is gone and the window with it, until it stands in the next one. */
  lost(): void {
    this.#ordered = this.address;
    this.#standing = Promise.withResolvers();
    this.#target = undefined;
    this.#channel = undefined;
    this.#arrive(false);
    this.model.pageLost("killed");
  }

  /** The system's window was closed. */
  vanished(): void {
    this.#arrive(false);
    this.model.gone();
    // For those who still wait for it to stand.
    this.#standing.promise.catch(() => {});
    this.#standing.reject(new Error("the window is closed"));
  }

  // What the host asks.

  async load(address: string): Promise<boolean> {
    try {
      await this.#standing.promise;
      return await this.#load(address);
    } catch {
      // The window or the whole browser is gone.
      return false;
    }
  }

  async #load(address: string): Promise<boolean> {
    this.#ordered = address;
    const arrived = new Promise<boolean>((resolve) => this.#arrivals.push(resolve));
    if (withoutHash(address) === withoutHash(this.#channel?.address ?? "")) {
      // Navigating there would only move within the document that stands.
      await this.#evaluate(`history.replaceState(null, "", ${JSON.stringify(address)})`);
      await this.#send("Page.reload");
      return arrived;
    }
    const { errorText } = await this.#send<{ errorText?: string }>("Page.navigate", { url: address });
    return errorText === undefined && arrived;
  }

  reload(): void {
    const address = this.address;
    this.#ordered = address;
    this.#do(async () => {
      // Its first page is still on the way. Reloading would take the empty one in its place, for ever.
      if (!this.#channel?.address) return;
      this.#quietly(this.#send("Page.reload"));
      if (this.#crashed || !(await this.#hangs())) return;
      // The next page would have to wait for this one, in the same process.
      await this.#endProcess();
      this.#ordered = address;
      await this.#send("Page.reload");
    });
  }

  async #endProcess(): Promise<void> {
    const { promise: ended, resolve } = Promise.withResolvers<void>();
    this.#whenEnded = resolve;
    // While something is loading the browser refuses.
    this.#quietly(this.#send("Page.stopLoading"));
    // Nobody is left to answer, so only a refusal comes back.
    await Promise.race([ended, this.#send("Page.crash")]).finally(() => (this.#whenEnded = undefined));
  }

  async #hangs(): Promise<boolean> {
    const answers = this.#evaluate("true").catch(() => true);
    return (await inTime(answers, PATIENCE_WITH_OLD_PAGE)) === undefined;
  }

  place(state: WindowState): void {
    // Neither waits for the other: a busy page must not keep its window from moving, nor wishes from their order.
    this.#do(({ placement }) => placement.place(state));
    if (this.#hidden !== state.visible) return;
    this.#hidden = !state.visible;
    this.#do(() => (state.visible ? this.#emulation.beAsItIs() : this.#emulation.seemVisible(state.normalBounds)));
  }

  focus(): void {
    this.#do(async ({ placement }) => {
      await placement.focus();
      // A window that was hidden comes forward without giving its page the keyboard.
      await this.#send("Page.bringToFront");
    });
  }

  draw({ background, title, zoom }: Partial<WindowLooks>): void {
    this.#do(async ({ helper, placement }) => {
      if (background !== undefined) await this.#emulation.paint(background);
      if (title !== undefined) await this.#evaluate(`document.title = ${JSON.stringify(title)}`);
      if (zoom !== undefined) await helper.call(zoomWindow, placement.id, zoom);
    });
  }

  async wantsToStay(): Promise<boolean> {
    if (!this.model.page) return false;
    const asked = this.#evaluate(`(${wantsToStay.toString()})()`).catch(() => false);
    return (await inTime(asked, PATIENCE_WITH_PAGE)) === true;
  }

  destroy(): void {
    this.#do(({ browser, target }) => browser.send("Target.closeTarget", { targetId: target.id }));
  }

  async screenshot(): Promise<Uint8Array> {
    await this.#standing.promise;
    const { data } = await this.#send<{ data: string }>("Page.captureScreenshot", { format: "png" });
    return Buffer.from(data, "base64");
  }

  chooseFiles(question: ChooseQuestion): Promise<string[]> {
    return chooseFiles(question, (method, params) => this.#send(method, params));
  }

  followTheme(): Promise<void> {
    return this.#emulation.follow(this.#around.theme());
  }

  systemReports(windows: readonly SystemWindow[]): void {
    this.#do(async ({ placement }) => {
      const now = windows.find(({ id }) => id === placement.id);
      if (now) await placement.reported(now);
    });
  }

  // What the page does.

  mayLoad(address: string): boolean {
    const ordered = this.#ordered !== undefined && withoutHash(this.#ordered) === withoutHash(address);
    this.#ordered = undefined;
    if (!ordered && !this.#around.mayNavigate(address, this.model)) return false;
    this.model.navigates(address, false);
    return true;
  }

  #happened(method: string, params: Parameters): void {
    switch (method) {
      case "Page.frameRequestedNavigation":
      case "Page.frameStartedNavigating":
        if (this.#isLeaving(params as Navigating)) this.#leaving = true;
        return;
      case "Page.frameStoppedLoading":
        // Also the end of a way that was refused.
        if (params["frameId"] === this.target) this.#leaving = false;
        return;
      case "Page.frameNavigated":
        this.#navigated(params["frame"] as Frame);
        return;
      case "Page.navigatedWithinDocument":
        if (params["frameId"] === this.target) this.#moved(params["url"] as string);
        return;
      case "Page.loadEventFired":
        this.#loaded();
        return;
      case "Page.lifecycleEvent":
        if (params["name"] === "firstContentfulPaint" && params["frameId"] === this.target) this.model.painted();
        return;
      case "Page.javascriptDialogOpening":
        this.#answerDialog(params as Dialog);
        return;
      case "Page.windowOpen":
        this.#around.refuses(params["url"] as string, "new-window", this.model);
        return;
      case "Inspector.targetCrashed":
        this.#crashed = true;
        this.#arrive(false);
        if (this.#whenEnded) this.#whenEnded();
        else this.model.pageLost("crashed");
        return;
      case "Debugger.paused":
        this.#quietly(
          answerStandstill(
            params,
            (command, given) => this.#send(command, given),
            (wantsToStay) => this.#mayUnload(wantsToStay),
          ),
        );
        return;
      default:
        this.#channel?.happened(method, params);
    }
  }

  #isLeaving({ frameId, disposition = "currentTab", navigationType = "" }: Navigating): boolean {
    return frameId === this.target && disposition === "currentTab" && !/samedocument/i.test(navigationType);
  }

  #navigated({ id, url, urlFragment = "", unreachableUrl }: Frame): void {
    if (id !== this.target || !this.#channel) return;
    this.#leaving = false;
    this.#crashed = false;
    this.#failed = unreachableUrl !== undefined;
    this.#channel.address = (unreachableUrl ?? url) + urlFragment;
    if (unreachableUrl === undefined) return;
    this.model.loadFailed(unreachableUrl, "the page can't be reached");
    this.#arrive(false);
  }

  #moved(address: string): void {
    if (this.#channel) this.#channel.address = address;
    this.model.navigates(address, true);
  }

  #loaded(): void {
    if (this.#failed || !this.#channel) return;
    this.model.loaded(this.#channel.address);
    this.#arrive(true);
    setTimeout(() => this.model.painted(), PATIENCE_WITH_PAINT).unref();
  }

  #arrive(arrived: boolean): void {
    for (const resolve of this.#arrivals.splice(0)) resolve(arrived);
  }

  /** The browser asks once more when the host has refused an unload. Nobody answers it without a display. */
  #answerDialog({ type, hasBrowserHandler }: Dialog): void {
    if (type !== "beforeunload" && hasBrowserHandler) return;
    this.#quietly(this.#send("Page.handleJavaScriptDialog", { accept: false }));
  }

  /** An unload that leads nowhere is the user closing the window. */
  #mayUnload(wantsToStay: boolean): boolean {
    const leaving = this.#leaving;
    this.#leaving = false;
    if (!leaving) return this.model.mayClose(wantsToStay);
    // Before the host's own wishes the page was asked already.
    return this.#ordered !== undefined || !wantsToStay || this.model.overridesStay();
  }

  // Tools.

  #do(run: (standing: Standing) => Promise<unknown>): void {
    this.#quietly(this.#standing.promise.then(run));
  }

  /** The page or the whole browser may be gone in the meantime; their end is reported by itself. */
  #quietly(work: Promise<unknown>): void {
    work.catch((error: unknown) => {
      if (!this.model.closed) this.#around.log("info", "[shell] a window didn't follow", error);
    });
  }

  #send<Result = Parameters>(method: string, params: Parameters = {}): Promise<Result> {
    if (!this.#browser || !this.#target) return Promise.reject(new Error("the window doesn't stand"));
    return this.#browser.send<Result>(method, params, this.#target.session);
  }

  async #evaluate(expression: string): Promise<unknown> {
    const { result } = await this.#send<{ result: { value?: unknown } }>("Runtime.evaluate", {
      expression,
      returnByValue: true,
    });
    return result.value;
  }
}

/** Undefined when the answer is late. */
async function inTime<Answer>(answer: Promise<Answer>, patience: number): Promise<Answer | undefined> {
  const late = new Promise<undefined>((resolve) => setTimeout(resolve, patience, undefined).unref());
  return Promise.race([answer, late]);
}

const withoutHash = (address: string): string => address.split("#", 1)[0] ?? "";
