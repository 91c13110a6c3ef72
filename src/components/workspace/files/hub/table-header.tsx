import { ArrowDown, ArrowUp } from "lucide-react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/content.ts";
import type { Sort, SortMode } from "./places.ts";

type FileTableHeaderProps = { sort: Sort | undefined; onSort: (mode: SortMode) => void };

const COLUMNS = [
  ["name", "flex-1"],
  ["size", "hidden w-20 justify-end @md:flex"],
  ["type", "hidden w-24 @2xl:flex"],
  ["time", "w-22 justify-end @md:w-28"],
] as const satisfies [SortMode, string][];

/** The columns. The device puts the whole list in their order. */
export function FileTableHeader({ sort, onSort }: FileTableHeaderProps) {
  const { t } = useTranslation("content");
  return (
    <div
      role="row"
      data-photo-selection-ignore=""
      className="@container sticky top-0 z-10 flex h-9 items-center gap-3 bg-surface px-3 text-footnote text-secondary"
    >
      {COLUMNS.map(([mode, className]) => {
        const isActive = sort?.mode === mode;
        const order = isActive ? (sort.direction === "asc" ? "ascending" : "descending") : "none";
        const Arrow = sort?.direction === "asc" ? ArrowUp : ArrowDown;
        return (
          <div
            key={mode}
            role="columnheader"
            aria-sort={sort ? order : undefined}
            className={cn("flex shrink-0", className)}
          >
            {sort ? (
              <button
                type="button"
                className={cn(
                  "flex cursor-pointer items-center gap-1 hover:text-primary",
                  isActive && "font-medium text-primary",
                )}
                onClick={() => onSort(mode)}
              >
                {t(`files.columns.${mode}`)}
                {isActive && <Arrow data-sort-indicator="" className="size-3" aria-hidden />}
              </button>
            ) : (
              t(`files.columns.${mode}`)
            )}
          </div>
        );
      })}
    </div>
  );
}
