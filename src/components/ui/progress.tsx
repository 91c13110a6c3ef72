import { cn } from "./class-names.ts";

const TILES = 12;

type ProgressProps = {
  /** From 0 to 1. */
  value: number;
  ariaLabel: string;
  className?: string | undefined;
};

/** Known progress: twelve tiles, the one at work lit. */
export function Progress({ value, ariaLabel, className }: ProgressProps) {
  const share = Math.min(1, Math.max(0, value));
  const done = Math.floor(share * TILES);
  return (
    <div
      role="progressbar"
      aria-label={ariaLabel}
      aria-valuenow={Math.round(share * 100)}
      aria-valuemin={0}
      aria-valuemax={100}
      className={cn("grid h-1.5 w-40 grid-cols-12 gap-[3px]", className)}
    >
      {Array.from({ length: TILES }, (_, tile) => (
        <span
          key={tile}
          className={cn(
            "rounded-[1.5px] transition-colors",
            tile < done ? "bg-mark" : tile === done ? "bg-lamp" : "bg-fill-active",
          )}
        />
      ))}
    </div>
  );
}
