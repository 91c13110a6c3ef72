import type { Off } from "../shell.ts";
import type { Browser } from "./browser.ts";

/** Else frames inherit what our pages may, and reach every service of this computer and its network. */
const NETWORKS = ["loopback-network", "local-network"];

/** The names of `ShellOptions.hosts`, and which origins below them may load. */
export class FrameHosts {
  readonly #ours: string;
  readonly #patterns: readonly RegExp[];
  readonly #begun = new Map<string, number>();
  readonly #denied = new WeakMap<Browser, Set<string>>();

  constructor(ours: string, hosts: Readonly<Record<string, string>>) {
    this.#ours = ours;
    this.#patterns = Object.keys(hosts).map(
      (name) => new RegExp(`^${name.replaceAll(".", String.raw`\.`).replaceAll("*", ".+")}$`),
    );
  }

  /**
   * Whether a frame may load this. Of `hosts` only what somebody has begun with; and what programs within our pages load
   * from elsewhere may reach no more than they do.
   */
  mayLoad(address: string, browser: Browser | undefined): boolean {
    const { origin = "null", hostname = "" } = URL.parse(address) ?? {};
    if (!this.#begun.has(origin) && this.#patterns.some((pattern) => pattern.test(hostname))) return false;
    if (browser && this.isOfOthers(address)) this.denyNetworks(browser, origin);
    return true;
  }

  /** Whether a page has come from elsewhere, and not out of one of ours. */
  isOfOthers(address: string): boolean {
    const { origin = "null" } = URL.parse(address) ?? {};
    return origin !== "null" && origin !== this.#ours;
  }

  begin(origin: string): Off {
    this.#begun.set(origin, (this.#begun.get(origin) ?? 0) + 1);
    let stands = true;
    return () => {
      const left = (this.#begun.get(origin) ?? 0) - 1;
      if (!stands) return;
      stands = false;
      if (left > 0) this.#begun.set(origin, left);
      else this.#begun.delete(origin);
    };
  }

  /** The browser takes commands in their order, so this holds before the page can hear that its frame may load. */
  denyNetworks(browser: Browser, origin: string): void {
    const denied = this.#denied.get(browser) ?? new Set();
    this.#denied.set(browser, denied);
    if (denied.has(origin)) return;
    denied.add(origin);
    for (const name of NETWORKS) {
      browser
        .send("Browser.setPermission", {
          permission: { name },
          setting: "denied",
          origin: this.#ours,
          embeddedOrigin: origin,
        })
        .catch(() => {});
    }
  }
}
