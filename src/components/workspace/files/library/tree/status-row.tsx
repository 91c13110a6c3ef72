import { CircleAlert } from "lucide-react";
import { useEffect, useEffectEvent } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { uiLocale, useTranslation } from "#src/i18n/content.ts";
import "#src/i18n/snapshot.ts";
import { KEY_MARK, placeOf } from "./node-row.tsx";
import { NoteIcon } from "./row-icon.tsx";
import type { StatusRow, SystemRow } from "./rows.ts";

type Common = { id: string; index: number; top: number; hasKeyFocus: boolean };

type StatusRowProps = Common & {
  row: StatusRow;
  onEnsureLoaded: (path: string) => void;
  onLoadMore: (path: string) => void;
};

/** What is to be said of a folder's content: that it is on its way, goes on, or couldn't be had. */
export function ContextTreeStatusRow(props: StatusRowProps) {
  const { row, id, index, top, hasKeyFocus, onEnsureLoaded, onLoadMore } = props;
  const { t } = useTranslation("content");
  const { kind } = row;
  const comeIntoView = useEffectEvent(({ kind: now, path: folder }: StatusRow) => {
    if (now === "loading") onEnsureLoaded(folder);
    if (now === "load-more") onLoadMore(folder);
  });
  useEffect(() => comeIntoView(row), [row]);

  const number = (count: number) => count.toLocaleString(uiLocale());
  const isLoading = kind === "loading" || kind === "verifying";
  return (
    <div
      role="treeitem"
      aria-selected={false}
      id={id}
      aria-level={row.depth + 1}
      data-row={index}
      data-status={kind}
      data-key-focus={hasKeyFocus || undefined}
      className={cn(
        "absolute inset-x-0 flex h-[34px] items-center gap-2 rounded-control pr-3 text-footnote text-tertiary",
        KEY_MARK,
      )}
      style={placeOf(top, row.depth)}
    >
      <span className="w-3.5 shrink-0" aria-hidden />
      {isLoading && (
        <>
          <span className="sr-only">
            {t(kind === "loading" ? "contextLibrary.tree.loading" : "contextLibrary.tree.verifying")}
          </span>
          <Skeleton className="size-4" />
          <Skeleton className="h-3.5 w-2/5" />
        </>
      )}
      {kind === "empty" && t("contextLibrary.tree.empty")}
      {kind === "capped" && (
        <span className="truncate tabular-nums">
          {t("contextLibrary.tree.capped", { shown: number(row.count), total: number(row.total) })}
        </span>
      )}
      {kind === "load-more" && (
        <span className="tabular-nums">
          {t("contextLibrary.tree.loadedOf", { loaded: number(row.loaded), total: number(row.total) })}
        </span>
      )}
      {kind === "guide" && (
        <>
          <span className="min-w-0 truncate">{t(row.guide.textKey)}</span>
          <button type="button" tabIndex={-1} className="shrink-0 cursor-pointer font-medium text-accent">
            {t(row.guide.actionKey)}
          </button>
        </>
      )}
      {kind === "error" && (
        <>
          <CircleAlert size={14} strokeWidth={1.75} className="shrink-0 text-error" aria-hidden />
          <span className="min-w-0 flex-1 truncate" title={row.message || undefined}>
            {row.message || t("contextLibrary.tree.loadFailed")}
          </span>
          <button
            type="button"
            data-part="retry"
            tabIndex={-1}
            className="shrink-0 cursor-pointer font-medium text-accent"
          >
            {t("contextLibrary.tree.retry")}
          </button>
        </>
      )}
    </div>
  );
}

type SystemRowProps = Common & { row: SystemRow; isShown: boolean };

export function ContextTreeSystemRow({ row, id, index, top, hasKeyFocus, isShown }: SystemRowProps) {
  const { t } = useTranslation(["content", "snapshot"]);
  return (
    <div
      role="treeitem"
      id={id}
      aria-level={1}
      aria-selected={isShown}
      data-row={index}
      data-key-focus={hasKeyFocus || undefined}
      className={cn(
        "absolute inset-x-0 flex h-[34px] cursor-pointer items-center gap-2 rounded-control pr-3 text-small select-none",
        isShown
          ? "bg-selected font-medium text-primary shadow-sheet"
          : "text-secondary hover:bg-track hover:text-primary",
        KEY_MARK,
      )}
      style={placeOf(top, 0)}
    >
      <span className="w-3.5 shrink-0" aria-hidden />
      <NoteIcon view={row.note.view} />
      <span className="truncate">{t(row.note.labelKey)}</span>
    </div>
  );
}
