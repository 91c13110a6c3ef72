import { Clock, Ellipsis, LoaderCircle, X } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Dropdown, type MenuItem } from "#src/components/ui/dropdown.tsx";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { ModuleBackButton } from "#src/components/ui/window/module-back-button.tsx";
import { useTranslation } from "#src/i18n/schedule.ts";

type TaskHeaderProps = {
  onBack: () => void;
  /** It stands beside the list, which stays; else it has taken its place. */
  isBeside: boolean;
  children?: ReactNode;
};

/** The bar over a task. */
export function TaskHeader({ onBack, isBeside, children }: TaskHeaderProps) {
  const { t } = useTranslation(["schedule", "common"]);
  return (
    <header
      data-desktop-module-header={isBeside ? undefined : ""}
      className="relative z-100 flex h-14 shrink-0 items-center gap-3 border-b border-line pr-4 pl-6 window-drag [--sign:var(--icon-rest)]"
    >
      {!isBeside && <ModuleBackButton aria-label={t("schedule:taskDetail.back")} onClick={onBack} />}
      <h2
        data-route-focus-anchor={isBeside ? undefined : ""}
        tabIndex={-1}
        className="text-small font-semibold outline-none"
      >
        {t("schedule:taskDetail.title")}
      </h2>
      <div data-titlebar-control="" className="ml-auto flex items-center gap-1">
        {children}
        {isBeside && (
          <Button variant="ghost" size="toolbar-icon" aria-label={t("common:close")} onClick={onBack}>
            <X />
          </Button>
        )}
      </div>
    </header>
  );
}

export function TaskMenu({ items }: { items: readonly MenuItem[] }) {
  const { t } = useTranslation("schedule");
  return (
    <Dropdown items={items} onSelect={() => {}} placement="bottomRight">
      <Button variant="ghost" size="toolbar-icon" aria-label={t("actions.moreHere")}>
        <Ellipsis />
      </Button>
    </Dropdown>
  );
}

type PlaceholderProps = { state: "loading" | "gone"; onBack: () => void; isBeside?: boolean };

/** In the place of a task that isn't there yet, or no longer. */
export function TaskDetailPlaceholderPage({ state, onBack, isBeside = false }: PlaceholderProps) {
  const { t } = useTranslation("schedule");
  return (
    <>
      <TaskHeader onBack={onBack} isBeside={isBeside} />
      {state === "loading" ? (
        <div role="status" aria-label={t("a11y.tasksLoading")} className="grid flex-1 place-items-center">
          <LoaderCircle className="motion-turn size-6 text-tertiary" aria-hidden />
        </div>
      ) : (
        <EmptyState
          icon={Clock}
          title={t("taskDetail.gone")}
          className="flex-1"
          action={
            <Button variant="outline" size="sm" onClick={onBack}>
              {t("taskDetail.back")}
            </Button>
          }
        />
      )}
    </>
  );
}
