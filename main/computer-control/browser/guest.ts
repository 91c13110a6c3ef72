import { Listeners } from "#shared/listeners.ts";
import type { ForeignPage } from "#platform/sessions.ts";
import type { Off } from "#platform/shell.ts";
import type { GuestState } from "#shared/pc-node.ts";
import { isRecord } from "#shared/readers.ts";
import { waitAtMost, withinTime } from "#shared/within-time.ts";
import { Refusal } from "../answers.ts";
import type { References } from "./accessibility.ts";

type Parameters = Record<string, unknown>;
type History = { currentIndex: number; entries: { id: number; url: string; title: string }[] };
type Metrics = { cssContentSize?: { width: number } };

/** How long a page that has run out of time gets for each step of its recovery. */
const RECOVERY_MS = 1000;
/** The agent's hand waits until the user's has been still for so long. */
const USER_PAUSE_MS = 1200;

export const isWebAddress = (address: string): boolean =>
  URL.canParse(address) && ["http:", "https:"].includes(new URL(address).protocol);

/** Ends with the command for which it was made. */
export type Standing = AbortSignal;

/** A page of the unseen browser in which one agent session works. */
export class Guest {
  readonly page: ForeignPage;
  readonly number: number;
  /** Names of things in the page as it was last described; empty after every navigation. */
  references: References = new Map();
  loading = false;
  /** The document on show, and the last one that was loaded whole. */
  document = "";
  loaded = "";
  /** The last documents that came, the newest last. */
  documents: readonly string[] = [];
  /** Counts all navigations, those within a document, too. */
  moves = 0;
  /** What the browser says when a page couldn't be loaded. */
  failure: string | undefined;
  #userAt = -Infinity;
  readonly #listeners = new Listeners();
  readonly #begun: Promise<void>;
  #frame: string | undefined;
  #recovery: Promise<void> = Promise.resolve();

