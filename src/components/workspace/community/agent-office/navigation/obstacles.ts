import * as size from "../domain/dimensions.ts";
import { headingOf, turnedOffset, type FloorPoint, type Triple, type TownWorldArea } from "../domain/geometry.ts";
import {
  officeRestroomApproachPosition,
  officeRestroomTravelAnchors,
  officeSmokingApproachPosition,
  officeSmokingPosition,
  type OfficeRoomLayout,
} from "../domain/room-layout.ts";
import type { OfficeSpatialObject } from "../domain/spatial-object.ts";
import {
  officeEnvelopeWallSegments,
  officeFrontWallSegments,
  officeObjectOpensEnvelopeWall,
  type OfficeWorldWallSegment,
} from "../domain/walls.ts";

// What stands in a walker's way, and where one may walk beyond the room: plain rectangles, for whoever builds the mesh.

export interface TownObstacleProxy extends TownWorldArea {
  id: string;
}
export interface TownNavigationCorridor {
  name: string;
  from: Triple;
  to: Triple;
  width: number;
  isSingleFile?: true;
}

const { abs, hypot, max, min, sin } = Math;

const corridorChain = (
  name: string,
  points: readonly Triple[],
  width: number,
  more: { isSingleFile?: true } = {},
): TownNavigationCorridor[] => points.slice(1).map((to, index) => ({ name, from: points[index]!, to, width, ...more }));

export function townNavigationCorridors(room: OfficeRoomLayout): TownNavigationCorridor[] {
  const floor = (x: number, z: number): Triple => [x, size.OFFICE_FLOOR_Y, z];
  const anchors = officeRestroomTravelAnchors(room);
  const stallFront = room.restroomCenterZ - 0.14;
  const [approach, seat] = [officeSmokingApproachPosition(room), officeSmokingPosition(room)];
  const [entry, front] = [size.OFFICE_ENTRY_X, room.roomDepth / 2];
  return [
    ...corridorChain("restroom", Object.values(anchors), size.TOWN_NAVIGATION_PUBLIC_WIDTH),
    ...[0, 1].flatMap((stall) => {
      const own = officeRestroomApproachPosition(room, stall);
      const way = [anchors.lobby, floor(own[0], stallFront + 0.42), floor(own[0], stallFront - 0.42), own];
      return corridorChain(`restroom-stall-${stall}`, way, size.TOWN_NAVIGATION_SINGLE_FILE_WIDTH, {
        isSingleFile: true,
      });
    }),
    ...corridorChain(
      "smoking",
      [
        floor(entry, front - size.TOWN_NAVIGATION_DOOR_OVERLAP_DEPTH),
        floor(entry, front + 0.55),
        floor(entry, approach[2]),
        approach,
        seat,
      ],
      size.TOWN_NAVIGATION_PUBLIC_WIDTH,
    ),
    ...size.OFFICE_ENTRY_BENCH_SEAT_OFFSETS_X.slice(1).flatMap((aside, index) =>
      corridorChain(
        `entry-bench-seat-${index + 1}`,
        [floor(entry, approach[2]), floor(approach[0] + aside, approach[2]), floor(seat[0] + aside, seat[2])],
        size.TOWN_NAVIGATION_PUBLIC_WIDTH,
      ),
    ),
  ];
}

/** The ground of a corridor, a little longer than its way, so that one leads into the next. */
export const corridorArea = ({ from, to, width }: TownNavigationCorridor): TownWorldArea => {
  const [dx, dz] = [to[0] - from[0], to[2] - from[2]];
  return {
    centerX: (from[0] + to[0]) / 2,
    centerZ: (from[2] + to[2]) / 2,
    width,
    depth: max(0.35, hypot(dx, dz)) + 0.55,
    rotationY: headingOf(dx, dz),
  };
};

const wallSegmentTouchesFloor = ({ position, size: own }: OfficeWorldWallSegment) => position[1] - own[1] / 2 <= 0.01;

export function townFrontWallNavigationProxies(
  room: OfficeRoomLayout,
  wallObjects: readonly OfficeSpatialObject[] = [],
): TownObstacleProxy[] {
  const relief = size.TOWN_FRONT_WALL_DOOR_JAMB_RELIEF;
  if (wallObjects.some((object) => officeObjectOpensEnvelopeWall(room, object, "front"))) {
    return officeEnvelopeWallSegments(room, wallObjects, ["front"], relief)
      .filter(wallSegmentTouchesFloor)
      .map(({ id, position: [x, , z], size: [length] }) => ({
        id: `front-wall-dynamic-${id}`,
        centerX: x,
        centerZ: z,
        width: length,
        depth: 0.28,
        rotationY: 0,
      }));
  }
  return officeFrontWallSegments(room.roomWidth).flatMap(({ id, centerX, width }) => {
    if (id === "lintel") return [];
    const own = min(relief, max(0, width - size.TOWN_NAVIGATION_CELL_SIZE));
    if (width - own <= 0) return [];
    return [
      {
        id: `front-wall-${id}`,
        centerX: centerX + (id === "left" ? -own : own) / 2,
        centerZ: room.roomDepth / 2,
        width: width - own,
        depth: 0.28,
        rotationY: 0,
      },
    ];
  });
}

export const townEnvelopeWallNavigationProxies = (
  room: OfficeRoomLayout,
  wallObjects: readonly OfficeSpatialObject[] = [],
): TownObstacleProxy[] =>
  officeEnvelopeWallSegments(room, wallObjects, ["back", "left"], size.TOWN_FRONT_WALL_DOOR_JAMB_RELIEF)
    .filter(wallSegmentTouchesFloor)
    .map(({ id, wallId, position: [x, , z], size: [width, , depth] }) => ({
      id: `envelope-wall-${wallId}-${id}`,
      centerX: x,
      centerZ: z,
      width,
      depth,
      rotationY: 0,
    }));

