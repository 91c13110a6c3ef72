import { type ReactNode, type RefObject, useEffect, useEffectEvent, useId, useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import { isComposing } from "#src/utils/composing.ts";
import { cn } from "./class-names.ts";
import type { Placement } from "./menu/place.ts";
import { useMenuHome } from "./menu/portal-container.tsx";
import { usePlacement } from "./menu/use-placement.ts";
import { focusableElements, focusFirstInside, takeFocus } from "./overlay/focus.ts";
import { OverlayContent } from "./overlay/overlay-content.tsx";
import { getOverlayRoot } from "./overlay/overlay-root.ts";
import { isTopOverlay } from "./overlay/overlay-stack.ts";
import { useLastZIndex, useOverlayZIndex } from "./overlay/use-overlay-z-index.ts";
import { usePresence } from "./overlay/use-presence.ts";

type AnchoredPopoverProps = {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** The anchor; its own click toggles `open`. */
  trigger: ReactNode;
  placement?: Exclude<Placement, "rightStart">;
  /** Distance between trigger and panel. */
  gap?: number;
  /** May open on the other side when there is more room. */
  flip?: boolean;
  /** Follows a trigger that moves by itself. */
  trackAnchor?: boolean;
  animatePresence?: boolean;
  /** What takes focus when the panel opens; otherwise its first focus stop does. */
  initialFocusRef?: RefObject<HTMLElement | null> | undefined;
  /** Of the box around the trigger. */
  className?: string | undefined;
  contentClassName?: string | undefined;
  /** By which the trigger can name the panel. */
  contentId?: string | undefined;
  /** Of the panel; otherwise it is called like its trigger. */
  label?: string | undefined;
  children?: ReactNode;
};

/** A small panel that hangs off its trigger, for what is more than a list of actions. */
export function AnchoredPopover({
  open,
  onOpenChange,
  trigger,
  placement = "bottomLeft",
  gap = 6,
  flip = true,
  trackAnchor = false,
  animatePresence = true,
  initialFocusRef,
  className,
  contentClassName,
  contentId,
  label,
  children,
}: AnchoredPopoverProps) {
  const id = useId();
  const anchor = useRef<HTMLSpanElement>(null);
  const panel = useRef<HTMLDivElement>(null);
  const { container } = useMenuHome();
  const z = useOverlayZIndex(open);
  const { present } = usePresence(open, animatePresence ? 150 : 0);
  const zIndex = useLastZIndex(z, present);
  const drawn = present && zIndex !== undefined;
  usePlacement(panel, open && drawn, {
    anchor: () => anchor.current,
    placement,
    sideOffset: gap,
    autoFlip: flip,
    trackAnchor,
    container,
  });

  const isOpen = open && z !== undefined;
  useLayoutEffect(() => {
    const [box, within] = [anchor.current, panel.current];
    if (!isOpen || !within) return;
    if (!takeFocus(initialFocusRef?.current) && !focusFirstInside(within)) within.focus({ preventScroll: true });
    return () => {
      // After React has put focus back itself, and only if nothing else was given it meanwhile.
      queueMicrotask(() => {
        const focused = document.activeElement;
        if (box && (!focused || focused === document.body || within.contains(focused))) focusFirstInside(box);
      });
    };
  }, [isOpen, initialFocusRef]);

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.defaultPrevented || isComposing(event) || z === undefined || !isTopOverlay(z)) return;
    if (event.key === "Escape") {
      event.preventDefault();
      onOpenChange(false);
    }
    if (event.key === "Tab") moveInRing(event, anchor.current, panel.current);
  });
  const onPress = useEffectEvent((event: Event) => {
    if (z === undefined || !isTopOverlay(z) || !(event.target instanceof Element)) return;
    if (event.target.closest("[data-dropdown-popup],[data-sonner-toaster]")) return;
    if (!anchor.current?.contains(event.target) && !panel.current?.contains(event.target)) onOpenChange(false);
  });
  useEffect(() => {
    if (!isOpen) return;
    const keys = (event: KeyboardEvent) => onKeyDown(event);
    const presses = (event: Event) => onPress(event);
    document.addEventListener("keydown", keys);
    document.addEventListener("pointerdown", presses, true);
    return () => {
      document.removeEventListener("keydown", keys);
      document.removeEventListener("pointerdown", presses, true);
    };
  }, [isOpen]);

  return (
    <span ref={anchor} id={id} className={cn("inline-flex min-w-0", className)}>
      {trigger}
      {drawn &&
        createPortal(
          <div
            ref={panel}
            role="dialog"
            id={contentId}
            aria-label={label}
            aria-labelledby={label ? undefined : id}
            tabIndex={-1}
            inert={!open}
            data-state={open ? "open" : "closed"}
            className={cn(
              "max-h-[calc(100vh-16px)] max-w-[calc(100vw-16px)] overflow-y-auto rounded-card bg-elevated p-1.5 text-small text-primary shadow-float outline-none",
              container ? "absolute" : "fixed",
              animatePresence && "motion-pop",
              contentClassName,
            )}
            style={{ zIndex }}
          >
            <OverlayContent open={open} z={z}>
              {children}
            </OverlayContent>
          </div>,
          container ?? getOverlayRoot(),
        )}
    </span>
  );
}

/** Tab goes from the trigger into the panel and round again, unless the user works somewhere else. */
function moveInRing(event: KeyboardEvent, trigger: Element | null, panel: Element | null): void {
  if (!trigger || !panel) return;
  const inside = focusableElements(panel);
  const ring = [...focusableElements(trigger), ...inside];
  const focused = document.activeElement;
  const place = ring.indexOf(focused as HTMLElement);
  const isElsewhere = focused !== document.body && !trigger.contains(focused) && !panel.contains(focused);
  if (!ring.length || (place < 0 && isElsewhere)) return;
  event.preventDefault();
  const step = event.shiftKey ? -1 : 1;
  if (place >= 0) ring.at((place + step) % ring.length)?.focus();
  else (inside.at(event.shiftKey ? -1 : 0) ?? ring[0])?.focus();
}
