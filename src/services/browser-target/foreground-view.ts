import { newestQuestion } from "#src/utils/session/index.ts";
import { type DeviceBrowserView, LocalBrowserOperationError } from "../local-server/domains/browser.ts";
import { type BrowserClient, type BrowserLack, CloudBrowserCapabilityError, type ShownTab } from "./coordinator.ts";
import { liveViewAddress } from "./live-view-address.ts";

const LEAST_SIDE = 100;
const HANDSHAKE_MS = 15_000;
const RECOVERY_MS = 60_000;
const RENEWAL_MS = 15_000;
const FIRST_FIT_MS = 20_000;
const FIRST_POLL_MS = 500;
const LONGEST_POLL_MS = 3000;
const PAUSE_MS = 3000;
const LEASE_MS = 35_000;
const LOOK_MS = 50;

export type ViewFailure = BrowserLack | "busy" | "liveViewFailed" | "fitTimeout" | "fitFailed";
export type ForegroundViewState =
  | { phase: "connecting" | "reconnecting" | "shown" | "closed" }
  | { phase: "error"; reason: ViewFailure };

/** What draws the device's picture. It tells when it is connected, and that it has ended. */
export type DrawsView = (
  address: string,
  told: { connected: () => void; ended: () => void },
) => { canvas: () => HTMLCanvasElement | null; end: () => void };

type Around = {
  tab: ShownTab;
  client: () => BrowserClient | undefined;
  /** The place that the picture fills. */
  size: () => { width: number; height: number };
  draw: DrawsView;
  /** The agent is still at work, and may open its page again. */
  isAwaited: () => boolean;
  onState: (state: ForegroundViewState) => void;
};

/** One tab of the device's browser on show: as large as its place, and back again after a break. */
export class ForegroundBrowserView {
  readonly #around: Around;
  readonly #life = new AbortController();
  readonly #timers = new Map<string, ReturnType<typeof setTimeout>>();
  #viewer: ReturnType<DrawsView> | undefined;
  readonly #views = newestQuestion();
  #client: BrowserClient | undefined;
  #view: DeviceBrowserView | undefined;
  #desired: { width: number; height: number } | undefined;
  #revision = 0;
  #applied = -1;
  #isConnected = false;
  #isFitted = false;
  #isAdjusting = false;
  #sawFrame = false;
  #acknowledgedAt = 0;
  #pollMs = FIRST_POLL_MS;
  #failure: ViewFailure = "liveViewFailed";
  #deadline = 0;

  constructor(around: Around) {
    this.#around = around;
  }

  start(): void {
    this.#tell({ phase: "connecting" });
    void this.#open();
  }

