import type { Cookie, ForeignPage } from "../sessions.ts";
import { BoundedMap } from "#shared/bounded-map.ts";
import { Emitter } from "../common/emitter.ts";
import type { Log, Off } from "../shell.ts";
import type { Browser, NewTarget } from "./browser.ts";
import type { Parameters } from "./protocol.ts";

type BrowserCookie = Cookie & { session: boolean; expires: number };

/**
 * What workers of several pages request can't be heard in any of them, so there are none. Pages find out and do without;
 * those in frames that didn't are ended when they appear.
 */
const WITHOUT_WORKERS_OF_SEVERAL_PAGES =
  "delete globalThis.SharedWorker; delete Navigator.prototype.serviceWorker; delete globalThis.ServiceWorkerContainer;";

const MOST_FROM_HOME = 1000;
const HOME = ["Loopback", "Local", "Private"];

type WantsWindow = { url: string; userGesture: boolean };
type Events = { address: string; closed: void; "wants-window": WantsWindow };

export class ForeignPageOfBrowser implements ForeignPage {
  address: string;
  closed = false;
  readonly #browser: Browser;
  readonly #target: NewTarget;
  readonly #events: Emitter<Events>;
  readonly #protocolEvents: Emitter<Record<string, Parameters>>;
  /** Requests whose answer came from this computer or the network around it. */
  readonly #fromHome = new BoundedMap<unknown, true>(MOST_FROM_HOME);

  constructor(browser: Browser, target: NewTarget, log: Log) {
    this.#events = new Emitter(log);
    this.#protocolEvents = new Emitter(log);
    this.#browser = browser;
    this.#target = target;
    this.address = target.address;
    browser.listen(target.session, (method, params) => this.#happened(method, params));
  }

  async begin(sharesWorkers: boolean): Promise<void> {
    const source = sharesWorkers ? "" : WITHOUT_WORKERS_OF_SEVERAL_PAGES;
    await Promise.all([
      this.command("Page.enable"),
      // Only to hear of answers; nobody reads them there.
      sharesWorkers && this.command("Network.enable", { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }),
      this.command("Page.addScriptToEvaluateOnNewDocument", { source }),
      this.#browser.resume(this.#target),
    ]);
  }

  async cookies(): Promise<Cookie[]> {
    const { cookies } = await this.command<{ cookies: BrowserCookie[] }>("Network.getAllCookies");
    return cookies.map(({ name, value, domain, path, secure, httpOnly, session, expires }) => {
      const cookie: Cookie = { name, value, domain, path, secure, httpOnly };
      return session ? cookie : { ...cookie, expires };
    });
  }

  async setCookies(cookies: readonly Cookie[]): Promise<void> {
    await this.command("Network.setCookies", { cookies });
  }

  readonly isFromHome = (request: string): boolean => this.#fromHome.has(request);

  onAddress(listener: (address: string) => void): Off {
    return this.#events.on("address", listener);
  }

  onClosed(listener: () => void): Off {
    return this.#events.on("closed", listener);
  }

  on(event: string, listener: (parameters: Parameters) => void): Off {
    return this.#protocolEvents.on(event, listener);
  }

  onWantsWindow(listener: (address: string, byUser: boolean) => void): Off {
    return this.#events.on("wants-window", ({ url, userGesture }) => listener(url, userGesture));
  }

  async screenshot(): Promise<Uint8Array> {
    const { data } = await this.command<{ data: string }>("Page.captureScreenshot", { format: "png" });
    return Buffer.from(data, "base64");
  }

  command<Result = unknown>(method: string, parameters?: Parameters): Promise<Result> {
    return this.#browser.send<Result>(method, parameters, this.#target.session);
  }

  async close(): Promise<void> {
    if (!this.closed) await this.#browser.send("Target.closeTarget", { targetId: this.#target.id });
  }

  gone(): void {
    if (this.closed) return;
    this.closed = true;
    this.#events.emit("closed", undefined);
  }

  #happened(method: string, params: Parameters): void {
    const frame = params["frame"] as { id: string; url: string } | undefined;
    if (method === "Page.frameNavigated" && frame?.id === this.#target.id) this.#moved(frame.url);
    else if (method === "Page.navigatedWithinDocument" && params["frameId"] === this.#target.id) {
      this.#moved(params["url"] as string);
    } else if (method === "Network.responseReceivedExtraInfo") {
      if (HOME.includes(params["resourceIPAddressSpace"] as string)) this.#fromHome.set(params["requestId"], true);
    } else if (method === "Page.windowOpen") this.#events.emit("wants-window", params as WantsWindow);
    this.#protocolEvents.emit(method, params);
  }

  #moved(address: string): void {
    this.address = address;
    this.#events.emit("address", address);
  }
}
