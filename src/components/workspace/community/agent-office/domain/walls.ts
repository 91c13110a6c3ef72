import * as size from "./dimensions.ts";
import type { Triple } from "./geometry.ts";
import { officeExteriorLayout, type OfficeRoomLayout } from "./room-layout.ts";
import type { OfficeSpatialObject } from "./spatial-object.ts";

export type OfficeWallId = "back" | "front" | "left" | "right";
export interface OfficeWallOpening {
  id: string;
  centerAlong: number;
  centerY: number;
  width: number;
  height: number;
}
export interface OfficeLocalWallSegment {
  id: string;
  centerAlong: number;
  centerY: number;
  length: number;
  height: number;
}
export interface OfficeWorldWallSegment {
  id: string;
  wallId: OfficeWallId;
  position: Triple;
  size: Triple;
}

/** The room is shown cut open: only these two walls are drawn. */
export const OFFICE_ENVELOPE_WALL_IDS = ["back", "left"] as const;
export const OFFICE_ENVELOPE_WALL_OBJECT_IDS = {
  back: "office-envelope-wall-back",
  left: "office-envelope-wall-left",
} as const;

const { abs, max, min, PI, sin } = Math;
const wallIds = ["back", "front", "left", "right"] as const;
const isAcross = (wall: OfficeWallId) => wall === "back" || wall === "front";
type Placed = Pick<OfficeSpatialObject, "position">;

export function officeWindowPlacements({ roomWidth, roomDepth }: OfficeRoomLayout): OfficeSpatialObject[] {
  return [5.65, 2.75, -0.15, -3.05, -5.95].map((z, index) => ({
    id: `wall-window-${index}`,
    kind: "wall-window",
    zone: "structure",
    position: [-roomWidth / 2 + 0.075, size.OFFICE_WINDOW_CENTER_Y, min(roomDepth / 2 - 1.65, z)],
    rotationY: PI / 2,
    scale: [size.OFFICE_WINDOW_WIDTH, size.OFFICE_WINDOW_HEIGHT, size.OFFICE_WINDOW_DEPTH],
    footprint: null,
  }));
}

export function officeEnvelopeWallObjects({ roomWidth, roomDepth }: OfficeRoomLayout): OfficeSpatialObject[] {
  const wall = (id: string, position: Triple, width: number, depth: number): OfficeSpatialObject => ({
    id,
    kind: "office-envelope-wall",
    zone: "structure",
    position,
    rotationY: 0,
    scale: [1, 1, 1],
    footprint: { width, depth },
    relocatable: true,
    expansionReserve: true,
  });
  return [
    wall(OFFICE_ENVELOPE_WALL_OBJECT_IDS.back, [0, 0, -roomDepth / 2], roomWidth, size.OFFICE_WALL_THICKNESS),
    wall(OFFICE_ENVELOPE_WALL_OBJECT_IDS.left, [-roomWidth / 2, 0, 0], size.OFFICE_WALL_THICKNESS, roomDepth),
  ];
}

export function officeWallDistance(
  { roomWidth, roomDepth }: OfficeRoomLayout,
  { position: [x, , z] }: Placed,
  wall: OfficeWallId,
): number {
  if (wall === "back") return abs(z + roomDepth / 2);
  if (wall === "front") return abs(z - roomDepth / 2);
  return wall === "left" ? abs(x + roomWidth / 2) : abs(x - roomWidth / 2);
}
export const officeObjectWallId = (layout: OfficeRoomLayout, object: Placed): OfficeWallId =>
  wallIds.reduce((nearest, wall) =>
    officeWallDistance(layout, object, wall) < officeWallDistance(layout, object, nearest) ? wall : nearest,
  );
export const officeWindowWallId = officeObjectWallId;

/** Along the back and front walls one measures in x, along the others in −z. */
const alongWall = (wall: OfficeWallId, [x, , z]: Triple) => (isAcross(wall) ? x : -z);
/** A door in a wall lies along it, up to a few degrees. */
export const officeAlignedToWall = (rotationY: number, wall: OfficeWallId): boolean =>
  abs(sin(rotationY - (isAcross(wall) ? 0 : PI / 2))) <= 0.1;

export function officeWindowOpening(
  layout: OfficeRoomLayout,
  window: OfficeSpatialObject,
  wall: OfficeWallId,
): OfficeWallOpening | null {
  if (window.kind !== "wall-window" || officeWindowWallId(layout, window) !== wall) return null;
  return {
    id: window.id,
    centerAlong: alongWall(wall, window.position),
    centerY: window.position[1],
    width: size.OFFICE_WINDOW_WIDTH,
    height: size.OFFICE_WINDOW_HEIGHT,
  };
}

export function officeDoorOpening(
  layout: OfficeRoomLayout,
  object: OfficeSpatialObject,
  wall: OfficeWallId,
): OfficeWallOpening | null {
  const { wallOpening: opening, scale, footprint } = object;
  if (!opening || !(opening.width > 0 && opening.height > 0) || officeObjectWallId(layout, object) !== wall)
    return null;
  const depth = footprint?.depth ?? max(0.08, abs(scale[2]));
  if (
    officeWallDistance(layout, object, wall) > max(0.36, depth / 2 + 0.16) ||
    !officeAlignedToWall(object.rotationY, wall)
  )
    return null;
  const [wide, high] = [max(0.01, abs(scale[0])), max(0.01, abs(scale[1]))];
  const height = opening.height * high;
  return {
    id: object.id,
    centerAlong: alongWall(wall, object.position),
    centerY: max(0, (opening.bottom ?? 0) * high) + height / 2,
    width: opening.width * wide,
    height,
  };
}
/** Whether a door that somebody put there cuts this wall. */
export const officeObjectOpensEnvelopeWall = (
  layout: OfficeRoomLayout,
  object: OfficeSpatialObject,
  wall: OfficeWallId,
): boolean => officeDoorOpening(layout, object, wall) !== null;