  end(): void {
    if (this.#life.signal.aborted) return;
    this.#life.abort();
    this.#forget();
    this.#around.tab.release(this, this.#around.client()).catch(() => {});
  }

  /** The place has another size. */
  measure(): void {
    const { width, height } = this.#around.size();
    if (Math.min(width, height) < LEAST_SIDE) return;
    const next = { width: Math.round(width), height: Math.round(height) };
    if (isSame(next, this.#desired)) return;
    this.#desired = next;
    this.#revision++;
    void this.#adjust();
  }

  async #open(): Promise<void> {
    const { tab, client: current, draw } = this.#around;
    const { signal } = this.#life;
    if (signal.aborted) return;
    try {
      const client = current();
      if (!client) throw new Error("the device isn't connected");
      this.measure();
      const sent = this.#revision;
      const adjustment = this.#desired ? { viewport: this.#desired } : {};
      const session = await tab.open(this, client, signal, adjustment);
      const address = [session.live_url, session.viewer_url]
        .map((url) => liveViewAddress(url, client.baseUrl))
        .find(Boolean);
      if (!address) throw new Error("missing viewer URL");
      this.#client = client;
      this.#view = session.view;
      // Not every device takes the size with the first word.
      const { fit_state, viewport } = session.view ?? {};
      this.#applied = fit_state !== "preparing" && (!this.#desired || isSame(viewport, this.#desired)) ? sent : -1;
      this.#acknowledgedAt = Date.now();
      this.#pollMs = FIRST_POLL_MS;
      this.#views.drop();
      const isShown = this.#views.still();
      const still = (work: () => void) => () => isShown() && !signal.aborted && work();
      this.#after("watchdog", HANDSHAKE_MS, () => this.#recover(new Error("viewer handshake timeout")));
      this.#viewer = draw(address, {
        connected: still(() => this.#connected()),
        ended: still(() => this.#recover(new Error("the picture broke off"))),
      });
      this.#scheduleRenewal();
    } catch (error) {
      this.#recover(error);
    }
  }

  #connected(): void {
    this.#stopTimer("watchdog");
    this.#stopTimer("recovery");
    this.#isConnected = this.#sawFrame = true;
    this.#deadline = 0;
    if (this.#view) this.#after("fit", FIRST_FIT_MS, () => this.#fail("fitTimeout"));
    else this.#fitted();
    if (this.#applied === this.#revision) this.#look();
    else void this.#adjust();
  }

  /** A picture of an earlier size isn't shown: it would be a blurred one. */
  #look(): void {
    if (!this.#isConnected || this.#isFitted || this.#life.signal.aborted) return;
    const canvas = this.#viewer?.canvas();
    const wanted = this.#view?.viewport;
    const isWhole = canvas && wanted && canvas.width === wanted.width && canvas.height === wanted.height;
    if (isWhole && isDrawn(canvas)) this.#fitted();
    else this.#after("look", LOOK_MS, () => this.#look());
  }

  #fitted(): void {
    this.#isFitted = true;
    this.#stopTimer("fit");
    this.#tell({ phase: "shown" });
  }

  async #adjust(): Promise<void> {
    const client = this.#client;
    if (!client || !this.#isConnected || this.#isAdjusting || this.#life.signal.aborted || !this.#desired) return;
    // A device that tells no size takes none.
    if (this.#applied === this.#revision || !this.#view || this.#view.fit_state === "preparing") return;
    this.#isAdjusting = true;
    const [sent, isShown] = [this.#revision, this.#views.still()];
    const isStill = () => isShown() && !this.#life.signal.aborted;
    try {
      const adjustment = { viewport: this.#desired };
      const view = await this.#around.tab.renew(this, client, adjustment);
      if (!isStill()) return;
      this.#applied = sent;
      this.#view = view ?? this.#view;
      this.#look();
    } catch (error) {
      if (!isStill()) return;
      if (error instanceof LocalBrowserOperationError && error.reason !== "busy") this.#recover(error);
      else this.#after("adjust", 2000, () => void this.#adjust());
      return;
    } finally {
      this.#isAdjusting = false;
    }
    if (this.#revision !== sent) void this.#adjust();
  }

  #scheduleRenewal(): void {
    const isPrepared = this.#view?.fit_state !== "preparing";
    this.#after("renewal", isPrepared ? RENEWAL_MS : this.#pollMs, () => void this.#renew());
  }

  async #renew(): Promise<void> {
    const [client, isShown] = [this.#client, this.#views.still()];
    const isStill = () => isShown() && !this.#life.signal.aborted;
    if (!client || !isStill()) return;
    try {
      const view = await this.#around.tab.renew(this, client);
      if (!isStill()) return;
      this.#acknowledgedAt = Date.now();
      if (view?.fit_state === "failed") return this.#fail("fitFailed");
      const wasPreparing = this.#view?.fit_state === "preparing";
      this.#view = view ?? this.#view;
      if (wasPreparing && view && view.fit_state !== "preparing" && this.#isConnected) void this.#adjust();
      this.#pollMs = Math.min(this.#pollMs + 500, LONGEST_POLL_MS);
      this.#scheduleRenewal();
    } catch (error) {
      if (!isStill()) return;
      const isForGood = error instanceof LocalBrowserOperationError && error.reason !== "busy";
      const isFresh = Date.now() - this.#acknowledgedAt < LEASE_MS;
      if (this.#isConnected && !isForGood && isFresh) this.#after("renewal", PAUSE_MS, () => void this.#renew());
      else this.#recover(error);
    }
  }

  #recover(error: unknown): void {
    if (this.#life.signal.aborted) return;
    this.#forget();
    if (error instanceof CloudBrowserCapabilityError) return this.#fail(error.reason);
    const reason = error instanceof LocalBrowserOperationError ? error.reason : undefined;
    if (reason === "component_required") return this.#fail(reason);
    if (reason === "page_closed" && (this.#sawFrame || !this.#around.isAwaited())) {
      this.#life.abort();
      return this.#tell({ phase: "closed" });
    }
    this.#failure = reason === "busy" ? "busy" : "liveViewFailed";
    if (this.#deadline === 0) this.#deadline = Date.now() + RECOVERY_MS;
    const left = this.#deadline - Date.now();
    if (left <= 0) return this.#fail(this.#failure);
    this.#tell({ phase: this.#sawFrame ? "reconnecting" : "connecting" });
    this.#after("recovery", left, () => this.#fail(this.#failure));
    this.#after("again", Math.min(PAUSE_MS, left), () => void this.#open());
  }

  #fail(reason: ViewFailure): void {
    this.end();
    this.#around.onState({ phase: "error", reason });
  }

  #forget(): void {
    this.#views.drop();
    this.#viewer?.end();
    this.#viewer = this.#client = this.#view = undefined;
    this.#isConnected = this.#isFitted = false;
    this.#applied = -1;
    for (const name of this.#timers.keys()) this.#stopTimer(name);
  }

  #tell(state: ForegroundViewState): void {
    this.#around.onState(state);
  }

  #after(name: string, ms: number, work: () => void): void {
    this.#stopTimer(name);
    this.#timers.set(name, setTimeout(work, ms));
  }

  #stopTimer(name: string): void {
    clearTimeout(this.#timers.get(name));
    this.#timers.delete(name);
  }
}

type Size = { width: number; height: number };
const isSame = (one: Size | undefined, other: Size | undefined): boolean =>
  one?.width === other?.width && one?.height === other?.height;

/** The last corner comes last. */
function isDrawn(canvas: HTMLCanvasElement): boolean {
  const pixel = canvas.getContext("2d")?.getImageData(canvas.width - 1, canvas.height - 1, 1, 1).data;
  return (pixel?.[3] ?? 0) > 0;
}
