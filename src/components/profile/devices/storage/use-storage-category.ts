import { useCallback, useEffect, useEffectEvent, useRef, useState } from "react";
import { FileType, NasSpaceType } from "#shared/device-files.ts";
import { finite, openRecord, or, type ReadBy, text } from "#shared/readers.ts";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { t } from "#src/i18n/content.ts";
import { readLiveExternalSpaces } from "#src/services/device-files/live-spaces.ts";
import { refuseForbidden } from "#src/services/device-files/place-rights.ts";
import { inPortions } from "#src/services/device-files/portions.ts";
import { changeFailureText, type LocalServerClient } from "#src/services/local-server/index.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { deletionEnded } from "#src/stores/device-files/deletion.ts";
import { dirnameTaskPath } from "#src/utils/device-files/paths.ts";
import { clearStorageBreakdownCache } from "#src/utils/device-figures/storage-scans.ts";
import { mergePage } from "#src/utils/paged-list/merge-page.ts";
import { newestQuestion } from "#src/utils/session/index.ts";
import { type PendingDeletion, pendingWith, withoutPending } from "./pending-deletion.ts";

export const CATEGORY_TYPES: Readonly<Record<string, readonly FileType[]>> = {
  image: [FileType.Image],
  video: [FileType.Video],
  audio: [FileType.Audio],
  document: [FileType.Document],
  other: [FileType.Archive, FileType.Application, FileType.Torrent, FileType.Other],
};

const row = openRecord({
  path: text(8192),
  name: or(text(1024), ""),
  size: or(finite, 0),
  file_type: or(finite, FileType.Other),
  created_at: or(finite, 0),
});
export type StorageRow = ReadBy<typeof row>;

const PAGE_SIZE = 100;
const BY_SIZE = 2;
const FALLING = 1;

type Listed = { items: readonly StorageRow[]; total: number; page: number; hasLoaded: boolean };
const unread: Listed = { items: [], total: 0, page: 0, hasLoaded: false };
const deleted = openRecord({ deleted_files: finite, skipped_files: finite });

/** Disks that are plugged in take none of its room, and nobody may have opened them. */
async function foldersOfItsOwn(client: LocalServerClient): Promise<{ paths?: string[] }> {
  const spaces = await readLiveExternalSpaces(client);
  const own = spaces.filter(({ type }) => type !== NasSpaceType.External);
  return own.length < spaces.length ? { paths: own.map(({ path }) => path) } : {};
}

/** The files of one kind that take up a device's room, the largest first. */
export function useStorageCategory(client: LocalServerClient, category: string) {
  const confirm = useConfirm();
  const [listed, setListed] = useState(unread);
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set());
  const [error, setError] = useState("");
  const [isDeleting, setDeleting] = useState(false);
  const pending = useRef<PendingDeletion>(undefined);
  const [questions] = useState(newestQuestion);
  const { hasLoaded } = listed;
  const now = useRef({ client, chosen });
  useEffect(() => {
    now.current = { client, chosen };
  });

  const load = useCallback(
    async (page: number, warning = "") => {
      const types = CATEGORY_TYPES[category];
      const { client } = now.current;
      if (!types) return;
      await questions.ask(async (isNewest) => {
        try {
          const order = { sort_type: BY_SIZE, sort_order: FALLING };
          const paths = await foldersOfItsOwn(client);
          const answer = await client.nasFileIndexDBList({ types, ...order, ...paths, page, size: PAGE_SIZE });
          if (!isNewest()) return;
          const rows = answer.items.flatMap((item) => row(item) ?? []);
          const shown = withoutPending({ items: rows, total: answer.total }, pending.current);
          pending.current = shown.pending;
          setListed((before) => ({
            items: mergePage(page === 1 ? [] : before.items, shown.items, ({ path }) => path),
            total: shown.total,
            page,
            hasLoaded: true,
          }));
          setError(warning);
          if (page === 1) setChosen(new Set());
        } catch (failure) {
          console.warn("[device-storage-category] list failed:", failure);
          if (isNewest()) setError(t("content:storageCategory.loadFailed"));
        }
      });
    },
    [category, questions],
  );
  // On another way to the device the list stands, with all that is chosen in it, unless something was cut off.
  const begin = useEffectEvent(async (_client: LocalServerClient) => (hasLoaded && !error) || load(1));
  useEffect(() => void begin(client), [client]);
  useEffect(() => questions.drop, [questions]);

  const trash = async () => {
    const paths = [...chosen];
    if (paths.length === 0 || isDeleting) return;
    setDeleting(true);
    const isSure = await confirm({
      appearance: "standard",
      status: "warning",
      title: t("content:storageCategory.confirmTrash", { count: paths.length }),
      confirmLabel: t("content:deleteChooser.trash"),
      tone: "destructive",
    });
    // What the question was about may have changed under it.
    if (isSure && now.current.chosen === chosen) {
      const { client } = now.current;
      try {
        await refuseForbidden(client, "delete", paths);
        let gone = 0;
        await inPortions(paths, async (portion) => {
          const told = deleted(await client.deleteFile(portion, { behavior: "trash" }));
          if (told?.skipped_files === 0) gone += told.deleted_files;
        });
        const isWhole = gone === paths.length;
        pending.current = isWhole ? pendingWith(pending.current, paths, listed.total) : undefined;
        // The library and the bin may be open beside it.
        deletionEnded.tell(client.deviceSn);
        new Set(paths.map(dirnameTaskPath)).forEach(useContextTreeStore.getState().invalidate);
        await load(1, isWhole ? "" : t("content:storageCategory.deleteFailed"));
      } catch (failure) {
        console.warn("[device-storage-category] delete failed:", failure);
        setError(changeFailureText(failure, t("content:storageCategory.deleteFailed")));
      }
      clearStorageBreakdownCache(client.deviceSn);
    }
    setDeleting(false);
  };

  return {
    ...listed,
    chosen,
    error,
    isDeleting,
    hasMore: listed.hasLoaded && listed.items.length < listed.total,
    toggle: (path: string) => {
      const next = new Set(chosen);
      if (!next.delete(path)) next.add(path);
      setChosen(next);
    },
    loadMore: () => void load(listed.page + 1),
    reload: () => void load(1),
    trash: () => void trash(),
  };
}
