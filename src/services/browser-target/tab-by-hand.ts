import { snMatches } from "#shared/device-serial.ts";
import { BoundedMap } from "#shared/bounded-map.ts";
import {
  type DeviceBrowserSession,
  type DeviceBrowserView,
  LocalBrowserOperationError,
} from "../local-server/domains/browser.ts";
import { httpStatusOf } from "../local-server/missing-route.ts";
import { type BrowserClient, BY_USER, isOver, type ShownTab, STOP, usableStatus } from "./coordinator.ts";

/** Whoever looks elsewhere for a moment finds the page as it was. */
const KEPT_MS = 5 * 60_000;

/** A page that the user has opened in the device's browser. */
export class TabByHand implements ShownTab {
  #opened: { client: BrowserClient; id: string } | undefined;
  #ending: ReturnType<typeof setTimeout> | undefined;

  get isOpen(): boolean {
    return this.#opened !== undefined;
  }

  async open(_owner: object, client: BrowserClient, signal: AbortSignal): Promise<DeviceBrowserSession> {
    clearTimeout(this.#ending);
    const known = await this.#running(client);
    if (known) return known;
    signal.throwIfAborted();
    await usableStatus(client, "manual");
    signal.throwIfAborted();
    const session = await client.createBrowserSession(BY_USER);
    const { id, site_id, profile_id } = session;
    const isWhole = id && site_id && profile_id;
    if (id && (!isWhole || signal.aborted)) await client.stopBrowserSession(id, STOP).catch(() => {});
    signal.throwIfAborted();
    if (!isWhole) throw new Error("local browser session response is missing required fields");
    this.#opened = { client, id };
    return session;
  }

  /** The page keeps its size, and the picture of it is fitted into its place. */
  async renew(_owner: object, client: BrowserClient): Promise<DeviceBrowserView | undefined> {
    const session = await this.#running(client);
    if (!session) throw new LocalBrowserOperationError("page_closed");
    return session.view;
  }

  async release(): Promise<void> {
    clearTimeout(this.#ending);
    this.#ending = setTimeout(() => this.close(), KEPT_MS);
  }

  close(): void {
    clearTimeout(this.#ending);
    const opened = this.#opened;
    this.#opened = undefined;
    // The device ends by itself what nobody uses.
    opened?.client.stopBrowserSession(opened.id, STOP).catch(() => {});
  }

  /** Undefined when it has ended, or is another device's. */
  async #running(client: BrowserClient): Promise<DeviceBrowserSession | undefined> {
    const opened = this.#opened;
    if (!opened) return undefined;
    if (!snMatches(opened.client.deviceSn, client.deviceSn)) {
      this.close();
      return undefined;
    }
    const session = await client.getBrowserSession(opened.id, STOP).catch((error: unknown) => {
      if (httpStatusOf(error) === 404) return undefined;
      throw error;
    });
    if (session && !isOver(session)) return session;
    if (this.#opened === opened) this.#opened = undefined;
    return undefined;
  }
}

/** By conversation. */
const tabs = new BoundedMap<string, TabByHand>(20, (tab) => tab.close());

export function tabByHandOf(conversationId: string): TabByHand {
  const tab = tabs.get(conversationId) ?? new TabByHand();
  tabs.set(conversationId, tab);
  return tab;
}

export const hasTabByHand = (conversationId: string): boolean => tabs.get(conversationId)?.isOpen ?? false;