export function officeDoorOpenings(layout: OfficeRoomLayout, wall: OfficeWallId): OfficeWallOpening[] {
  const doorway = (id: string, centerAlong: number, width: number, height: number) => [
    { id, centerAlong, centerY: height / 2, width, height },
  ];
  if (wall === "front")
    return doorway(
      "entry-doorway",
      size.OFFICE_ENTRY_X,
      size.OFFICE_ENTRY_DOORWAY_WIDTH,
      size.OFFICE_ENTRY_DOORWAY_HEIGHT,
    );
  if (wall === "right")
    return doorway(
      "side-doorway",
      -officeExteriorLayout(layout).sideDoorCenterZ,
      size.OFFICE_SIDE_DOOR_WIDTH,
      size.OFFICE_SIDE_DOORWAY_HEIGHT,
    );
  return [];
}

export const officeWallLength = ({ roomWidth, roomDepth }: OfficeRoomLayout, wall: OfficeWallId): number =>
  isAcross(wall) ? roomWidth : roomDepth;

/** The solid boxes that are left of a wall around its openings: bands from opening to opening, and in each what lies between them. */
export function officeWallLocalSegments(
  wall: OfficeWallId,
  length: number,
  openings: readonly OfficeWallOpening[],
): OfficeLocalWallSegment[] {
  const [least, high] = [size.OFFICE_WALL_SEGMENT_EPSILON, size.OFFICE_WALL_HEIGHT];
  const clipped = openings
    .map(({ centerAlong, centerY, width, height }) => ({
      start: max(-length / 2, centerAlong - width / 2),
      end: min(length / 2, centerAlong + width / 2),
      bottom: max(0, centerY - height / 2),
      top: min(high, centerY + height / 2),
    }))
    .filter(({ start, end, bottom, top }) => end - start > least && top - bottom > least);
  const breaks = [-length / 2, length / 2, ...clipped.flatMap(({ start, end }) => [start, end])]
    .toSorted((one, other) => one - other)
    .filter((point, index, all) => index === 0 || point - all[index - 1]! > least);
  return breaks.slice(1).flatMap((end, band) => {
    const start = breaks[band]!;
    const gaps = clipped
      .filter((one) => one.start < end - least && one.end > start + least)
      .toSorted((one, other) => one.bottom - other.bottom);
    const pieces: [from: number, to: number][] = [];
    let cursor = 0;
    for (const { bottom, top } of gaps) {
      if (bottom - cursor > least) pieces.push([cursor, bottom]);
      cursor = max(cursor, top);
    }
    if (high - cursor > least) pieces.push([cursor, high]);
    return pieces.map(([from, to], gap) => ({
      id: `${wall}-${band}-${gap}`,
      centerAlong: (start + end) / 2,
      centerY: (from + to) / 2,
      length: end - start,
      height: to - from,
    }));
  });
}

/** The same boxes are drawn and walked around. A relief widens doorways for walking, never windows. */
export function officeEnvelopeWallSegments(
  layout: OfficeRoomLayout,
  wallObjects: readonly OfficeSpatialObject[] = officeWindowPlacements(layout),
  walls: readonly OfficeWallId[] = OFFICE_ENVELOPE_WALL_IDS,
  doorwayJambRelief = 0,
): OfficeWorldWallSegment[] {
  const relief = Number.isFinite(doorwayJambRelief) ? 2 * max(0, doorwayJambRelief) : 0;
  return walls.flatMap((wall) => {
    const windows = wallObjects.map((object) => officeWindowOpening(layout, object, wall));
    const doors = [
      ...wallObjects.map((object) => officeDoorOpening(layout, object, wall)),
      ...officeDoorOpenings(layout, wall),
    ];
    const openings = [...windows, ...doors.map((door) => door && { ...door, width: door.width + relief })].filter(
      (one) => one !== null,
    );
    return officeWallLocalSegments(wall, officeWallLength(layout, wall), openings).map(
      ({ id, centerAlong, centerY, length, height }) => {
        const side = wall === "back" || wall === "left" ? -1 : 1;
        return isAcross(wall)
          ? {
              id,
              wallId: wall,
              position: [centerAlong, centerY, (side * layout.roomDepth) / 2],
              size: [length, height, size.OFFICE_WALL_THICKNESS],
            }
          : {
              id,
              wallId: wall,
              position: [(side * layout.roomWidth) / 2, centerY, -centerAlong],
              size: [size.OFFICE_WALL_THICKNESS, height, length],
            };
      },
    );
  });
}

/** The facade as it is built, beside and above the entrance. */
export function officeFrontWallSegments(
  roomWidth: number,
): { id: "left" | "right" | "lintel"; centerX: number; width: number; bottom: number; height: number }[] {
  const half = size.OFFICE_ENTRY_DOORWAY_WIDTH / 2;
  const [left, right] = [size.OFFICE_ENTRY_X - half + roomWidth / 2, roomWidth / 2 - size.OFFICE_ENTRY_X - half];
  const doorway = size.OFFICE_ENTRY_DOORWAY_HEIGHT;
  return [
    { id: "left", centerX: -roomWidth / 2 + left / 2, width: left, bottom: 0, height: size.OFFICE_WALL_HEIGHT },
    { id: "right", centerX: roomWidth / 2 - right / 2, width: right, bottom: 0, height: size.OFFICE_WALL_HEIGHT },
    {
      id: "lintel",
      centerX: size.OFFICE_ENTRY_X,
      width: 2 * half,
      bottom: doorway,
      height: size.OFFICE_WALL_HEIGHT - doorway,
    },
  ];
}
