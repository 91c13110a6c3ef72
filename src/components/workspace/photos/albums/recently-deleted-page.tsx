import { Trash2 } from "lucide-react";
import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { MediaItem } from "#shared/media-item.ts";
import { finite } from "#shared/readers.ts";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { DesktopModuleHeader } from "#src/components/ui/window/desktop-module-header.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import { changeFailureText, failureReason, type LocalServerClient } from "#src/services/local-server/index.ts";
import { listSource } from "#src/stores/photos/media-timeline.ts";
import {
  collectPhotoRecycleIds,
  IncompleteBinError,
  mediaOf,
  runPhotoRecycleAction,
  StaleBinError,
} from "#src/stores/photos/photo-bin.ts";
import { capturePhotoRequest } from "#src/stores/photos/request-guard.ts";
import { reconcileDeletedSceneAlbumCovers } from "#src/stores/photos/scene-covers.ts";
import { clearStorageBreakdownCache } from "#src/utils/device-figures/storage-scans.ts";
import { mergePage } from "#src/utils/paged-list/merge-page.ts";
import { counted } from "#src/utils/photos/counted.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { useIsThere } from "#src/hooks/use-is-there.ts";
import type { DetailPageProps } from "../detail/photo-detail.tsx";
import { BackToAlbums } from "./back-to-albums.tsx";
import type { RecycleEntry } from "#src/services/local-server/domains/recycle.ts";
import { withoutThose } from "#src/utils/without-those.ts";
import { MediaTimelineGrid } from "../timeline/media-timeline-grid.tsx";
import { useNews } from "#src/hooks/use-news.ts";

type Id = RecycleEntry["id"];
type Read = {
  items: readonly RecycleEntry[];
  cursor: string;
  /** How many there are, as far as the device tells it. */
  total: number | undefined;
};
type Listed = Read & { state: "loading" | "idle" | "failed" };

const PAGE_SIZE = 100;
/** Of the end that is known so many tiles may be left before more are asked for. */
const AHEAD = 60;
const NOTHING: ReadonlySet<string> = new Set();

/** By the day on which it was deleted. It has no place of its own any more, so only the bin can show it. */
const mediumOf = ({ id, filename, file_type, size, deleted_at, thumbnail_url }: RecycleEntry): MediaItem => ({
  path: `bin:${id}`,
  filename,
  file_type,
  size,
  created_at: deleted_at,
  updated_at: deleted_at,
  taken_at: deleted_at,
  thumbnail_ready: thumbnail_url !== undefined,
  ...(thumbnail_url && { thumbnail_url }),
  source: "user",
});

/** Reads on from there, until at least so many are known: read again, the list doesn't jump back to its beginning. */
async function readBin(client: LocalServerClient, from = "", atLeast = 0): Promise<Read> {
  let read: Read = { items: [], cursor: from, total: undefined };
  for (;;) {
    const { cursor } = read;
    const page = await client.listRecycleMedia({ limit: PAGE_SIZE, ...(cursor && { cursor }) });
    const items = mergePage(read.items, mediaOf(page).items, ({ id }) => String(id));
    const hasGrown = items.length > read.items.length;
    read = { items, cursor: page.next_cursor, total: finite(page["total"]) };
    if (!read.cursor || !hasGrown || items.length >= atLeast) return read;
  }
}

