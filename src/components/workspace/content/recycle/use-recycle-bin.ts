import { useCallback, useEffect, useRef, useState } from "react";
import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/content.ts";
import { humanizeFileError } from "#src/services/device-files/file-errors.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { mergePage } from "#src/utils/paged-list/merge-page.ts";
import { type RecycleEntry, recycleEntries, restoredParentDir, summarizeRestore } from "./recycle-entries.ts";

export type RecycleField = "name" | "size" | "deleted_at";
export type RecycleOrder = { field: RecycleField; order: "asc" | "desc" };
type Id = RecycleEntry["id"];

type Listed = {
  items: readonly RecycleEntry[];
  cursor: string;
  state: "loading" | "idle" | "failed";
  hasLoaded: boolean;
};
const unread: Listed = { items: [], cursor: "", state: "loading", hasLoaded: false };
const PAGE = 100;

type BinInput = {
  client: LocalServerClient | null;
  sort: RecycleOrder;
  onRestored: (dirs: string[]) => void;
};

/** What lies in the device's recycle bin. One change after the other, and each ends with the list as it then is. */
export function useRecycleBin({ client, sort, onRestored }: BinInput) {
  const [listed, setListed] = useState(unread);
  const [busy, setBusy] = useState(false);
  const latest = useRef<symbol>(undefined);
  const { field, order } = sort;

  const load = useCallback(
    async (cursor = ""): Promise<void> => {
      if (!client) return;
      const own = Symbol(cursor);
      latest.current = own;
      try {
        const page = await client.listRecycle({ limit: PAGE, sort: field, order, ...(cursor && { cursor }) });
        if (latest.current !== own) return;
        const items = recycleEntries(page);
        setListed((before) => ({
          items: mergePage(cursor ? before.items : [], items, ({ id }) => String(id)),
          cursor: page.next_cursor,
          state: "idle",
          hasLoaded: true,
        }));
      } catch (error) {
        console.warn("[recycle-bin] the list can't be read:", error);
        if (latest.current === own) setListed((before) => ({ ...before, state: "failed" }));
      }
    },
    [client, field, order],
  );
  useEffect(() => {
    void load();
    return () => {
      latest.current = undefined;
    };
  }, [load]);
  const goOn = (cursor: string) => {
    setListed((before) => ({ ...before, state: "loading" }));
    void load(cursor);
  };

  const change = async (work: (to: LocalServerClient) => Promise<void>, failure: string) => {
    if (!client || busy) return;
    setBusy(true);
    try {
      await work(client);
    } catch (cause) {
      notify.error(humanizeFileError(cause, failure), { cause });
    }
    await load();
    setBusy(false);
  };

  const restore = (ids: readonly Id[]) =>
    ids.length === 0
      ? Promise.resolve()
      : change(async (to) => {
          const chosen = listed.items.filter(({ id }) => ids.includes(id));
          const { restored, renamed, skipped } = summarizeRestore(await to.restoreRecycle(ids), ids.length);
          const notes = [
            ...(renamed > 0 ? [t("content:recycle.restoreRenamed", { count: renamed })] : []),
            ...(skipped > 0 ? [t("content:recycle.restoreSkipped", { count: skipped })] : []),
          ];
          const tell = skipped > 0 ? notify.warning : notify.success;
          const description = notes.join(" · ") || undefined;
          tell(t("content:recycle.restoreSuccess", { count: restored }), { description });
          onRestored([...new Set(chosen.map(restoredParentDir))]);
        }, t("content:recycle.restoreFailed"));
  const purge = (ids: readonly Id[]) =>
    ids.length === 0
      ? Promise.resolve()
      : change(async (to) => {
          const { purged = ids.length } = await to.purgeRecycle(ids);
          notify.success(t("content:recycle.purgeSuccess", { count: purged }));
        }, t("content:recycle.purgeFailed"));
  const empty = () =>
    change(async (to) => {
      const { purged } = await to.emptyRecycle();
      notify.success(
        purged === undefined
          ? t("content:recycle.emptySuccessNoCount")
          : t("content:recycle.emptySuccess", { count: purged }),
      );
    }, t("content:recycle.emptyFailed"));

  return {
    ...listed,
    busy,
    hasMore: listed.cursor !== "",
    loadMore: () => void (listed.state === "idle" && listed.cursor !== "" && goOn(listed.cursor)),
    reload: () => goOn(""),
    restore,
    purge,
    empty,
  };
}
