import { Trash2, Undo2 } from "lucide-react";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { Virtualizer } from "virtua";
import { Button } from "#src/components/ui/button.tsx";
import { Checkbox } from "#src/components/ui/checkbox.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { uiLocale, useTranslation } from "#src/i18n/content.ts";
import type { LocalServerClient, NasSpace } from "#src/services/local-server/index.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { FileTypeIcon } from "#src/components/preview/file-type-icon.tsx";
import { useShownPlace } from "../shown-place.ts";
import { type RecycleConfirm, RecycleContextDialogs } from "./recycle-dialogs.tsx";
import type { RecycleEntry } from "#src/services/local-server/domains/recycle.ts";
import { momentText } from "#src/utils/moment-text.ts";
import { withoutThose } from "#src/utils/without-those.ts";
import { RecycleSortButton } from "./recycle-sort-button.tsx";
import { type RecycleField, type RecycleOrder, useRecycleBin } from "./use-recycle-bin.ts";

type RecycleBinViewProps = {
  client: LocalServerClient | null;
  /** "context" within the library, whose sheet it fills. */
  variant: "context" | "hub";
  spaces: readonly NasSpace[];
  /** Another value has the list read again. */
  refreshToken?: string | number;
  onRestored: (dirs: string[]) => void;
};

export const RecycleBinView = ({ refreshToken = 0, ...props }: RecycleBinViewProps) => (
  <RecycleBin key={refreshToken} {...props} />
);

/** Where there is little room, sizes give way to names, and the time goes below its day; at last both go below the name. */
const COLUMNS =
  "grid grid-cols-[16px_16px_minmax(0,1fr)_auto] items-center gap-x-3 px-6 @md:grid-cols-[16px_16px_minmax(0,1fr)_104px_64px] @2xl:grid-cols-[16px_16px_minmax(0,1fr)_72px_168px_64px]";

/** What was deleted, and how to have it back. */
function RecycleBin({ client, spaces, onRestored }: Omit<RecycleBinViewProps, "refreshToken">) {
  const { t } = useTranslation("content");
  const [sort, setSort] = useState<RecycleOrder>({ field: "deleted_at", order: "desc" });
  const [chosen, setChosen] = useState<ReadonlySet<RecycleEntry["id"]>>(new Set());
  const [isChoosing, setChoosing] = useState(false);
  const [confirm, setConfirm] = useState<RecycleConfirm | null>(null);
  const bin = useRecycleBin({ client, sort, onRestored });
  const { items, state, hasLoaded, hasMore, busy } = bin;
  // What may turn out to be empty has no heading yet.
  const [isKnown, setKnown] = useState(false);
  if (hasLoaded && !isKnown) setKnown(true);
  const scroller = useRef<HTMLDivElement>(null);
  const shownPlace = useShownPlace(spaces);

  const ids = items.filter(({ id }) => chosen.has(id)).map(({ id }) => id);
  const allChosen = items.length > 0 && !hasMore && ids.length === items.length;
  /** What was chosen meanwhile stays so, and what has failed, to be tried again. */
  const finish = async (work: Promise<boolean>, which: readonly RecycleEntry["id"][] = []) => {
    if (await work) setChosen((now) => withoutThose(now, which));
    setConfirm(null);
  };
  const chooseAll = async () => {
    if (allChosen) return setChosen(new Set());
    setChoosing(true);
    const all = await bin.all();
    if (all) setChosen(new Set(all.map(({ id }) => id)));
    return setChoosing(false);
  };
  const restore = (which: readonly RecycleEntry["id"][]) => void finish(bin.restore(which), which);
  const toggle = (id: RecycleEntry["id"]) => {
    const next = new Set(chosen);
    if (!next.delete(id)) next.add(id);
    setChosen(next);
  };
  const onSort = (field: RecycleField) =>
    setSort(({ field: before, order }) => ({
      field,
      order: field === before ? (order === "asc" ? "desc" : "asc") : field === "name" ? "asc" : "desc",
    }));
  const heading = { sortBy: sort.field, order: sort.order, onSort };

  if (state === "failed" && items.length === 0)
    return <DataUnavailableState availability="failed" className="flex-1" onAction={bin.reload} />;
  if (hasLoaded && items.length === 0)
    return (
      <EmptyState
        className="flex-1"
        icon={Trash2}
        title={t("recycle.emptyTitle")}
        description={t("recycle.emptyDescription")}
      />
    );
  return (
    <div className="@container flex min-h-0 flex-1 flex-col">
      <div
        className={cn("flex min-h-14 shrink-0 flex-wrap items-center gap-2 py-2 pr-4 pl-6", !isKnown && "invisible")}
      >
        <p role="status" className="min-w-40 flex-1 text-small text-secondary">
          {ids.length > 0
            ? t("contextLibrary.select.count", { count: ids.length, shown: ids.length.toLocaleString(uiLocale()) })
            : t("recycle.note")}
        </p>
        {ids.length > 0 ? (
          <>
            <Button variant="outline" size="sm" busy={busy} onClick={() => restore(ids)}>
              {t("recycle.restore")}
            </Button>
            <Button variant="outline" size="sm" disabled={busy} onClick={() => setConfirm({ kind: "purge", ids })}>
              {t("recycle.purge")}
            </Button>
          </>
        ) : (
          <Button
            variant="outline"
            size="sm"
            disabled={busy || !hasLoaded}
            onClick={() => setConfirm({ kind: "empty" })}
          >
            {t("recycle.empty")}
          </Button>
        )}
      </div>
      <div
        className={cn(
          COLUMNS,
          "h-9 shrink-0 border-b border-line text-footnote font-medium text-tertiary",
          !isKnown && "invisible",
        )}
      >
        <Checkbox
          aria-label={t("contextLibrary.select.all")}
          checked={allChosen}
          disabled={isChoosing}
          onCheckedChange={() => void chooseAll()}
        />
        <span />
        <RecycleSortButton label={t("recycle.name")} field="name" {...heading} />
        <RecycleSortButton
          label={t("fileDetail.size")}
          field="size"
          {...heading}
          className="hidden justify-end @2xl:flex"
        />
        <RecycleSortButton label={t("recycle.deletedAt")} field="deleted_at" {...heading} />
        <span className="hidden @md:block" />
      </div>
      <div ref={scroller} className="min-h-0 flex-1 overflow-y-auto pb-6">
        <Virtualizer scrollRef={scroller} data={items} itemSize={52}>
          {(entry) => (
            <Row
              key={entry.id}
              entry={entry}
              place={shownPlace(entry.original_path)}
              isChosen={chosen.has(entry.id)}
              busy={busy}
              onToggle={toggle}
              onRestore={() => restore([entry.id])}
              onPurge={() => setConfirm({ kind: "purge", ids: [entry.id], name: entry.filename })}
            />
          )}
        </Virtualizer>
        {state === "failed" && (
          <div className="flex items-center gap-3 px-6 py-3 text-small text-secondary">
            {t("recycle.loadFailed")}
            <Button variant="outline" size="sm" onClick={bin.reload}>
              {t("contextLibrary.tree.retry")}
            </Button>
          </div>
        )}
        {hasMore && state !== "failed" && (
          <More key={`${sort.field} ${sort.order} ${items.length} ${state}`} onNear={bin.loadMore} />
        )}
      </div>
      <RecycleContextDialogs
        confirm={confirm}
        busy={busy}
        onConfirmChange={setConfirm}
        onConfirmEmpty={() => void finish(bin.empty())}
        onConfirmPurge={(which) => void finish(bin.purge(which), which)}
      />
    </div>
  );
}

