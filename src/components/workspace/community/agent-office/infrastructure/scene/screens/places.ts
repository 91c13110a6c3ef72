import { turnedOffset, type FloorPoint, type Triple } from "../../../domain/geometry.ts";

/** A workstation's desk, with its number. */
export interface ScreenPlace {
  workstation: number;
  x: number;
  y: number;
  z: number;
  rotationY: number;
}
export const SCREEN = { width: 0.56, height: 0.32 } as const;
/** The two fronts of a desk's monitors, which lean towards each other. */
const fronts = [-1, 1].map((side) => ({ x: side * 0.307, y: 1.09, z: -0.244, turn: side * -0.2 }));
/** A point before a monitor: so far from the middle of its screen, and so far out of it. */
export function beforeScreen(
  place: ScreenPlace,
  monitor: 0 | 1,
  [across, up, out]: readonly [number, number, number],
): Triple {
  const front = fronts[monitor]!;
  const own = turnedOffset(across, out, front.turn);
  const { x, z } = turnedOffset(front.x + own.x, front.z + own.z, place.rotationY);
  return [place.x + x, place.y + front.y + up, place.z + z];
}
export const CORNERS = [
  [-1, -1],
  [1, -1],
  [1, 1],
  [-1, 1],
] as const;
export const directionOfScreen = (place: ScreenPlace, monitor: 0 | 1): FloorPoint =>
  turnedOffset(0, 1, place.rotationY + fronts[monitor]!.turn);
