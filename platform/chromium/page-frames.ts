import { waitAtMost } from "#shared/within-time.ts";
import { Emitter } from "../common/emitter.ts";
import type { Frames, FrameLoss, Log, Off } from "../shell.ts";
import type { Browser } from "./browser.ts";
import type { FrameHosts } from "./frame-hosts.ts";
import { pictureOfFrame } from "./frame-picture.ts";
import type { Parameters } from "./protocol.ts";

const LOOK_EVERY = 3000;
/** A program that computes this long without a break seems dead to whoever presses its buttons. */
const PATIENCE_WITH_FRAME = 5000;
/** A window that draws nothing has no picture. */
const PATIENCE_WITH_PICTURE = 3000;

type Begun = { origin: string; source: string };
type FrameTarget = {
  session: string;
  /** The frame that holds this one, if that isn't the page itself. */
  within: FrameTarget | undefined;
  id: string;
  address: string;
  scripts: Map<Begun, Promise<string>>;
  hangs: boolean;
  /** The user has pressed something here, and no window has been opened for it yet. Counted where no frame is around it. */
  isPressed: boolean;
};
type Attached = { sessionId: string; targetInfo: { targetId: string; url: string; type: string } };
type Navigated = { frame: { id: string; url: string } };
type Requested = { url: string; disposition: string };
type Lost = { address: string; reason: FrameLoss };
type Surroundings = {
  hosts: FrameHosts;
  log: Log;
  /** A user has clicked on a link in a frame that leads to a new window. */
  wantsWindow(address: string): void;
  isHidden(): boolean;
};

/** The frames of foreign origins in one window's page, through all lives of the browser. */
export class PageFrames implements Frames {
  readonly #around: Surroundings;
  readonly #events: Emitter<{ lost: Lost }>;
  readonly #begun = new Set<Begun>();
  readonly #targets = new Map<string, FrameTarget>();
  #page: { browser: Browser; session: string } | undefined;
  #watches = false;
  #looks: NodeJS.Timeout | undefined;

  constructor(around: Surroundings) {
    this.#around = around;
    this.#events = new Emitter(around.log);
  }

