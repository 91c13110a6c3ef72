import { createHash } from "node:crypto";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { Session } from "../sessions.ts";
import type { Log } from "../shell.ts";
import { Browser } from "./browser.ts";
import { SessionOfBrowser } from "./foreign-session.ts";
import type { BrowserLaunch } from "./launch.ts";

/** Browsers without windows, one for each name, each with a profile of its own. */
export class UnseenBrowsers {
  readonly #launch: BrowserLaunch;
  readonly #folder: string;
  readonly #userAgent: () => Promise<string>;
  readonly #log: Log;
  readonly #running = new Map<string, Promise<{ browser: Browser; session: Session }>>();
  #ends = false;

  constructor(launch: BrowserLaunch, folder: string, userAgent: () => Promise<string>, log: Log) {
    this.#launch = launch;
    this.#folder = folder;
    this.#userAgent = userAgent;
    this.#log = log;
  }

  readonly session = async (name: string): Promise<Session> => {
    if (this.#ends) throw new Error("the application ends");
    // The name becomes a folder.
    const key = createHash("sha256").update(name).digest("hex").slice(0, 32);
    const running = this.#running.get(key) ?? this.#begin(key);
    this.#running.set(key, running);
    return (await running).session;
  };

  /** Lets them write what they still hold. */
  async end(): Promise<void> {
    this.#ends = true;
    const running = await Promise.allSettled(this.#running.values());
    await Promise.all(running.map(async (one) => one.status === "fulfilled" && one.value.browser.end()));
  }

  async #begin(key: string): Promise<{ browser: Browser; session: Session }> {
    try {
      const profile = join(this.#folder, key);
      mkdirSync(profile, { recursive: true });
      const browser = await Browser.start(
        {
          ...this.#launch,
          profile,
          headless: true,
          debugging: undefined,
          pages: undefined,
          hosts: {},
          userAgent: (await this.#userAgent()).replace("HeadlessChrome", "Chrome"),
        },
        {
          appeared: (target) => {
            if (target.type === "page" && session.takes(browser, target)) return;
            const decision = target.type === "page" ? browser.refuse(target) : browser.resume(target);
            decision.catch(() => {});
          },
          gone: (target) => session.gone(target),
          mayLoad: (address, frame) => !session.has(frame) || session.allows(address),
          happened: () => {},
        },
      );
      const session = new SessionOfBrowser(
        undefined,
        (url, size) => browser.send("Target.createTarget", { url, newWindow: true, ...size }),
        () => browser.end(),
        this.#log,
        true,
      );
      void browser.ended.finally(() => {
        this.#running.delete(key);
        session.lost();
      });
      await Promise.all([
        browser.watch(),
        // Nobody is there to be asked.
        browser.send("Browser.grantPermissions", { permissions: [] }),
        browser.send("Browser.setDownloadBehavior", { behavior: "deny" }),
      ]);
      return { browser, session };
    } catch (error) {
      this.#running.delete(key);
      throw error;
    }
  }
}
