import { Copy, Download, FolderInput, Trash2, X } from "lucide-react";
import type { NasFileItem } from "#shared/device-files.ts";
import { Checkbox } from "#src/components/ui/checkbox.tsx";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { uiLocale, useTranslation } from "#src/i18n/content.ts";
import type { GroupAccess } from "#src/services/device-files/roots.ts";

type SelectionBarProps = {
  count: number;
  allChecked: boolean;
  access: GroupAccess;
  items: () => NasFileItem[];
  onToggleAll: () => void;
  onDownload: (items: NasFileItem[]) => void;
  onCopy: (items: NasFileItem[]) => void;
  onMove: (items: NasFileItem[]) => void;
  onDelete: (items: NasFileItem[]) => void;
  onDone: () => void;
};

/** What can be done with all that is checked. */
export function SelectionBar(props: SelectionBarProps) {
  const { count, allChecked, access, items, onToggleAll, onDone } = props;
  const { t } = useTranslation("content");
  const button = (label: string, icon: React.ReactNode, act: (items: NasFileItem[]) => void, isOff = count === 0) => (
    <IconTooltipButton
      label={label}
      disabled={isOff}
      className="grid size-7 shrink-0 cursor-pointer place-items-center rounded-control text-rest hover:bg-track hover:text-primary disabled:cursor-not-allowed disabled:opacity-40"
      onClick={() => act(items())}
    >
      {icon}
    </IconTooltipButton>
  );
  const look = { size: 16, strokeWidth: 1.75, "aria-hidden": true } as const;
  return (
    <div role="toolbar" className="mb-1 flex h-9 shrink-0 items-center gap-0.5 rounded-control bg-fill pr-1 pl-3">
      <Checkbox aria-label={t("contextLibrary.select.all")} checked={allChecked} onCheckedChange={onToggleAll} />
      <span role="status" className="ml-2 min-w-0 flex-1 truncate text-footnote text-secondary tabular-nums">
        {t("contextLibrary.select.count", { count, shown: count.toLocaleString(uiLocale()) })}
      </span>
      {button(t("contextLibrary.menu.download"), <Download {...look} />, props.onDownload)}
      {button(t("contextLibrary.menu.copy"), <Copy {...look} />, props.onCopy)}
      {button(t("contextLibrary.menu.moveTo"), <FolderInput {...look} />, props.onMove, count === 0 || !access.canTake)}
      {button(t("contextLibrary.menu.delete"), <Trash2 {...look} />, props.onDelete, count === 0 || !access.canDelete)}
      {button(t("contextLibrary.select.done"), <X {...look} />, onDone, false)}
    </div>
  );
}
