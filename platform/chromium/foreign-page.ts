import type { Cookie, ForeignPage } from "../sessions.ts";
import type { Off } from "../shell.ts";
import type { Browser, NewTarget } from "./browser.ts";
import type { Parameters } from "./protocol.ts";

type BrowserCookie = Cookie & { session: boolean; expires: number };

export class ForeignPageOfBrowser implements ForeignPage {
  address: string;
  closed = false;
  readonly #browser: Browser;
  readonly #target: NewTarget;
  readonly #addressListeners = new Set<(address: string) => void>();
  readonly #closedListeners = new Set<() => void>();

  constructor(browser: Browser, target: NewTarget) {
    this.#browser = browser;
    this.#target = target;
    this.address = target.address;
    browser.listen(target.session, (method, params) => this.#happened(method, params));
  }

  async begin(): Promise<void> {
    await Promise.all([this.command("Page.enable"), this.#browser.resume(this.#target)]);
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

  onAddress(listener: (address: string) => void): Off {
    this.#addressListeners.add(listener);
    return () => void this.#addressListeners.delete(listener);
  }

  onClosed(listener: () => void): Off {
    this.#closedListeners.add(listener);
    return () => void this.#closedListeners.delete(listener);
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
    for (const listener of this.#closedListeners) listener();
  }

  #happened(method: string, params: Parameters): void {
    const frame = params["frame"] as { id: string; url: string } | undefined;
    if (method === "Page.frameNavigated" && frame?.id === this.#target.id) this.#moved(frame.url);
    else if (method === "Page.navigatedWithinDocument" && params["frameId"] === this.#target.id) {
      this.#moved(params["url"] as string);
    }
  }

  #moved(address: string): void {
    this.address = address;
    for (const listener of this.#addressListeners) listener(address);
  }
}
