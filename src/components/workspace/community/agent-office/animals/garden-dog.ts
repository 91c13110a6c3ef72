import type { FloorPoint } from "../domain/geometry.ts";
import type { OfficeSideGarden } from "../domain/parcels.ts";

// Where the dog may go in the garden, and how it gets there.

const { abs, atan2, ceil, cos, floor, hypot, max, min, sign, sin } = Math;

export type ShibaObstacle =
  | { minX: number; maxX: number; minZ: number; maxZ: number }
  | { x: number; z: number; radius: number };

const boxAround = (x: number, z: number, halfX: number, halfZ: number, margin: number): ShibaObstacle => ({
  minX: x - halfX - margin,
  maxX: x + halfX + margin,
  minZ: z - halfZ - margin,
  maxZ: z + halfZ + margin,
});

/** Flowers and bushes don't stop a dog. */
export function officeGardenShibaObstacles({
  patio,
  toolShed,
  wheelbarrow,
  diningSet,
  vegetation,
  openGateLeaves = [],
}: Partial<OfficeSideGarden>): ShibaObstacle[] {
  const found: ShibaObstacle[] = [];
  if (patio) found.push(boxAround(patio.position[0], patio.position[2], patio.size[0] / 2, patio.size[1] / 2, 0.34));
  if (toolShed) {
    const { position, size } = toolShed;
    found.push(boxAround(position[0], position[2], size[0] / 2, size[2] / 2, 0.44));
  }
  if (wheelbarrow) found.push({ x: wheelbarrow.position[0], z: wheelbarrow.position[2], radius: 0.82 });
  if (diningSet) {
    const [x, , z] = diningSet.position;
    found.push({ x, z, radius: 1.2 });
    for (const angle of diningSet.chairAngles)
      found.push({ x: x + sin(angle) * 1.32, z: z + cos(angle) * 1.32, radius: 0.68 });
  }
  for (const { asset, scale, position } of vegetation ?? [])
    if (asset === "nature-maple" || asset === "nature-birch")
      found.push({ x: position[0], z: position[2], radius: 0.5 + 0.3 * scale });
  for (const { position, rotationY, length } of openGateLeaves) {
    const [across, along] = [abs(cos(rotationY)), abs(sin(rotationY))];
    const [halfX, halfZ] = [(across * length) / 2 + along * 0.08, (along * length) / 2 + across * 0.08];
    found.push(boxAround(position[0], position[1], halfX, halfZ, 0.34));
  }
  return found;
}

/** Cells in rows; which of them the dog may enter. */
export interface ShibaGrid {
  columns: number;
  rows: number;
  free: ReadonlySet<number>;
  /** The middle of the first cell, and how far it is to the next. */
  origin: FloorPoint;
  step: number;
}
export const shibaGridPoint = ({ columns, origin, step }: ShibaGrid, cell: number): FloorPoint => ({
  x: origin.x + (cell % columns) * step,
  z: origin.z + floor(cell / columns) * step,
});

const STEP = 0.3;
const isWithin = ({ x, z }: FloorPoint, obstacle: ShibaObstacle) =>
  "radius" in obstacle
    ? hypot(x - obstacle.x, z - obstacle.z) < obstacle.radius
    : x > obstacle.minX && x < obstacle.maxX && z > obstacle.minZ && z < obstacle.maxZ;

export function officeGardenShibaGrid(
  area: { minX: number; maxX: number; minZ: number; maxZ: number },
  obstacles: readonly ShibaObstacle[],
): ShibaGrid {
  const [columns, rows] = [area.maxX - area.minX, area.maxZ - area.minZ].map((long) => max(1, ceil(long / STEP))) as [
    number,
    number,
  ];
  const origin = {
    x: (area.minX + area.maxX - (columns - 1) * STEP) / 2,
    z: (area.minZ + area.maxZ - (rows - 1) * STEP) / 2,
  };
  const grid = { columns, rows, free: new Set<number>(), origin, step: STEP };
  for (let cell = 0; cell < columns * rows; cell++) {
    const point = shibaGridPoint(grid, cell);
    if (!obstacles.some((obstacle) => isWithin(point, obstacle))) grid.free.add(cell);
  }
  return grid;
}

