import { Check } from "lucide-react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/content.ts";

type PhotoTileSelectionProps = { name?: string; selected: boolean; onToggle: () => void; className?: string };

/** The round mark on a tile. `selection.css` says when it shows. */
export function PhotoTileSelection({ name, selected, onToggle, className }: PhotoTileSelectionProps) {
  const { t } = useTranslation("content");
  return (
    <button
      type="button"
      data-photo-tile-select=""
      data-tooltip-disabled="true"
      aria-pressed={selected}
      aria-label={[t("photoAlbum.actions.select"), name].filter(Boolean).join(": ")}
      // The tile itself has the keyboard, and selects with the blank.
      tabIndex={-1}
      className={cn(
        "photo-media-select absolute top-1.5 left-1.5 grid size-5 cursor-pointer place-items-center rounded-full",
        selected
          ? "bg-over-photo text-black"
          : "bg-black/40 text-transparent shadow-[inset_0_0_0_1.5px_var(--over-photo)]",
        className,
      )}
      onClick={(event) => {
        event.stopPropagation();
        onToggle();
      }}
    >
      <Check className="size-3.5" strokeWidth={2.5} aria-hidden />
    </button>
  );
}
