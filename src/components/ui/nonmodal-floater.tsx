import type { AriaAttributes, AriaRole, CSSProperties, ReactNode } from "react";
import { createPortal } from "react-dom";
import { cn } from "./class-names.ts";
import { getOverlayRoot } from "./overlay/overlay-root.ts";
import { useOverlayZIndex } from "./overlay/use-overlay-z-index.ts";

type Vertical = "top" | "bottom";
export type FloaterPlacement = "center" | Vertical | `${Vertical}-${"left" | "right" | "center"}`;

const DEFAULT_OFFSET = 24;

/** Where a floater stands in its container. */
export function placementStyle(placement: FloaterPlacement, offsetX: number, offsetY: number): CSSProperties {
  if (placement === "center") {
    return { inset: 0, display: "grid", placeItems: "center", padding: `${offsetY}px ${offsetX}px` };
  }
  const horizontal = placement.endsWith("left")
    ? { left: offsetX }
    : placement.endsWith("right")
      ? { right: offsetX }
      : { left: "50%", transform: "translateX(-50%)" };
  return { ...horizontal, [placement.startsWith("top") ? "top" : "bottom"]: offsetY };
}

type NonmodalFloaterProps = {
  open: boolean;
  placement?: FloaterPlacement;
  offset?: number | undefined;
  offsetX?: number | undefined;
  offsetY?: number | undefined;
  /** "none" lets clicks through to the page. */
  pointerEvents?: "auto" | "none";
  className?: string | undefined;
  contentClassName?: string | undefined;
  role?: AriaRole | undefined;
  ariaLabel?: string | undefined;
  ariaLabelledBy?: string | undefined;
  ariaLive?: AriaAttributes["aria-live"];
  portalContainer?: HTMLElement | null | undefined;
  portalPosition?: "fixed" | "absolute";
  testId?: string | undefined;
  children?: ReactNode;
};

/** Something small in a corner that never stops the work: it takes no keys, traps no focus and closes by its own means. */
export function NonmodalFloater({
  open,
  placement = "bottom-right",
  offset = DEFAULT_OFFSET,
  offsetX = offset,
  offsetY = offset,
  pointerEvents = "auto",
  portalContainer,
  portalPosition = "fixed",
  ...props
}: NonmodalFloaterProps) {
  const z = useOverlayZIndex(open, undefined, "nonmodal", { keyboardOwner: false });
  const container = portalContainer === undefined ? getOverlayRoot() : portalContainer;
  if (z === undefined || !container) return null;
  return createPortal(
    <div
      data-nonmodal-floater=""
      data-placement={placement}
      data-testid={props.testId}
      aria-modal={false}
      className={cn("pointer-events-none", props.className)}
      style={{ position: portalPosition, zIndex: z, ...placementStyle(placement, offsetX, offsetY) }}
    >
      <div
        className={cn(pointerEvents === "auto" && "pointer-events-auto", props.contentClassName)}
        role={props.role}
        aria-label={props.ariaLabel}
        aria-labelledby={props.ariaLabelledBy}
        aria-live={props.ariaLive}
      >
        {props.children}
      </div>
    </div>,
    container,
  );
}
