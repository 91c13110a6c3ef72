import type { WindowDriver, WindowModel } from "../common/window-model.ts";
import type { Bounds, Size, WindowState } from "../shell.ts";
import type { Browser, NewTarget } from "./browser.ts";
import type { WindowSurroundings } from "./chromium-window.ts";
import { Emulation } from "./emulation.ts";
import { PageChannel } from "./page-channel.ts";
import { evaluate, type PageCommand } from "./page-command.ts";
import { PageFrames } from "./page-frames.ts";

/** What the browser makes of smaller ones. */
const LEAST: Size = { width: 240, height: 52 };

/** The expression by which a page opens the browser's small window that stays above all others. */
export const openOnTopInPage = ({ width, height }: Size): string =>
  `documentPictureInPicture.requestWindow(${JSON.stringify({
    width: Math.max(width, LEAST.width),
    height: Math.max(height, LEAST.height),
    disallowReturnToOpener: true,
  })}).then(() => true)`;

// The part of a page's world that is used below.
type Node = { name: string; value: string };
type Element = {
  tagName: string;
  textContent: string;
  attributes: Iterable<Node>;
  children: Iterable<Element>;
  setAttribute(name: string, value: string): void;
  replaceChildren(...what: Element[]): void;
  querySelectorAll(of: string): Iterable<Element>;
  replaceWith(other: Element): void;
};
type Document = {
  documentElement: Element;
  head: Element;
  body: Element;
  createElement(name: string): Element;
  adoptNode(node: Element): Element;
};
declare const document: Document;
declare const DOMParser: new () => { parseFromString(text: string, type: "text/html"): Document };
declare const fetch: (address: string) => Promise<{ ok: boolean; text(): Promise<string> }>;

/**
 * Such a window can't go anywhere, so it takes over what stands at the address. Scripts run only when they are made
 * anew.
 */
async function becomePage(address: string): Promise<boolean> {
  const answer = await fetch(address);
  if (!answer.ok) return false;
  const page = new DOMParser().parseFromString(await answer.text(), "text/html");
  for (const [ours, theirs] of [
    [document.documentElement, page.documentElement],
    [document.body, page.body],
  ] as const)
    for (const { name, value } of theirs.attributes) ours.setAttribute(name, value);
  document.body.replaceChildren(...[...page.body.children].map((node) => document.adoptNode(node)));
  document.head.replaceChildren(...[...page.head.children].map((node) => document.adoptNode(node)));
  for (const script of document.documentElement.querySelectorAll("script")) {
    const anew = document.createElement("script");
    for (const { name, value } of script.attributes) anew.setAttribute(name, value);
    anew.textContent = script.textContent;
    script.replaceWith(anew);
  }
  return true;
}

/** Drives a small window above all others. The browser closes it with the page that opened it. */
export class OnTopWindow implements WindowDriver {
  readonly model: WindowModel;
  readonly frames: PageFrames;
  readonly #around: WindowSurroundings;
  readonly #address: string;
  readonly #start: unknown;
  readonly #emulation = new Emulation((method, params) => this.#send(method, params));
  readonly #came = Promise.withResolvers<void>();
  #standing: { browser: Browser; target: NewTarget } | undefined;

  constructor(model: WindowModel, around: WindowSurroundings, address: string, start: unknown) {
    this.model = model;
    this.#around = around;
    this.#address = address;
    this.#start = start;
    this.frames = new PageFrames({
      hosts: around.frameHosts,
      log: around.log,
      wantsWindow: () => {},
      isHidden: () => false,
    });
  }

  get target(): string | undefined {
    return this.#standing?.target.id;
  }

  /** Its page has appeared and waits. */
  takes(browser: Browser, target: NewTarget): void {
    this.#standing = { browser, target };
    const channel = new PageChannel(this.model, this.#around, target.id, this.#send);
    channel.address = this.#address;
    browser.listen(target.session, (method, params) => channel.happened(method, params));
    Promise.all([
      this.#send("Page.enable"),
      this.#send("Runtime.enable"),
      this.#emulation.paint(this.model.looks.background),
      this.followTheme(),
      this.#send("Runtime.addBinding", { name: this.#around.binding }),
      this.#send("Page.addScriptToEvaluateOnNewDocument", { source: this.#around.scriptFor(this.#start) }),
      browser.resume(target),
    ]).then(() => this.#came.resolve(), this.#came.reject);
  }

  /** Waits for the page; false when there is none at the address. */
  async shows(): Promise<boolean> {
    await this.#came.promise;
    if (await this.load(this.#address)) {
      this.#move(this.model.state.bounds);
      return true;
    }
    this.destroy();
    return false;
  }

  async load(address: string): Promise<boolean> {
    const shown = await evaluate(this.#send, `(${becomePage.toString()})(${JSON.stringify(address)})`);
    if (shown !== true) return false;
    this.model.loaded(address);
    this.model.painted();
    return true;
  }

  /** Its page lives as long as the window. */
  reload(): void {}

  place({ bounds }: WindowState): void {
    this.#move(bounds);
  }

  followTheme(): Promise<void> {
    return this.#emulation.follow(this.#around.theme());
  }

  focus(): void {
    this.#quietly("Page.bringToFront");
  }

  draw(): void {}

  wantsToStay = async (): Promise<boolean> => false;

  destroy(): void {
    const { browser, target } = this.#standing ?? {};
    browser?.send("Target.closeTarget", { targetId: target?.id }).catch(() => {});
  }

  async screenshot(): Promise<Uint8Array> {
    const { data } = await this.#send<{ data: string }>("Page.captureScreenshot", { format: "png" });
    return Buffer.from(data, "base64");
  }

  readonly #send: PageCommand = (method, params) => {
    if (!this.#standing) return Promise.reject(new Error("the window doesn't stand"));
    const { browser, target } = this.#standing;
    return browser.send(method, params, target.session);
  };

  #quietly(method: string): void {
    this.#send(method).catch(() => {});
  }

  #move({ x, y, width, height }: Bounds): void {
    const { browser, target } = this.#standing ?? {};
    if (!browser) return;
    browser
      .send<{ windowId: number }>("Browser.getWindowForTarget", { targetId: target?.id })
      .then(({ windowId }) =>
        browser.send("Browser.setWindowBounds", { windowId, bounds: { left: x, top: y, width, height } }),
      )
      .catch((error: unknown) => this.#around.log("info", "[shell] a window on top didn't move", error));
  }
}