  begin(origin: string, script: string): Off {
    const begun: Begun = { origin, source: onlyWithin(origin, script) };
    this.#begun.add(begun);
    const off = this.#around.hosts.begin(origin);
    if (this.#page) this.#around.hosts.denyNetworks(this.#page.browser, origin);
    this.#watch();
    for (const target of this.#targets.values()) this.#give(target, begun);
    return () => {
      off();
      this.#begun.delete(begun);
      for (const target of this.#targets.values()) this.#take(target, begun);
    };
  }

  run(origin: string, script: string): void {
    for (const target of this.#targets.values()) {
      for (let one: FrameTarget | undefined = target; one; one = one.within) {
        if (URL.parse(one.address)?.origin !== origin) continue;
        this.#send("Runtime.evaluate", { expression: script }, target.session);
        break;
      }
    }
  }

  async picture(address: string, width: number): Promise<Uint8Array | undefined> {
    const frame = this.#ofOrigin(URL.parse(address)?.origin);
    const { browser, session } = this.#page ?? {};
    // A page that is yet to be seen is made to see another size, and would keep it if it were shown meanwhile.
    if (!frame || !browser || this.#around.isHidden()) return undefined;
    const taken = pictureOfFrame((method, params) => browser.send(method, params, session), frame.id, width);
    return waitAtMost(PATIENCE_WITH_PICTURE, taken).catch(() => undefined);
  }

  onLost(listener: (address: string, reason: FrameLoss) => void): Off {
    return this.#events.on("lost", ({ address, reason }) => listener(address, reason));
  }

  // What the window tells.

  pageStands(browser: Browser, session: string): void {
    this.#page = { browser, session };
    this.#watches = false;
    for (const { origin } of this.#begun) this.#around.hosts.denyNetworks(browser, origin);
    this.#watch();
  }

  pageGone(): void {
    this.#page = undefined;
    this.#targets.clear();
    clearInterval(this.#looks);
    this.#looks = undefined;
  }

  /** Events of the page, and of the frames within its frames. */
  happened(method: string, params: Parameters, within?: FrameTarget): void {
    if (method === "Target.attachedToTarget") this.#appeared(params as Attached, within);
    else if (method === "Target.detachedFromTarget") this.#targets.delete(params["sessionId"] as string);
  }

  /** Most windows never have such a frame, and small frames of their own shouldn't wait for the host. */
  #watch(): void {
    if (!this.#page || this.#watches || !this.#begun.size) return;
    this.#watches = true;
    this.#send("Target.setAutoAttach", AUTO_ATTACH, this.#page.session);
    this.#looks = setInterval(() => this.#lookAtAll(), LOOK_EVERY).unref();
  }

  #appeared({ sessionId: session, targetInfo }: Attached, within: FrameTarget | undefined): void {
    const { browser } = this.#page ?? {};
    if (!browser) return;
    if (targetInfo.type === "worker") {
      this.#send("Runtime.runIfWaitingForDebugger", {}, session);
      return;
    }
    const target: FrameTarget = {
      session,
      within,
      id: targetInfo.targetId,
      address: targetInfo.url,
      scripts: new Map(),
      hangs: false,
      isPressed: false,
    };
    this.#targets.set(session, target);
    browser.listen(session, (method, params) => this.#happenedIn(target, method, params));
    this.#send("Page.enable", {}, session);
    this.#send("Inspector.enable", {}, session);
    const told = { source: TELL_PRESSES, worldName: PRESSED, runImmediately: true };
    this.#send("Page.addScriptToEvaluateOnNewDocument", told, session);
    this.#hearPresses(session);
    for (const begun of this.#begun) this.#give(target, begun);
    this.#send("Target.setAutoAttach", AUTO_ATTACH, session);
    this.#send("Runtime.runIfWaitingForDebugger", {}, session);
  }

  #happenedIn(target: FrameTarget, method: string, params: Parameters): void {
    if (method === "Page.frameNavigated") {
      const { id, url } = (params as Navigated).frame;
      if (id === target.id) target.address = url;
      this.#hearPresses(target.session);
    } else if (method === "Runtime.bindingCalled") {
      if (params["name"] === PRESSED) outermost(target).isPressed = true;
    } else if (method === "Page.windowOpen") {
      if (params["userGesture"] !== true || !this.#mayLead(target)) return;
      const address = params["url"] as string;
      if (isElsewhere(address, target)) this.#wantsWindow(address, target);
      else
        this.#send("Runtime.evaluate", { expression: `location.assign(${JSON.stringify(address)})` }, target.session);
    } else if (method === "Page.frameRequestedNavigation") {
      const { url, disposition } = params as Requested;
      // With the middle button, or with a key held.
      if (["newTab", "newWindow"].includes(disposition) && this.#mayLead(target) && isElsewhere(url, target))
        this.#wantsWindow(url, target);
    } else if (method === "Inspector.targetCrashed") this.#lost(target, "crashed");
    else this.happened(method, params, target);
  }

  /** Only worlds that stand already are reached, unless the host wants to hear of all that frames write into their consoles. */
  #hearPresses(session: string): void {
    this.#send("Runtime.removeBinding", { name: PRESSED }, session);
    this.#send("Runtime.addBinding", { name: PRESSED, executionContextName: PRESSED }, session);
  }

  /** What our pages draw of replies and files leads nowhere: an address could carry away what is written there. */
  #mayLead(target: FrameTarget): boolean {
    return this.#around.hosts.isOfOthers(outermost(target).address);
  }

  /** Nothing opens in the frame, so the browser counts no press as used, and would let it open thousands for one. */
  #wantsWindow(address: string, target: FrameTarget): void {
    const { isPressed } = outermost(target);
    outermost(target).isPressed = false;
    if (isPressed) this.#around.wantsWindow(address);
  }

  #lost({ address }: FrameTarget, reason: FrameLoss): void {
    this.#events.emit("lost", { address, reason });
  }

  #lookAtAll(): void {
    for (const target of this.#targets.values()) {
      const { origin } = URL.parse(target.address) ?? {};
      if (!target.hangs && [...this.#begun].some((begun) => begun.origin === origin)) void this.#lookAt(target);
    }
  }

  async #lookAt(target: FrameTarget): Promise<void> {
    const answer = this.#page?.browser.send("Runtime.evaluate", { expression: "1" }, target.session);
    if (!answer) return;
    const stands = () => this.#targets.get(target.session) === target;
    const late = setTimeout(() => {
      if (!stands()) return;
      target.hangs = true;
      this.#lost(target, "hangs");
    }, PATIENCE_WITH_FRAME).unref();
    await answer.catch(() => {});
    clearTimeout(late);
    if (!target.hangs || !stands()) return;
    target.hangs = false;
    this.#lost(target, "answers-again");
  }

  #give(target: FrameTarget, begun: Begun): void {
    const given = this.#page?.browser.send<{ identifier: string }>(
      "Page.addScriptToEvaluateOnNewDocument",
      { source: begun.source },
      target.session,
    );
    if (!given) return;
    const identifier = given.then(({ identifier }) => identifier);
    identifier.catch(() => {});
    target.scripts.set(begun, identifier);
  }

  #take({ scripts, session }: FrameTarget, begun: Begun): void {
    const given = scripts.get(begun);
    scripts.delete(begun);
    given?.then(
      (identifier) => this.#send("Page.removeScriptToEvaluateOnNewDocument", { identifier }, session),
      () => {},
    );
  }

  #ofOrigin(origin: string | undefined): FrameTarget | undefined {
    return [...this.#targets.values()].find(({ address }) => URL.parse(address)?.origin === origin);
  }

  /** The frame or the whole browser may be gone by now. */
  #send(method: string, params: Parameters, session: string): void {
    this.#page?.browser.send(method, params, session).catch(() => {});
  }
}

