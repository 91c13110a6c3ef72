import { List } from "lucide-react";
import { cn } from "#src/components/ui/class-names.ts";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { SearchField } from "#src/components/ui/search-field.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import { type FileFilter, FILTERS } from "./filters.ts";

type AgentChatFilesHeaderProps = {
  total: number;
  searchQuery: string;
  onSearchChange: (query: string) => void;
  activeFilter: FileFilter;
  onFilterChange: (filter: FileFilter) => void;
  /** Shows everything in one list, newest first. */
  onShowNewest?: (() => void) | undefined;
};

export function AgentChatFilesHeader(props: AgentChatFilesHeaderProps) {
  const { total, searchQuery, onSearchChange, activeFilter, onFilterChange, onShowNewest } = props;
  const { t } = useTranslation("chat");
  return (
    <div
      data-desktop-module-header=""
      data-titlebar-control=""
      className="grid shrink-0 gap-2 border-b border-line px-4 py-3"
    >
      <span role="status" className="sr-only">
        {t("filesHeader.total", { count: total })}
      </span>
      <div data-header-actions="" className="flex items-center gap-1">
        <SearchField
          value={searchQuery}
          onValueChange={onSearchChange}
          placeholder={t("filesHeader.searchPlaceholder")}
          clearLabel={t("filesHeader.clear")}
          className="min-w-0 flex-1"
        />
        {onShowNewest && (
          <IconTooltipButton
            label={t("filesHeader.newest")}
            data-titlebar-control=""
            className="grid size-8 shrink-0 cursor-pointer place-items-center rounded-control text-secondary hover:bg-fill hover:text-primary"
            onClick={onShowNewest}
          >
            <List className="size-4" strokeWidth={1.75} aria-hidden />
          </IconTooltipButton>
        )}
      </div>
      <div className="-mx-4 -my-1 flex scroll-sideways gap-1 px-4 py-1 [scrollbar-width:none]">
        {FILTERS.map(({ id, labelKey }) => (
          <button
            key={id}
            type="button"
            data-titlebar-control=""
            aria-pressed={id === activeFilter}
            className={cn(
              "h-7 shrink-0 cursor-pointer rounded-control px-2.5 text-footnote whitespace-nowrap transition-colors",
              id === activeFilter
                ? "bg-fill font-medium text-primary"
                : "text-secondary hover:bg-fill/60 hover:text-primary",
            )}
            onClick={() => onFilterChange(id)}
          >
            {t(labelKey)}
          </button>
        ))}
      </div>
    </div>
  );
}
