import { CircleAlert, Pin } from "lucide-react";
import { useRef } from "react";
import { Virtualizer } from "virtua";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { Explanation } from "#src/components/ui/explanation.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/snapshot.ts";
import type { Snapshot, SnapshotApi } from "#src/services/local-server/domains/snapshots.ts";
import type { SnapshotFailure } from "#src/stores/snapshots/failure-history.ts";
import { useSnapshotStore } from "#src/stores/snapshots/store.ts";
import { snapshotDay, snapshotTypeLabel } from "./labels.ts";

type Row = { key: string; at: number } & (
  | { heading: string }
  | { snapshot: Snapshot; label: string }
  | { reason: string; label: string }
);

/** Snapshots and tries that have failed, the newest first, below the days or months that they belong to. */
function rowsOf(snapshots: readonly Snapshot[], failures: readonly SnapshotFailure[], isWhole: boolean): Row[] {
  const oldest = snapshots.at(-1)?.takenAt ?? 0;
  const all = [
    ...snapshots.map((snapshot) => ({ key: snapshot.id, at: snapshot.takenAt, snapshot })),
    // Older ones come with the snapshots around them.
    ...failures
      .filter(({ takenAt }) => isWhole || takenAt >= oldest)
      .map(({ attemptId, takenAt, reason }) => ({ key: attemptId, at: takenAt, reason })),
  ].toSorted((a, b) => b.at - a.at);
  let last = "";
  return all.flatMap((row): Row[] => {
    const { heading, label } = snapshotDay(row.at);
    const isNew = heading !== last;
    last = heading;
    return [...(isNew ? [{ key: heading, at: row.at, heading }] : []), { ...row, label }];
  });
}

type SnapshotListProps = {
  api: SnapshotApi;
  targetId: string;
  failures: readonly SnapshotFailure[];
  chosenId: string | undefined;
  onChoose: (snapshot: Snapshot) => void;
};

/** When a folder was kept. Thousands of snapshots come page by page, as somebody scrolls to them. */
export function SnapshotList({ api, targetId, failures, chosenId, onChoose }: SnapshotListProps) {
  const { t } = useTranslation("snapshot");
  const { snapshots, snapshotsStatus, snapshotsTargetId, snapshotsCursor, ...store } = useSnapshotStore();
  const { snapshotsLoadMoreStatus, loadInitialSnapshots, loadMoreSnapshots } = store;
  const scroller = useRef<HTMLDivElement>(null);
  const isOwn = snapshotsTargetId === targetId;
  const own = isOwn ? snapshots : [];
  const more = () => void loadMoreSnapshots(api, targetId).catch(() => {});

  if (snapshotsStatus === "error" && own.length === 0)
    return (
      <DataUnavailableState
        availability="failed"
        className="flex-1"
        onAction={() => void loadInitialSnapshots(api, targetId)}
      />
    );
  if (!isOwn || (snapshotsStatus === "loading" && own.length === 0))
    return <Skeleton className="mx-5 mt-4 mb-auto h-3.5 w-1/2" />;
  const rows = rowsOf(own, failures, !snapshotsCursor);
  return (
    <div
      ref={scroller}
      className="min-h-0 flex-1 overflow-y-auto px-2 pb-4"
      onScroll={({ currentTarget: { scrollTop, clientHeight, scrollHeight } }) => {
        const isNear = scrollHeight - scrollTop - clientHeight < 2 * clientHeight;
        if (isNear && snapshotsCursor && snapshotsLoadMoreStatus === "idle") more();
      }}
    >
      {rows.length === 0 && <p className="px-3 py-4 text-footnote text-secondary">{t("noSnapshots")}</p>}
      <Virtualizer scrollRef={scroller} data={rows} itemSize={36}>
        {(row) =>
          "heading" in row ? (
            <h3 key={row.key} className="px-3 pt-4 pb-1 text-footnote font-medium text-tertiary">
              {row.heading}
            </h3>
          ) : "snapshot" in row ? (
            <button
              key={row.key}
              type="button"
              data-snapshot={row.key}
              aria-current={row.key === chosenId ? "true" : undefined}
              className={cn(
                "flex h-9 w-full cursor-pointer items-center gap-2 rounded-control px-3 text-left text-small tabular-nums",
                row.key === chosenId ? "bg-brand-soft font-medium" : "hover:bg-fill",
              )}
              onClick={() => onChoose(row.snapshot)}
            >
              <span className="shrink-0">{row.label}</span>
              <span className="min-w-0 flex-1 truncate text-footnote font-normal text-secondary">
                {row.snapshot.description || (row.snapshot.type !== "auto" && snapshotTypeLabel(row.snapshot.type))}
              </span>
              {row.snapshot.keepForever && (
                <Pin className="size-3.5 shrink-0 text-rest" role="img" aria-label={t("keepForever")} />
              )}
            </button>
          ) : (
            <div key={row.key} className="flex min-h-9 items-center gap-2 px-3 text-small text-secondary tabular-nums">
              {row.label}
              <span className="min-w-0 flex-1 truncate text-footnote text-error">{t("card.notTaken")}</span>
              <Explanation label={t("createFailed")} text={row.reason} className="size-6 text-error hover:text-error">
                <CircleAlert className="size-4" strokeWidth={1.75} aria-hidden />
              </Explanation>
            </div>
          )
        }
      </Virtualizer>
      {snapshotsCursor && (
        <Button
          variant="ghost"
          size="sm"
          className="mt-2 w-full"
          busy={snapshotsLoadMoreStatus === "loading"}
          onClick={more}
        >
          {t(snapshotsLoadMoreStatus === "error" ? "retry" : "card.older")}
        </Button>
      )}
    </div>
  );
}
