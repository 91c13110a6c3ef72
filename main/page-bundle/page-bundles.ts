import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Caller, Log, Serves, ShellWindow } from "#platform/shell.ts";
import type { PendingRendererUpdate } from "#shared/desktop-update.ts";
import { Scope } from "#shared/scope.ts";
import type { RefreshLock } from "../auth/refresh-lock.ts";
import { servePages } from "../pages/serve-pages.ts";
import { runBackgroundRendererUpdate, type UpdateSource } from "./background-update.ts";
import { BundleStore } from "./bundle-store.ts";
import { isRevoked } from "./signed-documents.ts";

const RENDERER_ALIVE_TIMEOUT_MS = 20_000;
/** With these a bundle says that it knows the windows of Windows: one without a frame, one with a native title bar. */
const WINDOW_MARKS = { "morvane-main-window-controls": "frameless-v1", "morvane-native-workspace": "v1" };

type Options = {
  /** Holds the updates. */
  folder: string;
  /** The pages that came with the application. */
  installed: string;
  shellVersion: string;
  source: UpdateSource;
  lock: RefreshLock;
  log: Log;
};
type Watch = { window: ShellWindow; version: string; before: Caller["page"] | undefined; over: Scope };

/**
 * The pages that the windows show: those that came with the application, or a newer bundle that was landed since. A
 * new bundle has to show that it lives; otherwise the one before it returns.
 */
export class PageBundles {
  readonly serve: Serves;
  /** Where the files of the pages lie, the ones in use first. */
  readonly folders: () => string[];
  readonly #options: Options;
  readonly #store: BundleStore;
  /** What ran since the start, newest first. An open window may still load a piece of any of them. */
  #used: readonly string[] = [];
  #running: string | undefined;
  #watch: Watch | undefined;
  #check: Promise<void> | undefined;

  constructor(options: Options) {
    const { folder, installed, shellVersion, log } = options;
    this.#options = options;
    this.#store = new BundleStore({ folder, shellVersion, log });
    this.folders = () => {
      const used = this.#used.map((version) => join(folder, version));
      return this.#running === undefined ? [installed, ...used] : [...used, installed];
    };
    this.serve = servePages(this.folders);
  }

  /** A development build has none unless it is told. */
  get hasSource(): boolean {
    return this.#options.source.manifestUrls.length > 0;
  }

  /** The version that the main window runs. */
  get version(): string {
    return this.#running ?? this.#options.shellVersion;
  }

  pending(): PendingRendererUpdate {
    const { next } = this.#store;
    return next === undefined || next === this.#running ? { pending: false } : { pending: true, version: next };
  }

  /** Chooses the pages for what the main window loads next, and watches the first start of an update. */
  loadRendererInto(window: ShellWindow): void {
    this.#watch?.over.end();
    const { next } = this.#store;
    const version = next !== undefined && this.#suits(window, next) ? next : undefined;
    this.#running = version;
    if (version === undefined) return;
    this.#used = [version, ...this.#used.filter((used) => used !== version)];
    this.#store.starts(version);

    const over = new Scope();
    this.#watch = { window, version, before: window.page, over };
    const timer = setTimeout(() => this.#settle("timeout"), RENDERER_ALIVE_TIMEOUT_MS);
    over.add(() => clearTimeout(timer));
    over.add(() => (this.#watch = undefined));
    over.add(window.on("closed", () => over.end()));
    over.add(window.on("load-failed", () => this.#settle("hard-fail")));
    over.add(window.on("page-lost", ({ reason }) => reason !== "killed" && this.#settle("hard-fail")));
  }

  /** The page says that it has drawn itself. */
  started({ window, page }: Caller): void {
    // The page before it may still speak while the new one is on its way.
    if (this.#watch?.window === window && this.#watch.before !== page) this.#settle("alive");
  }

  /** Looks for newer pages, one look at a time. Never fails. */
  check(): Promise<void> {
    this.#check ??= this.#update().finally(() => (this.#check = undefined));
    return this.#check;
  }

  async #update(): Promise<void> {
    const { source, log } = this.#options;
    try {
      await runBackgroundRendererUpdate({ store: this.#store, source, inUse: () => new Set(this.#used), log });
    } catch (error) {
      log("error", "[renderer-ota] background update failed", error);
    }
  }

  /** Whether the main window runs pages that were withdrawn. */
  get isRevoked(): boolean {
    return this.#running !== undefined && isRevoked(this.#running, this.#store.revocation);
  }

  /** Loads the window again, with the pages that count now. */
  async reload(window: ShellWindow): Promise<void> {
    // A page that refreshes the session's tokens would lose the sign-in.
    await this.#options.lock.waitForSafeClose(window.page);
    if (window.closed) return;
    this.loadRendererInto(window);
    window.reload();
  }

  #settle(outcome: "alive" | "hard-fail" | "timeout"): void {
    if (!this.#watch) return;
    const { window, version, over } = this.#watch;
    const { log } = this.#options;
    over.end();
    if (outcome === "alive") {
      this.#store.markGoodRenderer(version);
      return;
    }
    if (outcome === "hard-fail") {
      log("warning", "[renderer-ota] hard failure, rolling back (counts toward blacklist)", version);
      this.#store.markBadRenderer(version);
    } else {
      log("warning", "[renderer-ota] no sign of life in time, rolling back without a penalty", version);
      this.#store.rollbackActiveRenderer(version);
    }
    void this.reload(window);
  }

  /** The two windows replace each other, so pages that know only one of them show in neither. */
  #suits({ looks }: ShellWindow, version: string): boolean {
    if (looks.frame && !looks.titleBarOverlay) return true;
    try {
      const tags = readFileSync(this.#store.entryFile(version), "utf8").match(/<meta\s[^>]*>/g) ?? [];
      return Object.entries(WINDOW_MARKS).every(([name, content]) =>
        tags.some((tag) => tag.includes(`name="${name}"`) && tag.includes(`content="${content}"`)),
      );
    } catch {
      return false;
    }
  }
}
