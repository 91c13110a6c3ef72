/**
 * The floor is the x/z plane, y is height, lengths are metres. Turning by an angle carries local +z to the world's
 * direction (sin, cos); a transform scales first, then turns, then moves.
 */
export interface Point {
  x: number;
  y: number;
  z: number;
}
export interface FloorPoint {
  x: number;
  z: number;
}
export type Triple = readonly [x: number, y: number, z: number];

/** A rectangle in an object's own frame. */
export interface TownLocalArea {
  width: number;
  depth: number;
  offsetX: number;
  offsetZ: number;
}
/** A turned rectangle on the floor. */
export interface TownWorldArea {
  centerX: number;
  centerZ: number;
  width: number;
  depth: number;
  rotationY: number;
}
export interface TownTransform {
  position: Readonly<Point>;
  rotationY: number;
  scale?: { x?: number; y?: number; z?: number } | undefined;
}
export type TownSurface = "stand" | "sit" | "recline";
export interface TownActivitySlot {
  id: string;
  capability: string;
  localDestination: Point;
  localApproach: Point;
  localRotationY: number;
  surface: TownSurface;
  transitionMode?: string;
  reservationGroup?: string;
  clearance?: TownLocalArea;
}
export interface TownWorldActivitySlot {
  id: string;
  capability: string;
  destination: Point;
  approach: Point;
  rotationY: number;
  surface: TownSurface;
  transitionMode?: string;
  reservationGroup?: string;
  clearance?: TownWorldArea;
}

/** Furniture may stand flush: what shares an edge, or reaches into the other by less than this, doesn't overlap. */
export const TOWN_AREA_OVERLAP_EPSILON = 0.001;

const { abs, atan2, cos, sin, PI } = Math;

export const townLocalArea = (width: number, depth: number, offsetX = 0, offsetZ = 0): TownLocalArea => ({
  width,
  depth,
  offsetX,
  offsetZ,
});

/** A local offset as it lies in the world after a turn. */
export const turnedOffset = (x: number, z: number, angle: number): FloorPoint => ({
  x: x * cos(angle) + z * sin(angle),
  z: z * cos(angle) - x * sin(angle),
});

export const headingOf = (x: number, z: number): number => atan2(x, z);

/** The same direction, above −π and up to π. */
export function normalizeTownRotation(angle: number): number {
  const turned = angle % (2 * PI);
  return turned > PI ? turned - 2 * PI : turned <= -PI ? turned + 2 * PI : turned;
}

export function townAreaCorners({ centerX, centerZ, width, depth, rotationY }: TownWorldArea): FloorPoint[] {
  const [w, d] = [width / 2, depth / 2];
  const corners = [
    [-w, -d],
    [w, -d],
    [w, d],
    [-w, d],
  ] as const;
  return corners.map(([x, z]) => {
    const turned = turnedOffset(x, z, rotationY);
    return { x: centerX + turned.x, z: centerZ + turned.z };
  });
}

const townAreaAxes = ({ rotationY }: TownWorldArea): FloorPoint[] => [
  turnedOffset(1, 0, rotationY),
  turnedOffset(0, 1, rotationY),
];

function townAreaProjectedRange(corners: readonly FloorPoint[], axis: FloorPoint): [least: number, most: number] {
  const along = corners.map(({ x, z }) => x * axis.x + z * axis.z);
  return [Math.min(...along), Math.max(...along)];
}

/** Whether two rectangles cover common floor: no line between them keeps them apart. */
export function townWorldAreasOverlap(left: TownWorldArea, right: TownWorldArea): boolean {
  // Most pairs lie far apart, however they are turned.
  const reach = (left.width + left.depth + right.width + right.depth) / 2;
  if (abs(left.centerX - right.centerX) > reach || abs(left.centerZ - right.centerZ) > reach) return false;
  const [leftCorners, rightCorners] = [townAreaCorners(left), townAreaCorners(right)];
  return [...townAreaAxes(left), ...townAreaAxes(right)].every((axis) => {
    const [leftLeast, leftMost] = townAreaProjectedRange(leftCorners, axis);
    const [rightLeast, rightMost] = townAreaProjectedRange(rightCorners, axis);
    return leftMost > rightLeast + TOWN_AREA_OVERLAP_EPSILON && rightMost > leftLeast + TOWN_AREA_OVERLAP_EPSILON;
  });
}

