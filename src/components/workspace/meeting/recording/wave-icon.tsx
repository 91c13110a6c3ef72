import { useEffect, useRef } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useReducedMotion } from "#src/utils/reduced-motion.ts";

const BARS = ["h-2/5", "h-3/5", "h-full", "h-3/5", "h-2/5"];

type RecordingWaveIconProps = { animated: boolean; levels: () => readonly number[]; className?: string };

/** Five bars that move with the voices. */
export function RecordingWaveIcon({ animated, levels, className }: RecordingWaveIconProps) {
  const bars = useRef<HTMLSpanElement>(null);
  const moves = !useReducedMotion() && animated;
  useEffect(() => {
    const all = [...(bars.current?.children ?? [])] as HTMLElement[];
    if (!moves) {
      for (const bar of all) bar.style.scale = "";
      return undefined;
    }
    let frame = requestAnimationFrame(function draw() {
      const now = levels();
      for (const [at, bar] of all.entries()) {
        const scale = `1 ${Math.min(1.45, 0.15 + 1.3 * (now[at] ?? 0)).toFixed(2)}`;
        if (bar.style.scale !== scale) bar.style.scale = scale;
      }
      frame = requestAnimationFrame(draw);
    });
    return () => cancelAnimationFrame(frame);
  }, [moves, levels]);
  return (
    <span ref={bars} aria-hidden className={cn("flex h-4.5 shrink-0 items-center gap-0.5", className)}>
      {BARS.map((height, at) => (
        <i key={at} className={cn("w-[2.5px] rounded-full bg-current transition-[scale] duration-100", height)} />
      ))}
    </span>
  );
}
