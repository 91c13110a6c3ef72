import { turnedOffset, type FloorPoint, type Triple } from "../../../domain/geometry.ts";

/** A workstation's desk, with its number. */
export interface ScreenPlace {
  workstation: number;
  x: number;
  y: number;
  z: number;
  rotationY: number;
  /** A desk for games has larger monitors. */
  isLarge?: boolean;
}
export const SCREEN = { width: 0.56, height: 0.32 } as const;
/** The two fronts of a desk's monitors, which lean towards each other. */
const fronts = [-1, 1].map((side) => ({ x: side * 0.307, y: 1.09, z: -0.244, turn: side * -0.2, scale: 1 }));
const largeFronts = [-1, 1].map((side) => ({ x: side * 0.415, y: 1.11, z: -0.126, turn: side * -0.21, scale: 1.29 }));
const frontOf = ({ isLarge }: ScreenPlace, monitor: 0 | 1) => (isLarge ? largeFronts : fronts)[monitor]!;
/** A point before a monitor: so far from the middle of its screen, and so far out of it. */
export function beforeScreen(
  place: ScreenPlace,
  monitor: 0 | 1,
  [across, up, out]: readonly [number, number, number],
): Triple {
  const front = frontOf(place, monitor);
  const own = turnedOffset(across * front.scale, out, front.turn);
  const { x, z } = turnedOffset(front.x + own.x, front.z + own.z, place.rotationY);
  return [place.x + x, place.y + front.y + up * front.scale, place.z + z];
}
export const CORNERS = [
  [-1, -1],
  [1, -1],
  [1, 1],
  [-1, 1],
] as const;
export const directionOfScreen = (place: ScreenPlace, monitor: 0 | 1): FloorPoint =>
  turnedOffset(0, 1, place.rotationY + frontOf(place, monitor).turn);