/** A rectangle in the object's own frame, seen from the middle of its footprint. */
function proxy(
  object: OfficeSpatialObject,
  suffix: string,
  x: number,
  z: number,
  width: number,
  depth: number,
): TownObstacleProxy {
  const { id, position, rotationY, footprint } = object;
  const heading = footprint?.localSpace ? rotationY : 0;
  const offset = turnedOffset((footprint?.offsetX ?? 0) + x, (footprint?.offsetZ ?? 0) + z, heading);
  return {
    id: suffix ? `${id}-${suffix}` : id,
    centerX: position[0] + offset.x,
    centerZ: position[2] + offset.z,
    width,
    depth,
    rotationY: heading,
  };
}

export interface PartitionWallOpening {
  /** Along the wall, from its middle. */
  start: number;
  end: number;
  bottom: number;
  top: number;
}
/** What doors cut into a wall that stands in the room. */
export function partitionWallOpenings(
  wall: OfficeSpatialObject,
  wallObjects: readonly OfficeSpatialObject[],
): PartitionWallOpening[] {
  const { wallLength: length, footprint, rotationY, position } = wall;
  if (!length || !footprint) return [];
  return wallObjects
    .flatMap((door) => {
      const { wallOpening, wallMounted, scale } = door;
      if (door === wall || !wallOpening || !wallMounted || abs(sin(door.rotationY - rotationY)) > 0.32) return [];
      const local: FloorPoint = turnedOffset(
        door.position[0] - position[0],
        door.position[2] - position[2],
        -rotationY,
      );
      const depth = door.footprint?.depth ?? max(0.08, abs(scale[2]));
      if (abs(local.z) > footprint.depth / 2 + depth / 2 + 0.24) return [];
      const half = (wallOpening.width * max(0.01, abs(scale[0]))) / 2;
      const [start, end] = [max(-length / 2, local.x - half), min(length / 2, local.x + half)];
      const high = max(0.01, abs(scale[1]));
      const bottom = (wallOpening.bottom ?? 0) * high;
      return end - start > 0.04 ? [{ start, end, bottom, top: bottom + wallOpening.height * high }] : [];
    })
    .toSorted((one, other) => one.start - other.start);
}

export function partitionWallNavigationProxies(
  wall: OfficeSpatialObject,
  wallObjects: readonly OfficeSpatialObject[],
): TownObstacleProxy[] {
  const { footprint } = wall;
  const length = wall.wallLength ?? footprint?.width;
  if (!footprint || !length) return [];
  const openings: { start: number; end: number }[] = [];
  for (const opening of partitionWallOpenings(wall, wallObjects)) {
    const last = openings.at(-1);
    if (last && opening.start - last.end <= 0.04) last.end = max(last.end, opening.end);
    else openings.push({ ...opening });
  }
  if (!openings.length) return [proxy(wall, "", 0, 0, length, footprint.depth)];
  const relief = size.RESIDENT_RADIUS + size.TOWN_NAVIGATION_CELL_SIZE;
  const pieces: TownObstacleProxy[] = [];
  const add = (side: string, from: number, to: number) => {
    if (to - from > 0.05)
      pieces.push(proxy(wall, `${side}-${pieces.length}`, (from + to) / 2, 0, to - from, footprint.depth));
  };
  let cursor = -length / 2;
  for (const { start, end } of openings) {
    add("left", cursor, min(length / 2, start - relief));
    cursor = max(cursor, min(length / 2, end + relief));
  }
  add("right", cursor, length / 2);
  return pieces;
}

/** Furniture that people use blocks only by its solid core; a desk leaves a pocket in which its user arrives. */
export function townNavigationObstacleProxies(
  object: OfficeSpatialObject,
  wallObjects: readonly OfficeSpatialObject[] = [],
): TownObstacleProxy[] {
  const { id, kind, model, footprint, wallMounted, wallOpening } = object;
  if (!footprint || wallMounted || wallOpening) return [];
  const { width, depth } = footprint;
  const part = (suffix: string, x: number, z: number, wide: number, deep: number) =>
    proxy(object, suffix, x, z, wide, deep);
  if (kind === "station-desk" || model === "gaming-workstation") {
    const pocket = min(size.OFFICE_WORKSTATION_DOCKING_POCKET_DEPTH, depth * 0.5);
    const support = max(0.2, depth - pocket);
    return [
      part("left-support", -(width / 2 - 0.35), -pocket / 2, 0.7, support),
      part("right-support", width / 2 - 0.35, -pocket / 2, 0.7, support),
      part("rear-rail", 0, -depth / 2 + 0.1, width, 0.2),
    ];
  }
  if (kind === "station-chair") return [part("backrest-core", 0, depth / 2 - 0.12, width, 0.24)];
  if (kind === "entry-bench") {
    const back = min(0.18, depth);
    return [part("backrest-core", 0, depth / 2 - back / 2, width, back)];
  }
  if (kind === "restroom-toilet") return [part("rear-core", 0, -0.2, 0.9 * width, 0.58)];
  if (
    id === "restroom-front-left" ||
    id === "restroom-front-right" ||
    kind === "entry-door-panel" ||
    kind === "office-envelope-wall"
  )
    return [];
  return object.wallLength ? partitionWallNavigationProxies(object, wallObjects) : [part("", 0, 0, width, depth)];
}

export const townNavigationObstacles = (
  room: OfficeRoomLayout,
  objects: readonly OfficeSpatialObject[],
): TownObstacleProxy[] => [
  ...townFrontWallNavigationProxies(room, objects),
  ...townEnvelopeWallNavigationProxies(room, objects),
  ...objects.flatMap((object) => townNavigationObstacleProxies(object, objects)),
];
