import * as Primitive from "radix-ui/tooltip";
import type { ComponentProps } from "react";
import { cn } from "./class-names.ts";
import { TOOLTIP_Z } from "./overlay/layers.ts";
import { getOverlayRoot } from "./overlay/overlay-root.ts";
import { titlebarInset } from "./window/titlebar-inset.ts";

export const TOOLTIP_DELAY_MS = 500;
const TITLEBAR_CLEARANCE = 4;

/** An explanation beside a control. For the name of an icon button, an `aria-label` is enough. */
export const Tooltip = (props: ComponentProps<typeof Primitive.Root>) => (
  <Primitive.Provider delayDuration={TOOLTIP_DELAY_MS}>
    <Primitive.Root {...props} />
  </Primitive.Provider>
);

export const TooltipTrigger = (props: ComponentProps<typeof Primitive.Trigger>) => (
  <Primitive.Trigger data-slot="tooltip-trigger" {...props} />
);

type Padding = NonNullable<ComponentProps<typeof Primitive.Content>["collisionPadding"]>;

/** Keeps a tooltip out of the window's title bar, where the system draws its own controls. */
export function tooltipCollisionPadding(padding?: Padding, inset = titlebarInset()): Padding | undefined {
  if (inset <= 0) return padding;
  const top = inset + TITLEBAR_CLEARANCE;
  if (padding === undefined) return { top };
  if (typeof padding === "number")
    return { top: Math.max(top, padding), right: padding, bottom: padding, left: padding };
  return { ...padding, top: Math.max(top, padding.top ?? 0) };
}

type TooltipContentProps = ComponentProps<typeof Primitive.Content> & { variant?: "default" | "danger" };

export function TooltipContent({
  variant = "default",
  sideOffset = 4,
  collisionPadding,
  className,
  style,
  ...props
}: TooltipContentProps) {
  const padding = tooltipCollisionPadding(collisionPadding);
  return (
    <Primitive.Portal container={getOverlayRoot()}>
      <Primitive.Content
        data-slot="tooltip-content"
        sideOffset={sideOffset}
        {...(padding !== undefined && { collisionPadding: padding })}
        className={cn(
          "motion-pop max-w-80 rounded-control border px-2.5 py-1.5 text-caption wrap-anywhere shadow-float select-none",
          variant === "danger" ? "border-error-soft bg-danger text-on-brand" : "border-line bg-elevated text-primary",
          className,
        )}
        style={{ zIndex: TOOLTIP_Z, ...style }}
        {...props}
      />
    </Primitive.Portal>
  );
}