/** The free cells around one. Between two blocked ones there is no way, nor past the corner of one. */
export function shibaGridNeighbours(
  { columns, rows, free }: Pick<ShibaGrid, "columns" | "rows" | "free">,
  cell: number,
): number[] {
  const [row, column] = [floor(cell / columns), cell % columns];
  const found: number[] = [];
  for (let down = -1; down <= 1; down++)
    for (let right = -1; right <= 1; right++) {
      if (!down && !right) continue;
      const [nextRow, nextColumn] = [row + down, column + right];
      if (nextRow < 0 || nextRow >= rows || nextColumn < 0 || nextColumn >= columns) continue;
      const next = nextRow * columns + nextColumn;
      if (!free.has(next)) continue;
      const isDiagonal = down !== 0 && right !== 0;
      if (isDiagonal && !(free.has(row * columns + nextColumn) && free.has(nextRow * columns + column))) continue;
      found.push(next);
    }
  return found;
}

export function reachableShibaGridCells(grid: ShibaGrid, start: number): Set<number> {
  const reached = new Set([start]);
  // A set is walked in the order in which it grows.
  for (const cell of reached) for (const next of shibaGridNeighbours(grid, cell)) reached.add(next);
  return reached;
}

export function nearestShibaGridCell(
  grid: ShibaGrid,
  candidates: Iterable<number>,
  { x, z }: FloorPoint,
): number | undefined {
  let [nearest, least]: [number | undefined, number] = [undefined, Infinity];
  for (const cell of candidates) {
    const point = shibaGridPoint(grid, cell);
    const far = (point.x - x) ** 2 + (point.z - z) ** 2;
    if (far < least) [nearest, least] = [cell, far];
  }
  return nearest;
}

/** The cells of a shortest way; none when there is no way. */
export function officeGardenShibaGridPath(grid: ShibaGrid, start: number, target: number): number[] {
  if (start === target) return [start];
  const goal = shibaGridPoint(grid, target);
  const apart = (cell: number, { x, z }: FloorPoint) => {
    const point = shibaGridPoint(grid, cell);
    return hypot(point.x - x, point.z - z);
  };
  // By cell: how long the way there is at least, with what is left of it.
  const open = new Map([[start, apart(start, goal)]]);
  const known = new Map([[start, 0]]);
  const before = new Map<number, number>();
  while (open.size) {
    let [cell, least] = [start, Infinity];
    for (const [one, far] of open) if (far < least) [cell, least] = [one, far];
    if (cell === target) {
      const path = [target];
      for (let last = before.get(target); last !== undefined; last = before.get(last)) path.push(last);
      return path.toReversed();
    }
    open.delete(cell);
    const here = shibaGridPoint(grid, cell);
    for (const next of shibaGridNeighbours(grid, cell)) {
      const far = known.get(cell)! + apart(next, here);
      if (far >= (known.get(next) ?? Infinity)) continue;
      known.set(next, far);
      before.set(next, cell);
      open.set(next, far + apart(next, goal));
    }
  }
  return [];
}

/** Only where a way turns, with both its ends. */
export function compressedOfficeGardenShibaRoute(grid: ShibaGrid, path: readonly number[]): FloorPoint[] {
  const { columns } = grid;
  const direction = (from: number, to: number) =>
    3 * sign(floor(to / columns) - floor(from / columns)) + sign((to % columns) - (from % columns));
  return path
    .filter((cell, index) => {
      const [last, next] = [path[index - 1], path[index + 1]];
      return last === undefined || next === undefined || direction(last, cell) !== direction(cell, next);
    })
    .map((cell) => shibaGridPoint(grid, cell));
}

