import { cn } from "./class-names.ts";

/** The edge of a four by four grid, clockwise from the upper left corner. */
const tiles = Array.from({ length: 12 }, (_, index) => {
  const [side, step] = [Math.floor(index / 3), index % 3];
  return [
    { column: step, row: 0 },
    { column: 3, row: step },
    { column: 3 - step, row: 3 },
    { column: 0, row: 3 - step },
  ][side]!;
});

type MarkProps = {
  /** The light rests on one tile, goes round while an agent works, and is out while the device is away. */
  state?: "rest" | "working" | "away";
  /** In px; multiples of 15 keep the tiles sharp. */
  size?: number;
  className?: string | undefined;
};

/** The mark of the house: twelve tiles around an open room. */
export const Mark = ({ state = "rest", size = 15, className }: MarkProps) => (
  <span
    aria-hidden
    data-state={state}
    className={cn(
      "relative inline-block size-3.75 shrink-0",
      state === "away" ? "text-rest" : "text-mark",
      // Scrolled away, it would go on costing time with every change of the page.
      state === "working" && "[content-visibility:auto]",
      className,
    )}
    style={size === 15 ? undefined : { zoom: size / 15 }}
  >
    <svg viewBox="0 0 15 15" className="size-full" fill="currentColor">
      {tiles.map(({ column, row }) => (
        <rect key={`${column} ${row}`} x={column * 4} y={row * 4} width="3" height="3" rx="0.54" />
      ))}
    </svg>
    {state !== "away" && <span className={cn("mark-light", state === "working" && "mark-light-going")} />}
  </span>
);
