import { ArrowDown, ArrowUp, ChevronDown } from "lucide-react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { uiLocale, useTranslation } from "#src/i18n/content.ts";
import { type Sort, SORT_MODES, type SortMode } from "./places.ts";

/** Without an order the list has its own. */
type OrderProps = { sort: Sort | undefined; onSort: (mode: SortMode) => void };

const COLUMNS = [
  ["name", "flex-1"],
  ["size", "hidden w-20 justify-end @md:flex"],
  ["type", "hidden w-24 @2xl:flex"],
  ["time", "w-22 justify-end @md:w-28"],
] as const satisfies [SortMode, string][];

/** The columns. The device puts the whole list in their order. */
export function FileTableHeader({ sort, onSort }: OrderProps) {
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

/** Above pictures: how many there are, and a menu in place of the columns. */
export function FileGridHeader({ total, sort, onSort }: OrderProps & { total: number }) {
  const { t } = useTranslation("content");
  return (
    <div
      role="row"
      className="sticky top-0 z-10 -mr-[calc(12px-var(--scrollbar,0px))] -ml-3 flex h-10 items-center bg-surface pr-[calc(24px-var(--scrollbar,0px))] pl-6 text-footnote text-tertiary"
    >
      <span role="columnheader" className="flex-1">
        {t("files.itemCount", { count: total, shown: total.toLocaleString(uiLocale()) })}
      </span>
      {sort && (
        <span role="columnheader" aria-label={t(`files.columns.${sort.mode}`)} className="flex">
          <Dropdown
            placement="bottomRight"
            items={SORT_MODES.map((mode) => ({
              key: mode,
              label: t(`files.columns.${mode}`),
              selected: mode === sort.mode,
            }))}
            onSelect={(key) => onSort(key as SortMode)}
          >
            <Button variant="ghost" size="toolbar" className="-mr-2 px-2 text-secondary">
              {t(`files.columns.${sort.mode}`)}
              <ChevronDown className="size-3.5" aria-hidden />
            </Button>
          </Dropdown>
        </span>
      )}
    </div>
  );
}
