import { useEffect, useState } from "react";
import { finite, flag, isRecord, openRecord, optional, or, record, type Reader, text } from "#shared/readers.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import {
  composeStorageCategories,
  type EntryStorage,
  type StorageBuckets,
  type StorageCategory,
  USER_BUCKET_ORDER,
} from "#src/utils/device-figures/storage.ts";
import { storageScanKey } from "#src/utils/device-figures/storage-scans.ts";
import { isRecent } from "#src/utils/is-recent.ts";
import { pause } from "#src/utils/pause.ts";
import { storage } from "#src/utils/storage/index.ts";

const CACHE_TTL_MS = 5 * 60_000;
const INCOMPLETE_TTL_MS = 30_000;
const POLL_INTERVAL_MS = 1000;
const POLL_TIMEOUT_MS = 3 * 60_000;
const IDLE_GIVEUP_MS = 10_000;
const ENDED = new Set(["done", "failed", "error", "cancelled"]);

const bucket = record({ size: optional(finite) });
const buckets: Reader<StorageBuckets> = (value) =>
  isRecord(value) ? Object.fromEntries(USER_BUCKET_ORDER.map((key) => [key, bucket(value[key])])) : {};

const scan = openRecord({
  status: or(text(64), ""),
  buckets: or(buckets, {}),
  incomplete: or(flag, false),
  skipped_count: or(finite, 0),
});
const cached = record({ buckets, recycleBytes: finite, incomplete: flag, scannedAt: finite });
type Scanned = NonNullable<ReturnType<typeof cached>>;

/** Lets the device count what its files take up; undefined when it came to no end. */
async function scanned(client: LocalServerClient, signal: AbortSignal, known: number): Promise<Scanned | undefined> {
  await client.triggerStorageScan();
  const begun = performance.now();
  let state = scan(await client.getStorageScan());
  while (state && !ENDED.has(state.status) && performance.now() - begun < POLL_TIMEOUT_MS) {
    if (state.status === "idle" && performance.now() - begun > IDLE_GIVEUP_MS) break;
    await pause(POLL_INTERVAL_MS, signal);
    state = scan(await client.getStorageScan());
  }
  if (state?.status !== "done") return undefined;
  const bin = await client.listRecycle({ limit: 1 }).catch(() => undefined);
  return {
    buckets: state.buckets,
    recycleBytes: bin?.total_size ?? known,
    incomplete: state.incomplete || state.skipped_count > 0,
    scannedAt: Date.now(),
  };
}

type Breakdown = {
  categories: readonly StorageCategory[];
  scanning: boolean;
  incomplete: boolean;
  /** There is something to show, be it from before. */
  ready: boolean;
  recycleSupported: boolean;
};

/** What takes up a device's room. What was counted lately isn't counted again. */
export function useDeviceStorageBreakdown(client: LocalServerClient, figures: EntryStorage | undefined): Breakdown {
  const [result, setResult] = useState(() => cached(storage.getObject(storageScanKey(client.deviceSn))));
  const [scanning, setScanning] = useState(false);
  const [recycleSupported, setRecycleSupported] = useState(false);
  useEffect(() => {
    const ending = new AbortController();
    const { signal } = ending;
    const key = storageScanKey(client.deviceSn);
    const count = async () => {
      const before = cached(storage.getObject(key));
      const holds = before?.incomplete ? INCOMPLETE_TTL_MS : CACHE_TTL_MS;
      if (before && isRecent(before.scannedAt, holds)) return;
      setScanning(true);
      const now = await scanned(client, signal, before?.recycleBytes ?? 0).catch((error: unknown) => {
        if (!signal.aborted) console.warn("[device-storage] the device couldn't count its files:", error);
      });
      if (signal.aborted) return;
      setScanning(false);
      if (!now) return;
      storage.keep(key, now);
      setResult(now);
    };
    void count();
    client.probeRecycleSupport().then(
      (support) => !signal.aborted && setRecycleSupported(support === "supported"),
      () => {},
    );
    return () => ending.abort();
  }, [client]);
  return {
    categories: result && figures ? composeStorageCategories({ ...result, ...figures }) : [],
    scanning,
    incomplete: result?.incomplete ?? false,
    ready: result !== undefined,
    recycleSupported,
  };
}
