import { createHash } from "node:crypto";
import type { ForeignPage, Session, Sessions } from "../sessions.ts";
import type { Log, Size } from "../shell.ts";
import type { Browser, NewTarget } from "./browser.ts";
import { ForeignPageOfBrowser } from "./foreign-page.ts";

type OpenPage = (address: string, size: Size) => Promise<unknown>;

const PLAIN_SIZE: Size = { width: 900, height: 700 };
const PATIENCE = 15_000;

/** Pages that aren't the application's own, each in a session whose storage the application's pages don't share. */
export class ForeignSessions implements Sessions {
  readonly kept?: (name: string) => Promise<Session>;
  readonly #browser: () => Promise<Browser>;
  readonly #log: Log;
  readonly #sessions = new Set<SessionOfBrowser>();

  /** `openInProfile` opens a page in a second profile of the running browser, where that is possible. */
  constructor(
    browser: () => Promise<Browser>,
    openInProfile: ((profile: string, address: string) => Promise<void>) | undefined,
    log: Log,
  ) {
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

  mayLoad(address: string, frame: string): boolean {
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

class SessionOfBrowser implements Session {
  context: string | undefined;
  readonly #open: OpenPage;
  readonly #forget: () => Promise<unknown>;
  readonly #log: Log;
  readonly #pages = new Map<string, ForeignPageOfBrowser>();
  readonly #awaited = new Map<string, (page: ForeignPage) => void>();
  #allows: (address: string) => boolean = () => true;

  constructor(context: string | undefined, open: OpenPage, forget: () => Promise<unknown>, log: Log) {
    this.#log = log;
    this.context = context;
    this.#open = open;
    this.#forget = forget;
  }

  get pages(): readonly ForeignPage[] {
    return [...this.#pages.values()];
  }

  async open(address: string, size = PLAIN_SIZE): Promise<ForeignPage> {
    const { href } = new URL(address);
    const came = Promise.withResolvers<ForeignPage>();
    const late = setTimeout(() => came.reject(new Error("the page didn't open")), PATIENCE);
    this.#awaited.set(href, came.resolve);
    try {
      const [page] = await Promise.all([came.promise, this.#open(href, size)]);
      return page;
    } finally {
      clearTimeout(late);
      this.#awaited.delete(href);
    }
  }

  setFilter(allows: (address: string) => boolean): void {
    this.#allows = allows;
  }

  async end(): Promise<void> {
    await Promise.all([...this.#pages.values()].map((page) => page.close().catch(() => {})));
    await this.#forget().catch(() => {});
  }

  allows(address: string): boolean {
    return this.#allows(address);
  }

  has(target: string): boolean {
    return this.#pages.has(target);
  }

  takes(browser: Browser, target: NewTarget): boolean {
    const awaited = this.#awaited.get(target.address);
    // A kept session learns with its first page how the browser calls it.
    if (this.context === undefined && awaited) this.context = target.context;
    if (this.context === undefined || this.context !== target.context) return false;
    if (!awaited) {
      // What a page wants to open it has told already.
      browser.refuse(target).catch(() => {});
      return true;
    }
    const page = new ForeignPageOfBrowser(browser, target, this.#log);
    this.#pages.set(target.id, page);
    page.begin().then(
      () => awaited(page),
      () => {},
    );
    return true;
  }

  gone(target: string): void {
    this.#pages.get(target)?.gone();
    this.#pages.delete(target);
  }

  lost(): void {
    for (const page of this.#pages.values()) page.gone();
    this.#pages.clear();
  }
}
