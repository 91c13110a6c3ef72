import { Search } from "lucide-react";
import { type ReactNode, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { SearchField } from "#src/components/ui/search-field.tsx";
import { Tabs } from "#src/components/ui/tabs.tsx";
import { DesktopModuleHeader } from "#src/components/ui/window/desktop-module-header.tsx";
import { useTranslation } from "#src/i18n/schedule.ts";

type PlannerHeaderProps = {
  query: string;
  /** Undefined where nothing can be searched. */
  onQuery: ((query: string) => void) | undefined;
  children: ReactNode;
};

export function PlannerHeader({ query, onQuery, children }: PlannerHeaderProps) {
  const { t } = useTranslation("schedule");
  const [isSearching, setSearching] = useState(false);
  return (
    <DesktopModuleHeader
      start={
        <h1 data-route-focus-anchor="" tabIndex={-1} className="truncate text-small font-semibold outline-none">
          {t("pageTitle")}
        </h1>
      }
      end={
        <>
          {onQuery && isSearching && (
            <SearchField
              // oxlint-disable-next-line jsx-a11y/no-autofocus -- it takes the place of the button that was pressed
              autoFocus
              value={query}
              onValueChange={onQuery}
              placeholder={t("search")}
              ariaLabel={t("search")}
              className="h-8 w-44 min-w-0"
              onClose={() => {
                onQuery("");
                setSearching(false);
              }}
            />
          )}
          {onQuery && !isSearching && (
            <Button variant="ghost" size="toolbar-icon" aria-label={t("search")} onClick={() => setSearching(true)}>
              <Search />
            </Button>
          )}
          {children}
        </>
      }
    />
  );
}

type PlannerTabsProps = {
  view: "tasks" | "runs";
  onChange: (view: "tasks" | "runs") => void;
  count: number;
  /** Narrows what is listed. */
  filter: ReactNode;
};

export function PlannerTabs({ view, onChange, count, filter }: PlannerTabsProps) {
  const { t } = useTranslation("schedule");
  const tasks = (
    <>
      {t("tabs.tasks")}
      {count > 0 && <span className="ml-1 tabular-nums">{count}</span>}
    </>
  );
  return (
    <div className="sticky top-0 z-10 mb-2 flex items-center justify-between gap-3 border-b border-line bg-surface">
      <Tabs
        items={[
          { id: "tasks", label: tasks },
          { id: "runs", label: t("tabs.runs") },
        ]}
        value={view}
        onChange={(id) => onChange(id as "tasks")}
        ariaLabel={t("tabs.label")}
        className="border-b-0"
      />
      {filter}
    </div>
  );
}
