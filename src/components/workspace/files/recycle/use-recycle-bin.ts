import { useEffect, useEffectEvent, useRef, useState } from "react";
import { snMatches } from "#shared/device-serial.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { useDeviceBack } from "#src/components/ui/use-device-back.ts";
import { t } from "#src/i18n/content.ts";
import { humanizeFileError } from "#src/services/device-files/file-errors.ts";
import { inPortions } from "#src/services/device-files/portions.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { onFocus, whileSeen } from "#src/services/page/on-return.ts";
import { deletionEnded } from "#src/stores/device-files/deletion.ts";
import { clearStorageBreakdownCache } from "#src/utils/device-figures/storage-scans.ts";
import { mergePage } from "#src/utils/paged-list/merge-page.ts";
import type { RecycleEntry } from "#src/services/local-server/domains/recycle.ts";
import { dirnameTaskPath } from "#src/utils/device-files/paths.ts";

export type RecycleField = "name" | "size" | "deleted_at";
export type RecycleOrder = { field: RecycleField; order: "asc" | "desc" };
type Id = RecycleEntry["id"];

type Listed = {
  /** Whose list it is, and in which order. */
  of: string;
  items: readonly RecycleEntry[];
  /** Where the next page begins; undefined at the end. */
  cursor: string | undefined;
  state: "loading" | "idle" | "failed";
  hasLoaded: boolean;
};
const PAGE = 100;

/**
 * Says how a change has ended, and answers whether all of it was done. `now` is what lies in the bin afterwards, if that
 * could be read.
 */
type Tell = (now: readonly RecycleEntry[] | undefined) => boolean;

type BinInput = {
  client: LocalServerClient | null;
  sort: RecycleOrder;
  onRestored: (dirs: string[]) => void;
};

/**
 * What lies in the device's recycle bin, from the moment that the end of the list comes into view. One change follows the
 * other, and each ends with the list as it then is.
 */