type RowProps = {
  entry: RecycleEntry;
  place: string;
  isChosen: boolean;
  busy: boolean;
  onToggle: (id: RecycleEntry["id"]) => void;
  onRestore: () => void;
  onPurge: () => void;
};

function Row({ entry, place, isChosen, busy, onToggle, onRestore, onPurge }: RowProps) {
  const { t } = useTranslation("content");
  const { id, filename, is_dir: isFolder, file_type: fileType, size, deleted_at: deletedAt } = entry;
  const deleted = deletedAt > 0 ? momentText(deletedAt * 1000) : "";
  const action =
    "grid size-7 cursor-pointer place-items-center rounded-control text-rest shown-near group-focus-within/row:opacity-100 group-hover/row:opacity-100 hover:bg-fill-hover hover:text-primary";
  const look = { size: 16, strokeWidth: 1.75, "aria-hidden": true } as const;
  return (
    <div
      data-recycled={id}
      className={cn(COLUMNS, "group/row h-17 text-small @md:h-13", isChosen ? "bg-brand-soft" : "hover:bg-fill")}
    >
      <Checkbox aria-label={filename} checked={isChosen} onCheckedChange={() => onToggle(id)} />
      <FileTypeIcon name={isFolder ? "" : filename} fileType={isFolder ? 0 : fileType} />
      <span className="min-w-0">
        <span dir="auto" className="block truncate text-left" title={filename}>
          {filename}
        </span>
        <span className="block truncate text-caption text-tertiary" title={place}>
          {place}
        </span>
        <span className="block truncate text-caption text-tertiary tabular-nums @md:hidden">{deleted}</span>
      </span>
      <span className="hidden text-right text-footnote text-tertiary tabular-nums @2xl:block">
        {isFolder ? "" : formatBytes(size)}
      </span>
      <span className="hidden text-footnote text-tertiary tabular-nums @md:block @2xl:whitespace-nowrap">
        {deleted}
      </span>
      <span className="flex justify-end">
        <IconTooltipButton label={t("recycle.restore")} disabled={busy} className={action} onClick={onRestore}>
          <Undo2 {...look} />
        </IconTooltipButton>
        <IconTooltipButton label={t("recycle.purge")} disabled={busy} className={action} onClick={onPurge}>
          <Trash2 {...look} />
        </IconTooltipButton>
      </span>
    </div>
  );
}

/** The end of what is listed so far. The next page comes when it is nearly reached. */
function More({ onNear }: { onNear: () => void }) {
  const element = useRef<HTMLDivElement>(null);
  const near = useEffectEvent(onNear);
  useEffect(() => {
    if (!element.current) return;
    // Who scrolls quickly may have passed it several times since the last call.
    const observer = new IntersectionObserver((seen) => seen.some(({ isIntersecting }) => isIntersecting) && near(), {
      rootMargin: "600px",
    });
    observer.observe(element.current);
    return () => observer.disconnect();
  }, []);
  return (
    <div ref={element}>
      {[0, 1, 2].map((at) => (
        <div key={at} className={cn(COLUMNS, "h-11")}>
          <Skeleton className="size-4" />
          <Skeleton className="size-4" />
          <Skeleton className="h-3.5 w-1/2" />
        </div>
      ))}
    </div>
  );
}
