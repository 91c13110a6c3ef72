import { cn } from "#src/components/ui/class-names.ts";
import { IconTooltip } from "#src/components/ui/icon-tooltip.tsx";
import { publicAsset } from "#src/utils/public-asset.ts";
import type { Theme } from "#src/utils/theme/index.ts";

/** The picture of a theme; that of the system's own shows both. */
export const AppearancePreview = ({ value }: { value: Theme }) => (
  <span className="relative block">
    <Picture theme={value === "dark" ? "dark" : "light"} />
    {value === "system" && <Picture theme="dark" className="absolute inset-0 [clip-path:inset(0_0_0_50%)]" />}
  </span>
);

const Picture = ({ theme, className }: { theme: "dark" | "light"; className?: string }) => (
  <img
    src={publicAsset(`settings/theme-preview-${theme}.svg`)}
    alt=""
    draggable={false}
    className={cn("block aspect-[80/54] w-full", className)}
  />
);

type AppearanceOptionProps = { value: Theme; label: string; selected: boolean; onSelect: (value: Theme) => void };

export const AppearanceOption = ({ value, label, selected, onSelect }: AppearanceOptionProps) => (
  <IconTooltip label={label}>
    <button
      type="button"
      aria-label={label}
      aria-pressed={selected}
      className="group/theme w-20 min-w-0 cursor-pointer rounded-card"
      onClick={() => onSelect(value)}
    >
      <span
        className={cn(
          "block rounded-card border-2 p-0.5 transition-colors",
          selected ? "border-brand" : "border-transparent group-hover/theme:border-line-strong",
        )}
      >
        <span className="block overflow-hidden rounded-control shadow-sheet">
          <AppearancePreview value={value} />
        </span>
      </span>
    </button>
  </IconTooltip>
);
