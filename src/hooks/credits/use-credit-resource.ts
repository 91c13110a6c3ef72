import { useCallback, useEffect, useRef, useState, useSyncExternalStore } from "react";
import { CREDIT_BALANCE_CHANGED_EVENT } from "#src/utils/credits/balance-changed.ts";
import { isRecent } from "#src/utils/is-recent.ts";
import { readSectionCache, sectionCacheEpoch, writeSectionCache } from "#src/utils/section-cache.ts";
import {
  REGION_STORAGE_KEY,
  sessionKey,
  subscribeRegion,
  subscribeSessionEpochBoundary,
} from "#src/utils/session/index.ts";
import { followStored } from "#src/utils/storage/stored-value.ts";

function subscribeScope(listener: () => void): () => void {
  // Another window may change the region, too.
  const elsewhere = followStored(REGION_STORAGE_KEY, listener);
  const ends = [elsewhere, subscribeRegion(listener), subscribeSessionEpochBoundary(listener)];
  return () => ends.forEach((end) => end());
}
const keyIn = (scope: string, name: string): string => ["credits", name, scope].join(":");

/** What was last read of it for the present account and region. */
export const knownCreditResource = (name: string): unknown => readSectionCache(keyIn(sessionKey(), name));

export const useCreditScope = (): string => useSyncExternalStore(subscribeScope, sessionKey);

/** What comes together, as when a computer wakes up at a deadline, asks once. */
const TOGETHER_MS = 20;

type Asked<T> = { key: string; begunAt: number; answer: Promise<T | undefined> | undefined };
type Held<T> = { key: string; data: T | undefined; failed: boolean; loading: boolean };
export type CreditResource<T> = Omit<Held<T>, "key"> & {
  /** Answers the new data, or nothing when none came. */
  reload: () => Promise<T | undefined>;
  /** The same for what happens by itself: it is content with an answer that was asked for just now. */
  follow: () => void;
};

/**
 * Something that the cloud knows of the account's credits. The last data stays while it is read again, also when that
 * fails. It is never another account's or region's. `read` must stay the same function.
 */
export function useCreditResource<T>(name: string, read: () => Promise<T>): CreditResource<T> {
  const scope = useCreditScope();
  const key = keyIn(scope, name);
  const [held, setHeld] = useState<Held<T>>();
  const latest = useRef<Asked<T>>(undefined);

  const reload = useCallback((): Promise<T | undefined> => {
    const mine: Asked<T> = { key, begunAt: Date.now(), answer: undefined };
    latest.current = mine;
    const cacheEpoch = sectionCacheEpoch();
    const before = (was: Held<T> | undefined): Held<T> =>
      was?.key === key ? was : { key, data: readSectionCache(key) as T | undefined, failed: false, loading: true };
    const isCurrent = () => latest.current === mine && sectionCacheEpoch() === cacheEpoch && sessionKey() === scope;
    /** Somebody has looked again meanwhile, and that answer serves both. */
    const newer = () => (latest.current !== mine && latest.current?.key === key ? latest.current.answer : undefined);
    const ask = async (): Promise<T | undefined> => {
      await Promise.resolve();
      setHeld((was) => ({ ...before(was), loading: true }));
      try {
        const data = await read();
        if (!isCurrent()) return newer();
        writeSectionCache(key, data);
        setHeld({ key, data, failed: false, loading: false });
        return data;
      } catch (error) {
        if (!isCurrent()) return newer();
        console.warn(`[credits] ${name} couldn't be read:`, error);
        setHeld((was) => ({ ...before(was), failed: true, loading: false }));
        return undefined;
      }
    };
    return (mine.answer = ask());
  }, [key, name, scope, read]);

  const follow = useCallback(() => {
    const running = latest.current;
    if (running?.key !== key || !isRecent(running.begunAt, TOGETHER_MS)) void reload();
  }, [key, reload]);

  useEffect(() => {
    const again = () => void reload();
    follow();
    // Plans and credits are bought in the browser and with the phone, also while this computer is offline.
    addEventListener("focus", follow);
    addEventListener("online", follow);
    addEventListener(CREDIT_BALANCE_CHANGED_EVENT, again);
    return () => {
      removeEventListener("focus", follow);
      removeEventListener("online", follow);
      removeEventListener(CREDIT_BALANCE_CHANGED_EVENT, again);
      latest.current = undefined;
    };
  }, [follow, reload]);

  const current =
    held?.key === key ? held : { data: readSectionCache(key) as T | undefined, failed: false, loading: true };
  return { data: current.data, failed: current.failed, loading: current.loading, reload, follow };
}
