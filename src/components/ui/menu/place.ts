export type Placement = "bottomLeft" | "bottomRight" | "topLeft" | "topRight" | "rightStart";

type Size = { width: number; height: number };
type Box = Size & { left: number; top: number };

/** Gap between a trigger and a menu that opens to its right. */
const MENU_GAP = 8;
/** Least distance between a menu and every window edge. */
export const VIEWPORT_MARGIN = 8;

export type Scene = {
  trigger: Box;
  /** As drawn, not as laid out. */
  menu: Size;
  window: Size;
  placement: Placement;
  sideOffset: number;
  autoFlip: boolean;
};

const clamp = (value: number, size: number, room: number) =>
  Math.min(room - size - VIEWPORT_MARGIN, Math.max(VIEWPORT_MARGIN, value));

/** The menu's corner in window coordinates, and the side of the trigger that it ended up on. */
export function placeMenu({ trigger, menu, window, placement, sideOffset, autoFlip }: Scene) {
  const bottom = trigger.top + trigger.height;
  const right = trigger.left + trigger.width;
  if (placement === "rightStart") {
    return {
      side: "right" as const,
      left: clamp(right + MENU_GAP, menu.width, window.width),
      top: clamp(trigger.top, menu.height, window.height),
    };
  }
  const below = window.height - bottom - sideOffset - VIEWPORT_MARGIN;
  const above = trigger.top - sideOffset - VIEWPORT_MARGIN;
  const wanted = placement.startsWith("bottom");
  const fits = (wanted ? below : above) >= menu.height;
  const roomier = wanted ? above > below : below > above;
  const isBelow = autoFlip && !fits && roomier ? !wanted : wanted;
  return {
    side: isBelow ? ("bottom" as const) : ("top" as const),
    left: clamp(placement.endsWith("Right") ? right - menu.width : trigger.left, menu.width, window.width),
    top: clamp(isBelow ? bottom + sideOffset : trigger.top - menu.height - sideOffset, menu.height, window.height),
  };
}