/** Photos and films that were thrown away and can still come back. */
export function RecentlyDeletedPage({ client, tileSize, belowTitleBar, refreshKey = 0, onBack }: DetailPageProps) {
  const { t } = useTranslation("content");
  const confirm = useConfirm();
  const [listed, setListed] = useState<Listed>({ items: [], cursor: "", total: undefined, state: "loading" });
  const [chosen, setChosen] = useState(NOTHING);
  /** What runs, and how far it is once everything that it is about is known. */
  const [running, setRunning] = useState<{ action: "restore" | "purge"; done?: number; total?: number }>();
  const isBusy = running !== undefined;
  const [attempt, setAttempt] = useState(0);
  const isThere = useIsThere();
  const { items, cursor, state } = listed;

  const last = items.at(-1);
  useEffect(() => {
    // A cover of a scene may be among what was deleted.
    const { isOver, end } = ownLife(() => last !== undefined);
    const paths = items.map(({ original_path }) => original_path);
    void reconcileDeletedSceneAlbumCovers(client, paths, () => !isOver());
    return end;
  }, [client, items, last]);
  const listedNow = useEffectEvent(() => items.length);
  useEffect(() => {
    const { isOver, end } = ownLife(() => attempt + refreshKey >= 0);
    readBin(client, "", listedNow()).then(
      (page) => !isOver() && setListed({ ...page, state: "idle" }),
      (error: unknown) => {
        console.warn("[photos] the bin can't be read", error);
        if (!isOver()) setListed((before) => ({ ...before, state: "failed" }));
      },
    );
    return end;
  }, [client, attempt, refreshKey]);

  const look = async () => {
    const page = await client.listRecycleMedia({ limit: 1 });
    const [newest] = mediaOf(page).items;
    const isOther = newest !== undefined && newest.id !== items[0]?.id;
    if (isOther || state === "failed" || finite(page["total"]) !== listed.total) setAttempt((before) => before + 1);
  };
  useNews(() => {
    if (state !== "loading" && !isBusy)
      look().catch((error: unknown) => console.info("[photos] the bin can't be looked at again", error));
  });

  const more = async () => {
    if (!cursor || state !== "idle") return;
    setListed({ ...listed, state: "loading" });
    try {
      const page = await readBin(client, cursor);
      setListed((now) =>
        now.cursor === cursor
          ? { ...page, items: mergePage(now.items, page.items, ({ id }) => String(id)), state: "idle" }
          : now,
      );
    } catch (cause) {
      notify.error(t("recycle.loadFailed"), { cause });
      setListed((now) => ({ ...now, state: "idle" }));
    }
  };

  const act = async (action: "restore" | "purge", which?: readonly Id[]) => {
    const isPurge = action === "purge";
    const isSure = await confirm({
      title: t(isPurge ? "recycle.confirmPurgeTitle" : "photoAlbum.bin.restoreTitle"),
      description: t(
        which
          ? isPurge
            ? "recycle.confirmPurgeMessage"
            : "photoAlbum.bin.restoreDescription"
          : isPurge
            ? "photoAlbum.bin.purgeAllDescription"
            : "photoAlbum.bin.restoreAllDescription",
      ),
      confirmLabel: t(isPurge ? "recycle.purge" : "recycle.restore"),
      ...(isPurge && { tone: "destructive" }),
    });
    if (!isSure || isBusy) return;
    const request = capturePhotoRequest(client, () => client.deviceSn);
    const isCurrent = () => isThere() && request.isCurrent();
    setRunning({ action });
    try {
      const ids = which ?? (await collectPhotoRecycleIds(client, isCurrent));
      const tell = (done: number, total: number) => setRunning({ action, done, total });
      const outcome = await runPhotoRecycleAction(client, action, ids, isCurrent, tell);
      const { attempted, restored, renamed, purged } = outcome;
      const left = isPurge ? Math.max(0, attempted - purged) : outcome.skipped;
      const notes = [
        ...(renamed ? [t("recycle.restoreRenamed", { count: renamed })] : []),
        ...(left ? [t("recycle.restoreSkipped", { count: left })] : []),
      ];
      const done = isPurge
        ? t("recycle.purgeSuccess", { count: purged })
        : t("recycle.restoreSuccess", { count: restored });
      notify[left ? "warning" : "success"](done, { description: notes.join(" · ") || undefined });
      const over = ids.map((id) => `bin:${id}`);
      // Those that were chosen meanwhile stay so.
      setChosen((now) => withoutThose(now, over));
    } catch (cause) {
      if (cause instanceof StaleBinError || !isCurrent()) return;
      const text = changeFailureText(cause, t(isPurge ? "recycle.purgeFailed" : "recycle.restoreFailed"));
      const reason = cause instanceof IncompleteBinError ? cause.message : failureReason(cause);
      notify.error(text, { cause, description: reason === text ? undefined : reason });
    } finally {
      clearStorageBreakdownCache(client.deviceSn);
      if (isThere()) {
        setRunning(undefined);
        setAttempt((before) => before + 1);
      }
    }
  };

  const ids = items.filter(({ id }) => chosen.has(`bin:${id}`)).map(({ id }) => id);
  const latestMore = useRef(more);
  useLayoutEffect(() => {
    latestMore.current = more;
  });
  const source = useMemo(
    () => ({
      ...listSource(items.map(mediumOf)),
      show: (_: number, end: number) => {
        if (end > items.length - AHEAD) void latestMore.current();
      },
    }),
    [items],
  );
  const which = ids.length ? ids : undefined;
  return (
    <>
      <DesktopModuleHeader
        titlebar={!belowTitleBar}
        start={
          <>
            <BackToAlbums onBack={onBack} />
            <h2 className="-ms-4 truncate text-small font-semibold">{t("photoAlbum.bin.title")}</h2>
          </>
        }
        end={
          items.length > 0 && (
            <>
              <p role="status" className="text-footnote text-tertiary tabular-nums">
                {running?.total
                  ? t("photoAlbum.bin.progress", {
                      done: counted(running.done ?? 0).amount,
                      total: counted(running.total).amount,
                    })
                  : which && t("photoAlbum.selected", counted(ids.length))}
              </p>
              <Button
                variant="outline"
                size="sm"
                busy={running?.action === "restore"}
                disabled={isBusy}
                onClick={() => void act("restore", which)}
              >
                {t(which ? "recycle.restore" : "photoAlbum.bin.restoreAll")}
              </Button>
              <Button
                variant="outline"
                size="sm"
                busy={running?.action === "purge"}
                disabled={isBusy}
                onClick={() => void act("purge", which)}
              >
                {t(which ? "recycle.purge" : "photoAlbum.bin.purgeAll")}
              </Button>
            </>
          )
        }
      />
      {state === "failed" && !items.length ? (
        <DataUnavailableState
          className="flex-1"
          availability="failed"
          onAction={() => setAttempt((before) => before + 1)}
        />
      ) : state === "idle" && !items.length ? (
        <EmptyState
          className="flex-1"
          icon={Trash2}
          title={t("recycle.emptyTitle")}
          description={t("photoAlbum.bin.emptyDescription")}
        />
      ) : (
        <div className="flex min-h-0 flex-1 pe-6">
          <MediaTimelineGrid
            client={client}
            source={source}
            listKey="bin"
            mode="day"
            tileSize={tileSize}
            selected={chosen}
            fixed={NOTHING}
            onSelect={setChosen}
          />
        </div>
      )}
    </>
  );
}
