import type { MenuAction, MenuItem } from "#src/components/ui/menu/items.ts";
import { uiLocale, useTranslation } from "#src/i18n/content.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { FloatingSelectionBar, SelectionBarAction } from "#src/components/workspace/photos/index.ts";
import type { Selected } from "./file-selection.ts";

type SelectionBarProps = {
  selected: Selected;
  /** The device has yet to tell some of it. */
  isPartly: boolean;
  total: number;
  /** There are others, which the device hasn't told. */
  hasMore: boolean;
  menu: readonly MenuItem[];
  onClose: () => void;
};

const SHOWN = ["download", "copy", "cut", "tags", "compress", "delete"];

/** How much is selected, of how much, and what can be done with it. */
export function SelectionBar({ selected, isPartly, total, hasMore, menu, onClose }: SelectionBarProps) {
  const { t } = useTranslation("content");
  const size = [...selected.values()].reduce((sum, item) => sum + (item.is_dir ? 0 : item.size), 0);
  const actions = menu.filter((item): item is MenuAction => item.type !== "divider");
  const count = (number: number) => number.toLocaleString(uiLocale());
  const amount = t("files.selectedOf", {
    selected: count(selected.size),
    total: `${count(total)}${hasMore ? "+" : ""}`,
  });
  return (
    <FloatingSelectionBar
      ariaLabel={t("files.selection")}
      selectionLabel={amount}
      note={size > 0 && formatBytes(size)}
      onCancel={onClose}
    >
      {actions.map(
        (item) =>
          SHOWN.includes(item.key) &&
          !item.disabled && (
            <SelectionBarAction
              {...item}
              key={item.key}
              disabled={isPartly}
              isMain={item.key === "download" || item.key === "delete"}
            />
          ),
      )}
    </FloatingSelectionBar>
  );
}
