import { cn } from "#src/components/ui/class-names.ts";
import { AlbumSelectedCheckGlyph } from "../tiles/glyphs.tsx";

type SelectionMarkProps = {
  checked: boolean;
  partial: boolean;
  /** Shows only where it is needed: in a row marked `group/selection-row` that is pointed at. */
  transient?: boolean;
  selectionActive?: boolean;
  className?: string;
};

/** Whether all, some or none of a group are selected. */
export function SelectionMark({
  checked,
  partial,
  transient = false,
  selectionActive = false,
  className,
}: SelectionMarkProps) {
  const state = checked ? "checked" : partial ? "mixed" : "unchecked";
  const isHidden = transient && state === "unchecked" && !selectionActive;
  return (
    <span
      aria-hidden
      data-selection-mark=""
      data-selection-state={state}
      className={cn(
        "grid size-4 shrink-0 place-items-center rounded-full transition-[color,background-color,opacity]",
        state === "unchecked" ? "bg-surface shadow-[inset_0_0_0_1.5px_var(--icon-rest)]" : "bg-primary text-surface",
        isHidden && "shown-near group-focus-within/selection-row:opacity-100 group-hover/selection-row:opacity-100",
        className,
      )}
    >
      {checked && <AlbumSelectedCheckGlyph />}
      {!checked && partial && <span className="h-0.5 w-2 rounded-full bg-current" />}
    </span>
  );
}
