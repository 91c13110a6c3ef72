import { useEffect, useMemo, useSyncExternalStore } from "react";
import { BoundedMap } from "#shared/bounded-map.ts";
import { Scope } from "#shared/scope.ts";
import {
  type AppPlatformPending,
  classifyAppPlatformError,
  listAppPlatformPending,
  orderPending,
} from "#src/services/apps/platform-actions.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { again } from "#src/services/page/again.ts";
import { onReturn } from "#src/services/page/on-return.ts";
import { isRecent } from "#src/utils/is-recent.ts";
import { Listeners } from "#shared/listeners.ts";
import { sessionKey } from "#src/utils/session/index.ts";

const EVERY_MS = 5000;
const AFTER_FAILURES_MS = [10_000, 20_000, 40_000];
const LONGEST_PAUSE_MS = 60_000;
const LATER_MS = 10 * 60_000;

/** Only the window that is used asks the device, and only there a question can be answered. */
const isUsed = () => document.visibilityState === "visible" && document.hasFocus();

type Waiting = {
  /** What is to be asked, the question on screen first. */
  items: readonly AppPlatformPending[];
  /** All that isn't settled, also what was put off. */
  open: readonly AppPlatformPending[];
};
const nothing: Waiting = { items: [], open: [] };

/** What the apps of a device want to be allowed, looked up again and again while this window is used. */
export class PendingQueue {
  waiting = nothing;
  readonly #changed = new Listeners();
  #client: LocalServerClient;
  readonly #appName: string | undefined;
  #listed: readonly AppPlatformPending[] = [];
  /** A look that began earlier may still list what was settled here. */
  readonly #settled = new Set<string>();
  readonly #putOffAt = new Map<string, number>();

  constructor(client: LocalServerClient, appName?: string) {
    this.#client = client;
    this.#appName = appName;
  }

  /** The same device on another way. */
  use(client: LocalServerClient): void {
    this.#client = client;
  }

  readonly subscribe = (changed: () => void): (() => void) => this.#changed.add(changed);

  /** The result ends it. */
  start(): () => void {
    const life = new Scope();
    let isOver = false;
    let isLooking = false;
    let failures = 0;
    /** After failures, and for ever with a device that doesn't know the question. */
    let restsUntil = 0;
    const look = async () => {
      if (isOver || isLooking || !isUsed()) return;
      isLooking = true;
      const result = await this.#look(() => isOver);
      isLooking = false;
      failures = result === "ok" ? 0 : failures + 1;
      const pause = failures ? (AFTER_FAILURES_MS[failures - 1] ?? LONGEST_PAUSE_MS) : 0;
      restsUntil = result === "unsupported" ? Infinity : performance.now() + pause;
    };
    life.add(onReturn(() => void look()));
    life.add(again(EVERY_MS, () => void (performance.now() >= restsUntil && look())));
    life.add(() => {
      isOver = true;
    });
    void look();
    return () => life.end();
  }

  dismiss(id: string): void {
    this.#settled.add(id);
    this.#show();
  }

  snooze(id: string): void {
    this.#putOffAt.set(id, Date.now());
    this.#show();
  }

  async #look(isOver: () => boolean): Promise<"ok" | "failed" | "unsupported"> {
    try {
      const listed = await listAppPlatformPending(this.#client, this.#appName);
      if (isOver()) return "ok";
      this.#listed = listed;
      this.#show();
      return "ok";
    } catch (error) {
      return classifyAppPlatformError(error, "list") === "unsupported" ? "unsupported" : "failed";
    }
  }

  #show(): void {
    const open = this.#listed.filter(({ id }) => !this.#settled.has(id));
    const due = open.filter(({ id }) => !isRecent(this.#putOffAt.get(id) ?? 0, LATER_MS));
    // What is on screen stays there until it is settled: else a click meant for it would decide the next one.
    const next = { items: orderPending(due, this.waiting.items[0]?.id), open };
    if (JSON.stringify(next) === JSON.stringify(this.waiting)) return;
    this.waiting = next;
    this.#changed.tell();
  }
}

const never = () => () => {};

/** What was settled or put off holds, however often the way to the device changes meanwhile. */
const queues = new BoundedMap<string, PendingQueue>(16);
function queueOf(client: LocalServerClient, appName: string | undefined): PendingQueue {
  const key = `${sessionKey()} ${client.deviceSn} ${appName ?? ""}`;
  const queue = queues.get(key) ?? new PendingQueue(client, appName);
  queues.set(key, queue);
  return queue;
}

export function useAppPlatformPendingQueue(client: LocalServerClient | undefined, enabled: boolean, appName?: string) {
  const queue = useMemo(() => (client && enabled ? queueOf(client, appName) : undefined), [client, enabled, appName]);
  useEffect(() => {
    if (client) queue?.use(client);
    return queue?.start();
  }, [queue, client]);
  const waiting = useSyncExternalStore(queue?.subscribe ?? never, () => queue?.waiting ?? nothing);
  return {
    ...waiting,
    dismiss: (id: string) => queue?.dismiss(id),
    snooze: (id: string) => queue?.snooze(id),
  };
}