export function useRecycleBin({ client, sort: { field, order }, onRestored }: BinInput) {
  const of = `${client?.deviceSn} ${field} ${order}`;
  const unread: Listed = { of, items: [], cursor: "", state: "idle", hasLoaded: false };
  const [kept, setListed] = useState(unread);
  const listed = kept.of === of ? kept : unread;
  const [busy, setBusy] = useState(false);
  const latest = useRef<symbol>(undefined);

  /** Reads on from there, until at least so many are listed. Answers them, unless something else was asked for meanwhile. */
  const load = async (cursor: string, atLeast = 0): Promise<readonly RecycleEntry[] | undefined> => {
    if (!client) return undefined;
    const own = Symbol(cursor);
    latest.current = own;
    setListed({ ...listed, state: "loading" });
    let items = cursor ? listed.items : [];
    let next = cursor;
    try {
      do {
        const page = await client.listRecycle({ limit: PAGE, sort: field, order, ...(next && { cursor: next }) });
        if (latest.current !== own) return undefined;
        items = mergePage(items, page.items, ({ id }) => String(id));
        next = page.next_cursor || "";
      } while (next && items.length < atLeast);
      setListed({ of, items, cursor: next || undefined, state: "idle", hasLoaded: true });
      return items;
    } catch (error) {
      console.warn("[recycle-bin] the list can't be read:", error);
      if (latest.current === own) setListed({ ...listed, state: "failed" });
      return undefined;
    }
  };

  // All that was listed is read again, or the list would jump back to its beginning.
  const reloadAll = () => load("", listed.items.length);
  const onDeleted = useEffectEvent((deviceSn: string) => {
    if (listed.hasLoaded && snMatches(deviceSn, client?.deviceSn)) void reloadAll();
  });
  useEffect(() => deletionEnded.add((deviceSn) => onDeleted(deviceSn)), []);
  /** Another window or computer may have emptied it. */
  const lookAgain = () => {
    if (listed.hasLoaded && listed.state !== "loading" && !busy) void reloadAll();
  };
  useDeviceBack(lookAgain);
  const onBack = useEffectEvent(lookAgain);
  useEffect(() => {
    const ends = [whileSeen(() => onBack()), onFocus(() => onBack())];
    return () => ends.forEach((end) => end());
  }, []);

  const change = async (work: (to: LocalServerClient) => Promise<Tell>, failure: string): Promise<boolean> => {
    if (!client || busy) return false;
    setBusy(true);
    let tell: Tell | undefined;
    try {
      tell = await work(client);
    } catch (cause) {
      notify.error(humanizeFileError(cause, failure), { cause });
    }
    // Also what has failed may have freed some room.
    clearStorageBreakdownCache(client.deviceSn);
    const now = await reloadAll();
    const isDone = tell?.(now) ?? false;
    setBusy(false);
    return isDone;
  };

  const restore = (ids: readonly Id[]) =>
    ids.length === 0
      ? Promise.resolve(true)
      : change(async (to) => {
          const wanted = new Set(ids);
          const chosen = listed.items.filter(({ id }) => wanted.has(id));
          const sum = { restored: 0, renamed: 0, skipped: 0 };
          const { left } = await inPortions(ids, async (portion) => {
            const { restored, renamed, skipped } = await to.restoreRecycle(portion);
            sum.restored += restored;
            sum.renamed += renamed;
            sum.skipped += skipped;
          });
          onRestored([...new Set(chosen.map(({ original_path: path }) => dirnameTaskPath(path)))]);
          return (now) => {
            // Of the portion that failed, some may be back all the same.
            const inBin = now && new Set(now.map(({ id }) => id));
            const stay = inBin ? left.filter((id) => inBin.has(id)).length : left.length;
            const restored = sum.restored + left.length - stay;
            const skipped = sum.skipped + stay;
            const notes = [
              ...(sum.renamed > 0 ? [t("content:recycle.restoreRenamed", { count: sum.renamed })] : []),
              ...(skipped > 0 ? [t("content:recycle.restoreSkipped", { count: skipped })] : []),
            ];
            const tell = skipped > 0 ? notify.warning : notify.success;
            const description = notes.join(" · ") || undefined;
            tell(t("content:recycle.restoreSuccess", { count: restored }), { description });
            return skipped === 0;
          };
        }, t("content:recycle.restoreFailed"));
  const purge = (ids: readonly Id[]) =>
    ids.length === 0
      ? Promise.resolve(true)
      : change(async (to) => {
          let purged = 0;
          await inPortions(ids, async (portion) => {
            purged += (await to.purgeRecycle(portion)).purged ?? portion.length;
          });
          const chosen = new Set(ids);
          return (now) => {
            // Another computer may have deleted some of them first.
            const left = now ? now.filter(({ id }) => chosen.has(id)).length : ids.length - purged;
            const description = left > 0 ? t("content:recycle.restoreSkipped", { count: left }) : undefined;
            const tell = left > 0 ? notify.warning : notify.success;
            tell(t("content:recycle.purgeSuccess", { count: ids.length - left }), { description });
            return left === 0;
          };
        }, t("content:recycle.purgeFailed"));
  const empty = () =>
    change(async (to) => {
      const { purged } = await to.emptyRecycle();
      return (now) => {
        if (now?.length) notify.error(t("content:recycle.emptyFailed"));
        else if (purged === undefined) notify.success(t("content:recycle.emptySuccessNoCount"));
        else notify.success(t("content:recycle.emptySuccess", { count: purged }));
        return !now?.length;
      };
    }, t("content:recycle.emptyFailed"));

  return {
    ...listed,
    busy,
    hasMore: listed.cursor !== undefined,
    loadMore: () => {
      if (listed.state === "idle" && listed.cursor !== undefined) void load(listed.cursor);
    },
    reload: () => void load(listed.cursor ?? ""),
    /** Everything in the bin, also what is still to be listed. */
    all: async () => (listed.cursor === undefined ? listed.items : load(listed.cursor, Infinity)),
    restore,
    purge,
    empty,
  };
}
