import { createHash } from "node:crypto";
import type { Session, Sessions } from "../sessions.ts";
import type { Log } from "../shell.ts";
import type { Browser, NewTarget } from "./browser.ts";
import { SessionOfBrowser, type OpenPage } from "./foreign-session.ts";
import { UnseenBrowsers } from "./unseen-browsers.ts";

/** Pages that aren't the application's own, each in a session whose storage the application's pages don't share. */
export class ForeignSessions implements Sessions {
  readonly kept?: (name: string) => Promise<Session>;
  readonly unseen: (name: string) => Promise<Session>;
  readonly forgetUnseen: (name: string) => Promise<void>;
  readonly #browser: () => Promise<Browser>;
  readonly #log: Log;
  readonly #sessions = new Set<SessionOfBrowser>();

  /** `openInProfile` opens a page in a second profile of the running browser, where that is possible. */
  constructor(
    browser: () => Promise<Browser>,
    openInProfile: ((profile: string, address: string) => Promise<void>) | undefined,
    unseen: UnseenBrowsers,
    log: Log,
  ) {
    this.unseen = unseen.session;
    this.forgetUnseen = unseen.forget;
    this.#browser = browser;
    this.#log = log;
    if (openInProfile) {
      this.kept = async (name) => {
        // The name becomes a folder.
        const profile = `Session ${createHash("sha256").update(name).digest("hex").slice(0, 32)}`;
        return this.#add(
          new SessionOfBrowser(
            undefined,
            (address) => openInProfile(profile, address),
            async () => {},
            log,
          ),
        );
      };
    }
  }

  async temporary(): Promise<Session> {
    const browser = await this.#browser();
    const { browserContextId } = await browser.send<{ browserContextId: string }>("Target.createBrowserContext", {
      disposeOnDetach: true,
    });
    const open: OpenPage = (url, size) =>
      browser.send("Target.createTarget", { url, browserContextId, newWindow: true, ...size });
    const session = new SessionOfBrowser(
      browserContextId,
      open,
      async () => {
        await browser.send("Target.disposeBrowserContext", { browserContextId });
        this.#sessions.delete(session);
      },
      this.#log,
    );
    return this.#add(session);
  }

  /** Takes a page that appeared when it belongs to one of the sessions. */
  takes(browser: Browser, target: NewTarget): boolean {
    for (const session of this.#sessions) if (session.takes(browser, target)) return true;
    return false;
  }

  /** Whether the target belongs to a session. */
  isOfOne({ context }: NewTarget): boolean {
    return [...this.#sessions].some((session) => session.context !== undefined && session.context === context);
  }

  mayLoad(address: string, frame: string): boolean | Promise<boolean> {
    for (const session of this.#sessions) if (session.has(frame)) return session.allows(address);
    return true;
  }

  gone(target: string): void {
    for (const session of this.#sessions) session.gone(target);
  }

  /** With the browser every session ends. */
  lost(): void {
    for (const session of this.#sessions) session.lost();
    this.#sessions.clear();
  }

  #add(session: SessionOfBrowser): Session {
    this.#sessions.add(session);
    return session;
  }
}