export type ShibaMode = "walking" | "turning" | "idle";
export interface ShibaRuntime {
  spotIndex: number;
  targetIndex: number;
  position: FloorPoint | null;
  yaw: number;
  mode: ShibaMode;
  lastUpdatedAt: number;
  nextSwitchAt: number;
  /** The spots at which it rests; at the others its way only turns. Without it, it rests at each. */
  restsAt?: ReadonlySet<number>;
}
export const shibaRuntime = (restsAt?: ReadonlySet<number>): ShibaRuntime => ({
  spotIndex: 0,
  targetIndex: 0,
  position: null,
  yaw: 0,
  mode: "idle",
  lastUpdatedAt: -1,
  nextSwitchAt: -1,
  ...(restsAt ? { restsAt } : {}),
});
export interface ShibaFrame {
  mode: ShibaMode;
  clipName: string;
  position: FloorPoint;
  yaw: number;
}

export const SHIBA_DEFAULT_WALK_SPEED = 0.7;
/** A page that slept moves the dog by one short step. */
export const SHIBA_MAX_FRAME_SECONDS = 0.25;
export const SHIBA_TURN_SPEED = 4.5;
export const SHIBA_MOVE_ALIGNMENT_RADIANS = 0.3;
const THERE = 0.001;
const [REST_SECONDS, MORE_REST_SECONDS] = [9, 16];
const clips: Readonly<Record<ShibaMode, string>> = { walking: "Walk", turning: "Walk", idle: "Idle" };

const selectNextOfficeGardenShibaSpot = ({ spotIndex }: ShibaRuntime, count: number) => (spotIndex + 1) % count;
function settleOfficeGardenShiba(runtime: ShibaRuntime, seconds: number, random: () => number): void {
  runtime.spotIndex = runtime.targetIndex;
  const isResting = runtime.restsAt?.has(runtime.spotIndex) ?? true;
  runtime.mode = isResting ? "idle" : "turning";
  runtime.nextSwitchAt = isResting ? seconds + REST_SECONDS + MORE_REST_SECONDS * random() : seconds;
}

/** Moves the dog by one frame: it turns where it stands, and then goes straight to its next spot. */
export function updateOfficeGardenShibaRuntime(
  runtime: ShibaRuntime,
  spots: readonly FloorPoint[],
  seconds: number,
  random: () => number = Math.random,
  walkSpeed = SHIBA_DEFAULT_WALK_SPEED,
): ShibaFrame {
  if (!spots.length) return { mode: "idle", clipName: clips.idle, position: { x: 0, z: 0 }, yaw: 0 };
  const within = (index: number) => max(0, min(spots.length - 1, index));
  runtime.spotIndex = within(runtime.spotIndex);
  runtime.targetIndex = within(runtime.targetIndex);
  const position = (runtime.position ??= { ...spots[runtime.spotIndex]! });
  const passed = runtime.lastUpdatedAt < 0 ? 0 : max(0, min(SHIBA_MAX_FRAME_SECONDS, seconds - runtime.lastUpdatedAt));
  runtime.lastUpdatedAt = seconds;
  if (runtime.nextSwitchAt < 0) runtime.nextSwitchAt = seconds + 2 + 3 * random();
  if (runtime.mode === "walking") {
    const target = spots[runtime.targetIndex]!;
    const [dx, dz] = [target.x - position.x, target.z - position.z];
    const far = hypot(dx, dz);
    let left = far;
    if (far > THERE) {
      const aside = atan2(sin(atan2(dx, dz) - runtime.yaw), cos(atan2(dx, dz) - runtime.yaw));
      const turned = sign(aside) * min(abs(aside), SHIBA_TURN_SPEED * passed);
      runtime.yaw = atan2(sin(runtime.yaw + turned), cos(runtime.yaw + turned));
      if (abs(aside - turned) <= SHIBA_MOVE_ALIGNMENT_RADIANS) {
        const step = min(far, walkSpeed * passed);
        position.x += (dx / far) * step;
        position.z += (dz / far) * step;
        left = far - step;
      }
    }
    if (left <= THERE) {
      Object.assign(position, target);
      settleOfficeGardenShiba(runtime, seconds, random);
    }
  } else if (seconds >= runtime.nextSwitchAt && spots.length > 1) {
    runtime.targetIndex = selectNextOfficeGardenShibaSpot(runtime, spots.length);
    runtime.mode = "walking";
  }
  return { mode: runtime.mode, clipName: clips[runtime.mode], position: { ...position }, yaw: runtime.yaw };
}