export function townTransformScale({ scale }: TownTransform): Point {
  const own = (value: number | undefined) => (value !== undefined && Number.isFinite(value) ? value : 1);
  return { x: own(scale?.x), y: own(scale?.y), z: own(scale?.z) };
}

export function townLocalPositionToWorld(local: Readonly<Point>, transform: TownTransform): Point {
  const scale = townTransformScale(transform);
  const turned = turnedOffset(local.x * scale.x, local.z * scale.z, transform.rotationY);
  const { x, y, z } = transform.position;
  return { x: x + turned.x, y: y + local.y * scale.y, z: z + turned.z };
}

export function townWorldPositionToLocal(world: Readonly<Point>, transform: TownTransform): Point {
  const scale = townTransformScale(transform);
  const divisor = (value: number) => (abs(value) <= Number.EPSILON ? 1 : value);
  const { position, rotationY } = transform;
  const back = turnedOffset(world.x - position.x, world.z - position.z, -rotationY);
  return { x: back.x / divisor(scale.x), y: (world.y - position.y) / divisor(scale.y), z: back.z / divisor(scale.z) };
}

export function townLocalAreaToWorld(area: TownLocalArea, transform: TownTransform): TownWorldArea {
  const scale = townTransformScale(transform);
  const centre = townLocalPositionToWorld({ x: area.offsetX, y: 0, z: area.offsetZ }, transform);
  return {
    centerX: centre.x,
    centerZ: centre.z,
    width: area.width * abs(scale.x),
    depth: area.depth * abs(scale.z),
    rotationY: normalizeTownRotation(transform.rotationY),
  };
}

export function townActivitySlotToWorld(slot: TownActivitySlot, transform: TownTransform): TownWorldActivitySlot {
  const { id, capability, surface, transitionMode, reservationGroup, clearance } = slot;
  return {
    id,
    capability,
    destination: townLocalPositionToWorld(slot.localDestination, transform),
    approach: townLocalPositionToWorld(slot.localApproach, transform),
    rotationY: normalizeTownRotation(transform.rotationY + slot.localRotationY),
    surface,
    ...(transitionMode ? { transitionMode } : {}),
    ...(reservationGroup ? { reservationGroup } : {}),
    ...(clearance ? { clearance: townLocalAreaToWorld(clearance, transform) } : {}),
  };
}

export const townFurnitureValidationContext = (definitionId: string, slotId?: string): string =>
  `Office furniture "${definitionId}"${slotId === undefined ? "" : ` slot "${slotId}"`}`;

/** Throws on the first value that no rectangle can have. */
export function validateTownLocalArea(area: TownLocalArea, label: string, definitionId: string, slotId?: string): void {
  const context = townFurnitureValidationContext(definitionId, slotId);
  for (const dimension of ["width", "depth"] as const) {
    if (!(Number.isFinite(area[dimension]) && area[dimension] > 0)) {
      throw new Error(`${context}: ${label}.${dimension} must be finite and greater than zero`);
    }
  }
  for (const offset of ["offsetX", "offsetZ"] as const) {
    if (!Number.isFinite(area[offset])) throw new Error(`${context}: ${label}.${offset} must be finite`);
  }
}

/** Half the extents that a turned rectangle has along the world's axes. */
export const turnedHalfExtents = (
  width: number,
  depth: number,
  angle: number,
): { halfWidth: number; halfDepth: number } => ({
  halfWidth: (width * abs(cos(angle)) + depth * abs(sin(angle))) / 2,
  halfDepth: (width * abs(sin(angle)) + depth * abs(cos(angle))) / 2,
});
