import { snMatches } from "#shared/device-serial.ts";
import { InTurn } from "#shared/in-turn.ts";
import {
  type DeviceBrowserSession,
  type DeviceBrowserStatus,
  type DeviceBrowserView,
  LocalBrowserNotSupportedError,
  LocalBrowserOperationError,
} from "../local-server/domains/browser.ts";
import type { LocalServerClient } from "../local-server/index.ts";
import { httpStatusOf } from "../local-server/missing-route.ts";

export type BrowserTarget = { agent_id: string; browser_session_id: string; tab_id: string };
export type ViewAdjustment = { viewport?: { width: number; height: number } };
export type BrowserClient = Pick<
  LocalServerClient,
  "baseUrl" | "deviceSn" | "getBrowserStatus" | "createBrowserSession" | "getBrowserSession" | "stopBrowserSession"
>;

export type BrowserLack = "disabled" | "unsupported" | "component_required" | "unavailable";
export class CloudBrowserCapabilityError extends Error {
  override readonly name = "CloudBrowserCapabilityError";
  readonly reason: BrowserLack;

  constructor(reason: BrowserLack) {
    super(`the device's browser: ${reason}`);
    this.reason = reason;
  }
}

/** The tab that a view shows, and how the device lets it be looked at. */
export type ShownTab = {
  open(
    owner: object,
    client: BrowserClient,
    signal: AbortSignal,
    adjustment: ViewAdjustment,
  ): Promise<DeviceBrowserSession>;
  /** Keeps the view, and changes it if that is asked for. */
  renew(owner: object, client: BrowserClient, adjustment?: ViewAdjustment): Promise<DeviceBrowserView | undefined>;
  release(owner: object, client?: BrowserClient): Promise<void>;
};

type Slot = { owner: object; client: BrowserClient; session: DeviceBrowserSession };
export const STOP = { timeoutMs: 5000 };
export const isOver = ({ status = "" }: DeviceBrowserSession): boolean => ["stopped", "complete"].includes(status);
export const BY_USER = { browser_api_version: 2, mode: "manual" } as const;
const ways = { foreground: true, ...BY_USER } as const;

/** The device shows one tab at a time, to one view. */
export class ForegroundViewCoordinator {
  #slot: Slot | undefined;
  readonly #turn = new InTurn();

  /** A tab that an agent has handed over. */
  tab = (target: BrowserTarget): ShownTab => ({
    open: (owner, client, signal, adjustment) => this.open(owner, client, target, signal, adjustment),
    renew: (owner, client, adjustment) => this.renew(owner, client, target, adjustment),
    release: (owner, client) => this.release(owner, client),
  });

  /** Whoever had the view before loses it. */
  open(
    owner: object,
    client: BrowserClient,
    target: BrowserTarget,
    signal: AbortSignal,
    adjustment: ViewAdjustment,
  ): Promise<DeviceBrowserSession> {
    return this.#turn.run("", async () => {
      signal.throwIfAborted();
      await this.#stop(client);
      signal.throwIfAborted();
      const { capabilities = [] } = await usableStatus(client, "live_view.foreground.v1");
      signal.throwIfAborted();
      const fits = adjustment.viewport && capabilities.includes("live_view.first_fit.v1");
      const wanted = { ...target, ...ways, ...(fits && { ...adjustment, prepare_first_fit: true }) };
      const session = await client.createBrowserSession(wanted);
      this.#slot = { owner, client, session };
      if (signal.aborted) await this.#stop(client).catch(() => {});
      signal.throwIfAborted();
      return session;
    });
  }

  renew(
    owner: object,
    client: BrowserClient,
    target: BrowserTarget,
    adjustment: ViewAdjustment = {},
  ): Promise<DeviceBrowserView | undefined> {
    return this.#turn.run("", async () => {
      const slot = this.#slot;
      if (slot?.owner !== owner || !snMatches(slot.client.deviceSn, client.deviceSn))
        throw new LocalBrowserOperationError("view_expired");
      const wanted = { ...target, ...adjustment, ...ways, resume_session_id: slot.session.id };
      try {
        const { view } = await client.createBrowserSession(wanted);
        slot.client = client;
        return view;
      } catch (error) {
        const isGone = error instanceof LocalBrowserOperationError && /expired|closed/.test(error.reason);
        if (isGone && this.#slot === slot) this.#slot = undefined;
        throw error;
      }
    });
  }

  release(owner: object, client?: BrowserClient): Promise<void> {
    return this.#turn.run("", async () => {
      if (this.#slot?.owner === owner) await this.#stop(client);
    });
  }

  async #stop(client: BrowserClient | undefined): Promise<void> {
    const slot = this.#slot;
    if (!slot) return;
    const { id } = slot.session;
    if (client && !snMatches(client.deviceSn, slot.client.deviceSn)) {
      // That device may be off for days, and nobody looks at it any more.
      this.#slot = undefined;
      void slot.client.stopBrowserSession(id, STOP).catch(() => {});
      return;
    }
    const way = client ?? slot.client;
    try {
      await way.stopBrowserSession(id, STOP);
    } catch (error) {
      const isGone = await way
        .getBrowserSession(id, STOP)
        .then(isOver, (failure: unknown) => httpStatusOf(failure) === 404);
      if (!isGone) throw error;
    }
    this.#slot = undefined;
  }
}

export async function usableStatus(
  client: BrowserClient,
  ability: "manual" | "live_view.foreground.v1",
): Promise<DeviceBrowserStatus> {
  const status = await client.getBrowserStatus().catch((error: unknown) => {
    if (error instanceof LocalBrowserNotSupportedError) throw new CloudBrowserCapabilityError("unsupported");
    throw error;
  });
  if (status.error === "component_required") throw new CloudBrowserCapabilityError("component_required");
  if (!status.enabled) throw new CloudBrowserCapabilityError("disabled");
  if (ability === "manual" && !status.available) throw new CloudBrowserCapabilityError("unavailable");
  // Who names no abilities can open pages all the same.
  if (!(status.capabilities?.includes(ability) ?? ability === "manual"))
    throw new CloudBrowserCapabilityError("unsupported");
  return status;
}

/** One for each page of ours. */
export const foregroundViews = new ForegroundViewCoordinator();
