import type { OfficeWindowBox } from "../windows/position.ts";

export const OFFICE_COMMAND_RING_WIDTH = 236;
export const OFFICE_COMMAND_RING_HEIGHT = 236;
export const OFFICE_COMMAND_BUTTON_SIZE = 44;
export const OFFICE_CHAT_COMMAND_SIZE = 58;
const ANCHOR_GAP = 18;
const VIEWPORT_PADDING = 12;

export interface OfficeCommandMenuPlacement {
  left: number;
  top: number;
  width: number;
  height: number;
  side: "around" | "right" | "left" | "above" | "below";
}
const { ceil, cos, floor, max, min, PI, sin } = Math;
const within = (start: number, size: number, room: number) =>
  max(VIEWPORT_PADDING, min(start, room - size - VIEWPORT_PADDING));
const fitted = (size: number, room: number) => min(size, max(0, room - 2 * VIEWPORT_PADDING));

/** The shortest way out from over something else, if there is room for it. */
export function besideCover(
  place: OfficeCommandMenuPlacement,
  { top, right }: OfficeWindowBox,
  viewportWidth: number,
): OfficeCommandMenuPlacement {
  if (place.left >= right || place.top + place.height <= top) return place;
  const [aside, up] = [right - place.left, place.top + place.height - top];
  const hasRoomBeside = right + place.width + VIEWPORT_PADDING <= viewportWidth;
  if (hasRoomBeside && (aside <= up || up > place.top)) return { ...place, left: right };
  return up <= place.top ? { ...place, top: place.top - up } : place;
}

/** Around the figure, or for one bubble beside it, and always inside the picture. */
export function officeCommandMenuPlacement({
  chatOnly,
  anchorX,
  anchorY,
  viewportWidth,
  viewportHeight,
}: {
  chatOnly: boolean;
  anchorX: number;
  anchorY: number;
  viewportWidth: number;
  viewportHeight: number;
}): OfficeCommandMenuPlacement {
  if (!chatOnly) {
    const width = fitted(OFFICE_COMMAND_RING_WIDTH, viewportWidth);
    const height = fitted(OFFICE_COMMAND_RING_HEIGHT, viewportHeight);
    return {
      left: within(anchorX - width / 2, width, viewportWidth),
      top: within(anchorY - height / 2, height, viewportHeight),
      width,
      height,
      side: "around",
    };
  }
  const size = OFFICE_CHAT_COMMAND_SIZE;
  const needed = ANCHOR_GAP + size + VIEWPORT_PADDING;
  const [besideY, aboveX] = [anchorY - size / 2, anchorX - size / 2];
  const [left, top, side] =
    viewportWidth - anchorX >= needed
      ? ([anchorX + ANCHOR_GAP, besideY, "right"] as const)
      : anchorX >= needed
        ? ([anchorX - ANCHOR_GAP - size, besideY, "left"] as const)
        : anchorY >= size + ANCHOR_GAP
          ? ([aboveX, anchorY - ANCHOR_GAP - size, "above"] as const)
          : ([aboveX, anchorY + ANCHOR_GAP, "below"] as const);
  return {
    left: within(left, size, viewportWidth),
    top: within(top, size, viewportHeight),
    width: size,
    height: size,
    side,
  };
}

/** Degrees, clockwise from the right. Three and nine o'clock stay free. */
export function officeCommandActionAngles(count: number): number[] {
  if (count <= 0) return [];
  const arc = (many: number, from: number) =>
    Array.from({ length: many }, (_, index) => from + (180 * (index + 1)) / (many + 1));
  return [...arc(ceil(count / 2), -180), ...arc(floor(count / 2), 0)];
}

export function commandButtonStyle({ angle, width, height }: { angle: number; width: number; height: number }) {
  const size = OFFICE_COMMAND_BUTTON_SIZE;
  const turn = (angle * PI) / 180;
  const radius = (length: number) => max(0, length / 2 - size / 2 - 4);
  return {
    width: size,
    height: size,
    left: width / 2 + cos(turn) * radius(width) - size / 2,
    top: height / 2 + sin(turn) * radius(height) - size / 2,
  };
}
