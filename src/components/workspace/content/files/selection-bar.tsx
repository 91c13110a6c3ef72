import { X } from "lucide-react";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import type { MenuAction, MenuItem } from "#src/components/ui/menu/items.ts";
import { uiLocale, useTranslation } from "#src/i18n/content.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import type { Selected } from "./use-selection.ts";

type SelectionBarProps = { selected: Selected; total: number; menu: readonly MenuItem[]; onClose: () => void };

const SHOWN = ["copy", "cut", "tags", "compress", "delete"];

/** How much is selected, of how much, and what can be done with it. */
export function SelectionBar({ selected, total, menu, onClose }: SelectionBarProps) {
  const { t } = useTranslation("content");
  const { t: common } = useTranslation();
  const size = [...selected.values()].reduce((sum, item) => sum + (item.is_dir ? 0 : item.size), 0);
  const actions = menu.filter((item): item is MenuAction => item.type !== "divider");
  const download = actions.find(({ key }) => key === "download");
  const count = (number: number) => number.toLocaleString(uiLocale());
  return (
    <div
      role="toolbar"
      aria-label={t("files.selection")}
      className="absolute inset-x-3 bottom-3 z-20 flex h-12 items-center gap-1 rounded-card bg-elevated px-3 text-small shadow-float"
    >
      <span role="status" className="font-medium whitespace-nowrap tabular-nums">
        {t("files.selectedOf", { selected: count(selected.size), total: count(total) })}
      </span>
      <span className="ml-2 flex-1 text-tertiary tabular-nums">{size > 0 && formatBytes(size)}</span>
      {download && (
        <Button variant="outline" size="sm" onClick={download.onClick}>
          {download.icon}
          {download.label}
        </Button>
      )}
      {actions.map((item) => SHOWN.includes(item.key) && !item.disabled && <BarButton key={item.key} item={item} />)}
      <BarButton item={{ key: "close", label: common("close"), icon: <X />, onClick: onClose }} />
    </div>
  );
}

function BarButton({ item }: { item: MenuAction }) {
  const button = (
    <IconTooltipButton
      label={item.label}
      className={cn(
        "grid size-8 cursor-pointer place-items-center rounded-control text-secondary hover:bg-fill hover:text-primary [&_svg]:size-4",
        item.danger && "hover:text-error",
      )}
      {...(!item.children && { onClick: item.onClick })}
    >
      {item.icon}
    </IconTooltipButton>
  );
  if (!item.children) return button;
  const { children } = item;
  return (
    <Dropdown
      items={children}
      placement="topRight"
      menuSemantics
      onSelect={(key) => {
        const chosen = children.find((one) => one.key === key);
        if (chosen && chosen.type !== "divider") chosen.onClick?.();
      }}
    >
      {button}
    </Dropdown>
  );
}
