import { useEffect, useEffectEvent, useReducer, useRef } from "react";
import {
  type AppPlatformPending,
  classifyAppPlatformError,
  listAppPlatformPending,
  orderPending,
} from "#src/services/apps/platform-actions.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";

const EVERY_MS = 5000;
const AFTER_FAILURES_MS = [10_000, 20_000, 40_000, 60_000];
const LATER_MS = 10 * 60_000;

/** Only the window that is used asks the device, and only there a question can be answered. */
const isUsed = () => document.visibilityState === "visible" && document.hasFocus();

type Held = {
  client: LocalServerClient | undefined;
  open: readonly AppPlatformPending[];
  /** A look that began earlier may still list what was settled here. */
  settled: Set<string>;
  laterUntil: Map<string, number>;
  /** The request on screen stays there until it is settled. */
  shown: string | undefined;
};
const nothing = (client: LocalServerClient | undefined): Held => ({
  client,
  open: [],
  settled: new Set(),
  laterUntil: new Map(),
  shown: undefined,
});

const itemsOf = ({ open, settled, laterUntil, shown }: Held, now: number) => {
  const waiting = open.filter(({ id }) => !settled.has(id) && (laterUntil.get(id) ?? 0) <= now);
  return orderPending(waiting, shown);
};

/** What the apps of a device want to be allowed, looked up again and again while this window is used. */
export function useAppPlatformPendingQueue(client: LocalServerClient | undefined, enabled: boolean, appName?: string) {
  const held = useRef<Held>(nothing(client));
  const [state, publish] = useReducer(
    (before: { items: AppPlatformPending[]; open: AppPlatformPending[]; text: string }) => {
      const items = itemsOf(held.current, Date.now());
      const open = held.current.open.filter(({ id }) => !held.current.settled.has(id));
      held.current.shown = items[0]?.id;
      const text = JSON.stringify([items, open]);
      return text === before.text ? before : { items, open, text };
    },
    { items: [], open: [], text: "[[],[]]" },
  );

  const look = useEffectEvent(async (isOver: () => boolean): Promise<"ok" | "failed" | "unsupported"> => {
    if (!client) return "failed";
    try {
      const open = await listAppPlatformPending(client, appName);
      if (isOver()) return "ok";
      held.current.open = open;
      publish();
      return "ok";
    } catch (error) {
      return classifyAppPlatformError(error, "list") === "unsupported" ? "unsupported" : "failed";
    }
  });

  useEffect(() => {
    held.current = nothing(client);
    publish();
    if (!client || !enabled) return undefined;
    let over = false;
    let running = false;
    let failures = 0;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const run = async () => {
      clearTimeout(timer);
      if (over || running || !isUsed()) return;
      running = true;
      const result = await look(() => over);
      running = false;
      if (over || result === "unsupported") return;
      failures = result === "ok" ? 0 : failures + 1;
      const pause = failures ? AFTER_FAILURES_MS[Math.min(failures, AFTER_FAILURES_MS.length) - 1] : EVERY_MS;
      timer = setTimeout(() => void run(), pause);
    };
    const onUse = () => void (failures === 0 && run());
    void run();
    window.addEventListener("focus", onUse);
    document.addEventListener("visibilitychange", onUse);
    return () => {
      over = true;
      clearTimeout(timer);
      window.removeEventListener("focus", onUse);
      document.removeEventListener("visibilitychange", onUse);
    };
  }, [client, enabled, appName]);

  return {
    items: state.items,
    open: state.open,
    dismiss: (id: string) => {
      held.current.settled.add(id);
      publish();
    },
    snooze: (id: string) => {
      held.current.laterUntil.set(id, Date.now() + LATER_MS);
      publish();
    },
  };
}