  constructor(page: ForeignPage, number: number) {
    this.page = page;
    this.number = number;
    page.on("Page.frameStartedLoading", ({ frameId }) => this.#ofMain(frameId, () => (this.loading = true)));
    page.on("Page.frameStoppedLoading", ({ frameId }) => this.#ofMain(frameId, () => (this.loading = false)));
    page.on("Page.frameStartedNavigating", ({ frameId }) => this.#ofMain(frameId, () => (this.references = new Map())));
    page.on("Page.navigatedWithinDocument", ({ frameId }) =>
      this.#ofMain(frameId, () => {
        this.references = new Map();
        this.moves++;
      }),
    );
    page.on("Page.lifecycleEvent", ({ frameId, loaderId, name }) => {
      if (name === "load") this.#ofMain(frameId, () => (this.loaded = String(loaderId)));
    });
    page.on("Page.frameNavigated", ({ frame }) => {
      if (!isRecord(frame) || frame["parentId"] !== undefined) return;
      this.references = new Map();
      this.document = String(frame["loaderId"]);
      this.documents = [...this.documents.slice(-20), this.document];
      this.failure = typeof frame["unreachableUrl"] === "string" ? "the page can't be reached" : undefined;
      this.moves++;
      this.#changed();
    });
    // Nobody sees what a page asks, and it stands still until there is an answer.
    page.on("Page.javascriptDialogOpening", ({ type }) => {
      page.command("Page.handleJavaScriptDialog", { accept: type === "beforeunload" }).catch(() => {});
    });
    page.onWantsWindow((address) => {
      if (isWebAddress(address)) page.command("Page.navigate", { url: address }).catch(() => {});
    });
    this.#begun = this.#begin();
    this.#begun.catch(() => {});
  }

  /** Fails when the page can't be steered. */
  async ready(): Promise<void> {
    await this.#begun;
  }

  /** Hears that the page loads, has loaded or went elsewhere. */
  onChanged(listener: () => void): Off {
    return this.#listeners.add(listener);
  }

  /** One step of a command. It doesn't begin once the command is over, and nobody waits for it any longer. */
  async step<Result = Parameters>(standing: Standing, method: string, parameters?: Parameters): Promise<Result> {
    return (await unlessOver(standing, () => this.page.command(method, parameters))) as Result;
  }

  /** Waits until this holds for the page. */
  async until(standing: Standing, holds: () => boolean): Promise<void> {
    if (holds()) return;
    const { promise, resolve } = Promise.withResolvers<void>();
    const off = this.onChanged(() => holds() && resolve());
    try {
      await unlessOver(standing, () => promise);
    } finally {
      off();
    }
  }

  userActs(): void {
    this.#userAt = performance.now();
  }

  /** While the user types or points, the agent doesn't: its next step would take the focus away. */
  async untilUserRests(standing: Standing): Promise<void> {
    for (;;) {
      const left = this.#userAt + USER_PAUSE_MS - performance.now();
      if (left <= 0) return;
      const { promise, resolve } = Promise.withResolvers<void>();
      const timer = setTimeout(resolve, left);
      await unlessOver(standing, () => promise).finally(() => clearTimeout(timer));
    }
  }

  history = (standing: Standing): Promise<History> => this.step<History>(standing, "Page.getNavigationHistory");

  async state(session_id: string): Promise<GuestState> {
    const ask = <T>(method: string) =>
      withinTime(RECOVERY_MS, this.page.command(method), () => new Error("the page doesn't answer")) as Promise<T>;
    const [history, metrics] = await Promise.all([
      ask<History>("Page.getNavigationHistory"),
      ask<Metrics>("Page.getLayoutMetrics").catch((): Metrics => ({})),
    ]);
    const { url = "", title = "" } = history.entries[history.currentIndex] ?? {};
    return {
      session_id,
      address: url === "about:blank" ? "" : url,
      title: title === url ? "" : title,
      loading: this.loading,
      canGoBack: history.currentIndex > 0,
      contentWidth: Math.round(metrics.cssContentSize?.width ?? 0),
    };
  }

  /** Makes a page usable again whose command ran out of time. One that can't be mended is closed. */
  recover(): void {
    this.#recovery = this.#recover();
  }

  /** The next command waits for that. */
  recovered = (standing: Standing): Promise<void> => unlessOver(standing, () => this.#recovery);

  async #recover(): Promise<void> {
    this.references = new Map();
    const within = (method: string, parameters?: Parameters) =>
      withinTime(RECOVERY_MS, this.page.command(method, parameters), () => new Error("the page doesn't answer"));
    try {
      await within("Page.stopLoading").catch(() => {});
      try {
        await within("Runtime.evaluate", { expression: "0" });
      } catch {
        // A script that never ends hears this all the same.
        await within("Runtime.terminateExecution");
        await within("Runtime.evaluate", { expression: "0" });
      }
    } catch {
      await this.close();
    }
  }

  async close(): Promise<void> {
    // One that hangs may never agree to its end.
    await waitAtMost(RECOVERY_MS, this.page.close()).catch(() => this.page.command("Page.crash").catch(() => {}));
  }

  async #begin(): Promise<void> {
    const [{ frameTree }] = await Promise.all([
      this.page.command("Page.getFrameTree") as Promise<{ frameTree: { frame: { id: string; loaderId: string } } }>,
      ...["Runtime.enable", "DOM.enable", "Accessibility.enable"].map((method) =>
        this.page.command(method).catch(() => {}),
      ),
      this.page.command("Page.setLifecycleEventsEnabled", { enabled: true }),
      this.page.command("Page.setInterceptFileChooserDialog", { enabled: true }),
    ]);
    this.document = this.loaded = frameTree.frame.loaderId;
    this.#frame = frameTree.frame.id;
  }

  #ofMain(frame: unknown, change: () => void): void {
    if (this.#frame === undefined || frame !== this.#frame) return;
    change();
    this.#changed();
  }

  #changed(): void {
    this.#listeners.tell();
  }
}

export const outOfTime = () => new Refusal("browser_command_timeout", "Browser command exceeded its deadline.");

/** Begins the work only while the command stands, and waits for it no longer than that. */
export async function unlessOver<T>(standing: Standing, work: () => Promise<T>): Promise<T> {
  standing.throwIfAborted();
  const { promise, reject } = Promise.withResolvers<never>();
  const over = () => reject(standing.reason as Error);
  standing.addEventListener("abort", over);
  try {
    return await Promise.race([work(), promise]);
  } finally {
    standing.removeEventListener("abort", over);
  }
}
