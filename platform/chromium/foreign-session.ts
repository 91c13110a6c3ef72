import type { Filter, ForeignPage, Session } from "../sessions.ts";
import type { Log, Size } from "../shell.ts";
import type { Browser, NewTarget } from "./browser.ts";
import { ForeignPageOfBrowser } from "./foreign-page.ts";

export type OpenPage = (address: string, size: Size) => Promise<unknown>;

const PLAIN_SIZE: Size = { width: 900, height: 700 };
const PATIENCE = 15_000;

/** Pages that share cookies and storage. */
export class SessionOfBrowser implements Session {
  context: string | undefined;
  readonly #open: OpenPage;
  readonly #forget: () => Promise<unknown>;
  readonly #log: Log;
  readonly #sharesWorkers: boolean;
  readonly #pages = new Map<string, ForeignPageOfBrowser>();
  #awaited: { address: string; came: (page: ForeignPage) => void }[] = [];
  #allows: Filter = () => true;

  /** `sharesWorkers` lets its pages have workers whose requests none of them can tell. */
  constructor(
    context: string | undefined,
    open: OpenPage,
    forget: () => Promise<unknown>,
    log: Log,
    sharesWorkers = false,
  ) {
    this.#sharesWorkers = sharesWorkers;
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
    const { promise, resolve, reject } = Promise.withResolvers<ForeignPage>();
    const awaited = { address: href, came: resolve };
    const late = setTimeout(() => reject(new Error("the page didn't open")), PATIENCE);
    this.#awaited.push(awaited);
    try {
      const [page] = await Promise.all([promise, this.#open(href, size)]);
      return page;
    } finally {
      clearTimeout(late);
      this.#awaited = this.#awaited.filter((other) => other !== awaited);
    }
  }

  setFilter(allows: Filter): void {
    this.#allows = allows;
  }

  async end(): Promise<void> {
    await Promise.all([...this.#pages.values()].map((page) => page.close().catch(() => {})));
    await this.#forget().catch(() => {});
  }

  allows(address: string, isWithinPage = false, isFromHome = false): boolean | Promise<boolean> {
    return this.#allows(address, isWithinPage, isFromHome);
  }

  /** Whether a page's answer comes from this computer or the network around it. */
  isFromHome(target: string, request: string): boolean {
    return this.#pages.get(target)?.isFromHome(request) ?? false;
  }

  has(target: string): boolean {
    return this.#pages.has(target);
  }

  takes(browser: Browser, target: NewTarget): boolean {
    const awaited = this.#awaited.find(({ address }) => address === target.address);
    // A kept session learns with its first page how the browser calls it.
    if (this.context === undefined && awaited) this.context = target.context;
    if (this.context === undefined || this.context !== target.context) return false;
    if (!awaited) {
      // What a page wants to open it has told already.
      browser.refuse(target).catch(() => {});
      return true;
    }
    this.#awaited = this.#awaited.filter((other) => other !== awaited);
    const page = new ForeignPageOfBrowser(browser, target, this.#log);
    this.#pages.set(target.id, page);
    page.begin(this.#sharesWorkers).then(
      () => awaited.came(page),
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
