import { ArrowRight, ChevronRight, Folder, LoaderCircle, SlidersHorizontal, X } from "lucide-react";
import type { CSSProperties, ReactNode } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { SearchField } from "#src/components/ui/search-field.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { FileTypeIcon } from "#src/components/preview/file-type-icon.tsx";
import { FACETS, type PickerCategory, type PickerFacetId } from "./picker-roots.ts";
import { PICKER_LIMIT } from "./use-picker-selection.ts";

type Appearance = "legacy" | "standard";
const indent = (depth: number): CSSProperties => ({ paddingInlineStart: 16 + Math.min(depth, 12) * 20 });

type PickerShellProps = {
  appearance?: Appearance;
  title: string;
  subtitle?: string;
  right?: ReactNode;
  onClose: () => void;
  children: ReactNode;
};

/** What all pickers stand in. Whoever opens one gives it a drawer or a dialog. */
export function PickerShell({ appearance = "legacy", title, subtitle, right, onClose, children }: PickerShellProps) {
  const { t: common } = useTranslation();
  return (
    <section className="flex h-full min-h-0 flex-col">
      <header className="flex shrink-0 items-start gap-2 px-5 pt-5 pb-3">
        <div className="min-w-0 flex-1">
          <h2 className={cn("text-title font-semibold", appearance === "legacy" ? "truncate" : "wrap-anywhere")}>
            {title}
          </h2>
          {subtitle && <p className="truncate text-footnote text-tertiary">{subtitle}</p>}
        </div>
        {right}
        <IconTooltipButton
          label={common("close")}
          className="grid size-8 shrink-0 cursor-pointer place-items-center rounded-control text-rest hover:bg-fill hover:text-primary"
          onClick={onClose}
        >
          <X className="size-4" strokeWidth={1.75} aria-hidden />
        </IconTooltipButton>
      </header>
      <div className="flex min-h-0 flex-1 flex-col">{children}</div>
    </section>
  );
}

type PickerSearchBarProps = { value: string; onChange: (text: string) => void; placeholder?: string };

export function PickerSearchBar({ value, onChange, placeholder }: PickerSearchBarProps) {
  const { t } = useTranslation("content");
  const text = placeholder ?? t("picker.searchPlaceholder");
  return <SearchField value={value} onValueChange={onChange} placeholder={text} ariaLabel={text} className="flex-1" />;
}

type PickerConfirmBarProps = { appearance?: Appearance; count: number; onConfirm: () => void; onCancel: () => void };

export function PickerConfirmBar({ appearance = "legacy", count, onConfirm, onCancel }: PickerConfirmBarProps) {
  const { t: common } = useTranslation();
  const { t } = useTranslation("content");
  const isStandard = appearance === "standard";
  const size = isStandard ? "dialog" : "default";
  return (
    <footer className={cn("shrink-0 border-t border-line px-5 py-3", isStandard && "flex items-center gap-3")}>
      <p
        role="status"
        className={cn("text-footnote text-secondary tabular-nums", isStandard ? "flex-1" : "mb-2 text-right")}
      >
        {t("picker.selectedCount", { n: count, limit: PICKER_LIMIT })}
      </p>
      <div className={isStandard ? "flex gap-2" : "grid grid-cols-2 gap-2"}>
        <Button variant="outline" size={size} onClick={onCancel}>
          {common("cancel")}
        </Button>
        <Button size={size} disabled={count === 0} onClick={onConfirm}>
          {t("picker.addCount", { n: count })}
          <ArrowRight className="size-4" aria-hidden />
        </Button>
      </div>
    </footer>
  );
}

type PickerTypeFilterProps = {
  value: PickerFacetId | undefined;
  onChange: (facet: PickerFacetId | undefined) => void;
};

export function PickerTypeFilter({ value, onChange }: PickerTypeFilterProps) {
  const { t } = useTranslation("content");
  return (
    <Dropdown
      placement="bottomRight"
      items={[
        { key: "all", label: t("picker.all"), selected: value === undefined },
        { type: "divider", key: "line" },
        ...FACETS.map(({ id, backendTypes }) => ({
          key: id,
          label: t(`picker.facets.${id}`),
          icon: <FileTypeIcon name="" fileType={backendTypes[0]} />,
          selected: value === id,
        })),
      ]}
      onSelect={(key) => onChange(FACETS.find(({ id }) => id === key)?.id)}
    >
      <Button
        variant="ghost"
        size="toolbar-icon"
        aria-label={t("picker.typeFilter")}
        className={value && "bg-fill text-accent"}
      >
        <SlidersHorizontal className="size-4" strokeWidth={1.75} aria-hidden />
      </Button>
    </Dropdown>
  );
}

export function PickerSectionHeader({ category }: { category: PickerCategory }) {
  const { t } = useTranslation("content");
  return (
    <h3 className="flex items-center gap-2 px-4 pt-3 pb-1 text-footnote font-medium text-secondary">
      <Folder className="size-3.5 text-rest" strokeWidth={1.75} aria-hidden />
      {t(category === "user" ? "picker.user" : "picker.agentSpace")}
    </h3>
  );
}

type PickerRowFolderProps = {
  name: string;
  depth?: number;
  expanded?: boolean;
  loading?: boolean;
  highlighted?: boolean;
  onClick: () => void;
};

export const PickerRowFolder = (props: PickerRowFolderProps) => {
  const { name, depth = 0, expanded = false, loading = false, highlighted = false, onClick } = props;
  return (
    <button
      type="button"
      aria-expanded={expanded}
      className={cn(
        "flex h-9 w-full cursor-pointer items-center gap-2.5 rounded-control pr-3 text-left text-small hover:bg-fill",
        highlighted && "bg-fill",
      )}
      style={indent(depth)}
      onClick={onClick}
    >
      <Folder className="size-4 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
      <span dir="auto" className="min-w-0 flex-1 truncate text-left">
        {name}
      </span>
      {loading ? (
        <LoaderCircle className="size-3.5 shrink-0 motion-turn text-rest" aria-hidden />
      ) : (
        <ChevronRight
          className={cn("size-3.5 shrink-0 text-rest transition-transform", expanded && "rotate-90")}
          aria-hidden
        />
      )}
    </button>
  );
};

type PickerRowFileProps = {
  name: string;
  fileType: number;
  size: number;
  pathHint?: string | undefined;
  depth?: number;
  selectedIndex: number;
  disabled: boolean;
  onClick: () => void;
};

export const PickerRowFile = (props: PickerRowFileProps) => {
  const { name, fileType, size, pathHint, depth = 0, selectedIndex, disabled, onClick } = props;
  const isSelected = selectedIndex > 0;
  return (
    <button
      type="button"
      aria-pressed={isSelected}
      disabled={disabled}
      className={cn(
        "flex w-full cursor-pointer items-center gap-2.5 rounded-control py-1.5 pr-3 text-left hover:bg-fill disabled:cursor-default disabled:opacity-45",
        isSelected && "bg-fill",
      )}
      style={indent(depth)}
      onClick={onClick}
    >
      <FileTypeIcon name={name} fileType={fileType} />
      <span className="min-w-0 flex-1">
        <span dir="auto" className="block truncate text-left text-small">
          {name}
        </span>
        <span className="block truncate text-caption text-tertiary">
          {[formatBytes(size), pathHint].filter(Boolean).join(" · ")}
        </span>
      </span>
      <span
        className={cn(
          "grid size-5 shrink-0 place-items-center rounded-full text-caption tabular-nums",
          isSelected ? "bg-brand text-on-brand" : "border border-line-strong",
        )}
      >
        {isSelected && selectedIndex}
      </span>
    </button>
  );
};
