import type { KeyboardEvent, PointerEvent } from "react";
import { cn } from "./class-names.ts";

type ResizeHandleProps = {
  /** The side that its panel is anchored on. */
  side: "left" | "right";
  label: string;
  width: number;
  minWidth: number;
  maxWidth: number;
  isDragging: boolean;
  onPointerDown: (event: PointerEvent<HTMLElement>) => void;
  setWidth: (width: number) => void;
  /** A double press brings back the width of the beginning. */
  onReset?: (() => void) | undefined;
  className?: string | undefined;
};

const KEY_STEP = 8;

/** The strip on a panel's edge that changes its width, with the pointer or by key. */
export function ResizeHandle({
  side,
  label,
  isDragging,
  onPointerDown,
  setWidth,
  onReset,
  ...props
}: ResizeHandleProps) {
  const { width, minWidth, maxWidth, className } = props;
  const onKeyDown = (event: KeyboardEvent) => {
    const right = side === "left" ? KEY_STEP : -KEY_STEP;
    const widths: Record<string, number> = {
      ArrowLeft: width - right,
      ArrowRight: width + right,
      Home: minWidth,
      End: maxWidth,
    };
    const next = widths[event.key];
    if (next === undefined) return;
    event.preventDefault();
    setWidth(next);
  };
  return (
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label={label}
      aria-valuemin={minWidth}
      aria-valuemax={maxWidth}
      aria-valuenow={width}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex
      tabIndex={0}
      data-titlebar-control=""
      className={cn(
        "group absolute inset-y-0 z-101 w-2 cursor-col-resize touch-none rounded-full before:absolute before:inset-y-0 before:-inset-x-1",
        side === "left" ? "-right-1" : "-left-2",
        className,
      )}
      onPointerDown={onPointerDown}
      onDoubleClick={onReset}
      onKeyDown={onKeyDown}
    >
      <span
        aria-hidden
        className={cn(
          "absolute inset-y-2 left-1/2 w-px -translate-x-1/2 transition-colors",
          isDragging ? "bg-rest" : "group-hover:bg-line-strong",
        )}
      />
    </div>
  );
}