const outermost = (target: FrameTarget): FrameTarget => (target.within ? outermost(target.within) : target);

/** The world in which presses are heard, out of reach for the frame's own scripts, and the function that tells of them. */
const PRESSED = "morvanePressed";
const TELL_PRESSES = `(${tellPresses.toString()})(globalThis, () => ${PRESSED}(""));`;

type Press = { type: string; isTrusted: boolean; repeat?: boolean };
type World = { addEventListener(name: string, listener: (press: Press) => void, capture: boolean): void };

/** It travels as text. */
function tellPresses(world: World, tell: () => void): void {
  let isTold = false;
  const hear = ({ type, isTrusted, repeat }: Press) => {
    if (!isTrusted || repeat) return;
    // Screen readers click without pressing anything.
    if (type !== "click" || !isTold) tell();
    isTold = type !== "click";
  };
  for (const name of ["pointerdown", "keydown", "click"]) world.addEventListener(name, hear, true);
}

/** No other place can show a page of the frame's own. */
const isElsewhere = (address: string, { address: shown }: FrameTarget): boolean =>
  URL.parse(address)?.origin !== URL.parse(shown)?.origin;

/** Where frames wait at their start workers do, too. One that nobody hears of would never begin. */
const AUTO_ATTACH = {
  autoAttach: true,
  waitForDebuggerOnStart: true,
  flatten: true,
  filter: [{ type: "iframe" }, { type: "worker" }],
};

/**
 * Frames have the right that our page has here, and taken from them it would end for our page, too. So they find what they
 * would find where the user has said no: many programs ask before they do what they are for. It travels as text.
 */
function refuseNotifications(): void {
  class Notification extends EventTarget {
    static get permission(): string {
      return "denied";
    }
    static requestPermission(hear?: (answer: string) => void): Promise<string> {
      hear?.("denied");
      return Promise.resolve("denied");
    }
    constructor() {
      super();
      setTimeout(() => this.dispatchEvent(new Event("error")));
    }
    close(): void {}
  }
  const page = globalThis as { Notification?: unknown; ServiceWorkerRegistration?: { prototype: object } };
  page.Notification = Notification;
  const showNotification = () => Promise.reject(new TypeError("notifications aren't allowed here"));
  Object.assign(page.ServiceWorkerRegistration?.prototype ?? {}, { showNotification });
}

/** A frame knows whose frames it is within, but not always where it will go, so the script decides by itself. */
const onlyWithin = (origin: string, script: string): string =>
  `if ([location.origin, ...location.ancestorOrigins].includes(${JSON.stringify(origin)})) { (${refuseNotifications.toString()})(); ${script}\n}`;
