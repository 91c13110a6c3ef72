import { useTranslation } from "#src/i18n/content.ts";
import { type Day, groupKey, partsOf } from "#src/utils/photos/capture-time.ts";
import { titleOf, weekdayOf } from "#src/utils/photos/photo-dates.ts";
import { SelectionMark } from "../selection/selection-mark.tsx";

type GroupHeaderProps = {
  /** The place of its first picture. */
  first: number;
  day: Day;
  top: number;
  /** How many of its pictures are selected. */
  chosen: number;
  count: number;
  isSelecting: boolean;
  isReachable: boolean;
  onFocus: () => void;
  /** Without it, it is only a name. */
  onToggle: (() => void) | undefined;
};

/** The name of a day or month above its pictures, which are all selected by its mark. */
export function GroupHeader({ day, top, chosen, count, isSelecting, onToggle, ...stop }: GroupHeaderProps) {
  const { t } = useTranslation("content");
  const isWhole = chosen >= count;
  return (
    <div
      data-heading-of={stop.first}
      data-group-key={groupKey(day)}
      data-selection-group-key={groupKey(day)}
      className="group/selection-row absolute inset-x-0 flex h-4.5 items-center text-footnote leading-4.5"
      style={{ top }}
    >
      {onToggle && (
        <button
          type="button"
          data-tooltip-disabled="true"
          aria-label={`${t("photoAlbum.actions.select")}: ${titleOf(day)}`}
          aria-pressed={isWhole ? true : chosen > 0 ? "mixed" : false}
          tabIndex={stop.isReachable ? 0 : -1}
          className={`cursor-pointer overflow-hidden rounded-full transition-[width] ${
            isSelecting ? "w-6" : "w-0 touch:w-6 group-hover/selection-row:w-6 focus-visible:w-6"
          }`}
          onFocus={stop.onFocus}
          onClick={onToggle}
        >
          <SelectionMark checked={isWhole} partial={chosen > 0} transient selectionActive={isSelecting} />
        </button>
      )}
      <h2 className="truncate font-semibold">
        {titleOf(day)}
        {partsOf(day).d > 0 && <span className="ml-2 font-normal text-tertiary">{weekdayOf(day)}</span>}
      </h2>
    </div>
  );
}
