import type { CSSProperties } from "react";
import { cn } from "./class-names.ts";

type SliderProps = {
  value: number;
  min?: number;
  max: number;
  /** "any" where every place between the ends counts. */
  step?: number | "any";
  onChange: (value: number) => void;
  ariaLabel: string;
  /** What a screen reader says in place of the number. */
  valueText?: string;
  disabled?: boolean;
  className?: string;
};

const THUMB =
  "[&::-webkit-slider-thumb]:-mt-[5px] [&::-webkit-slider-thumb]:size-3.5 [&::-webkit-slider-thumb]:appearance-none [&::-webkit-slider-thumb]:rounded-full [&::-webkit-slider-thumb]:bg-elevated [&::-webkit-slider-thumb]:shadow-[0_0_0_1px_var(--line-strong),0_1px_2px_rgb(0_0_0/0.16)] dark:[&::-webkit-slider-thumb]:bg-primary";
const TRACK =
  "[&::-webkit-slider-runnable-track]:h-1 [&::-webkit-slider-runnable-track]:rounded-full [&::-webkit-slider-runnable-track]:bg-[linear-gradient(to_right,var(--icon-rest)_var(--at),var(--bg-fill-active)_var(--at))] rtl:[&::-webkit-slider-runnable-track]:bg-[linear-gradient(to_left,var(--icon-rest)_var(--at),var(--bg-fill-active)_var(--at))]";

/** A value between two ends, by pointer or arrow keys. */
export function Slider({
  value,
  min = 0,
  max,
  step = 1,
  onChange,
  ariaLabel,
  valueText,
  disabled,
  className,
}: SliderProps) {
  const at = max > min ? ((value - min) / (max - min)) * 100 : 0;
  return (
    <input
      type="range"
      aria-label={ariaLabel}
      aria-valuetext={valueText}
      min={min}
      max={max}
      step={step}
      value={value}
      disabled={disabled}
      style={{ "--at": `${at}%` } as CSSProperties}
      className={cn(
        "h-3.5 w-18 cursor-pointer appearance-none rounded-full bg-transparent disabled:cursor-default disabled:opacity-50",
        TRACK,
        THUMB,
        className,
      )}
      onChange={(event) => onChange(event.target.valueAsNumber)}
    />
  );
}
