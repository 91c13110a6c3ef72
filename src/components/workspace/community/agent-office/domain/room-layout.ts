import * as size from "./dimensions.ts";
import type { Point, Triple } from "./geometry.ts";

/** The one room in which the agents work, and where its zones are. Everything else reads these numbers. */
export interface OfficeRoomLayout {
  columns: number;
  rows: number;
  roomWidth: number;
  roomDepth: number;
  workWidth: number;
  workDepth: number;
  meetingWidth: number;
  workCenterX: number;
  workCenterZ: number;
  meetingCenterX: number;
  meetingCenterZ: number;
  meetingRoomCount: number;
  loungeCenterX: number;
  loungeCenterZ: number;
  breakCenterX: number;
  gymCenterX: number;
  gymCenterZ: number;
  restroomCenterX: number;
  restroomCenterZ: number;
}

/** Reserve, sidewalks and roads around the room. */
export interface OfficeExteriorLayout {
  officeHalfWidth: number;
  sideGardenWidth: number;
  roadCenterX: number;
  roomWidth: number;
  roomDepth: number;
  expansionCenterZ: number;
  expansionDepth: number;
  sidewalkCenterZ: number;
  sidewalkDepth: number;
  roadCenterZ: number;
  rearVergeCenterZ: number;
  rearVergeDepth: number;
  rearSidewalkCenterZ: number;
  rearRoadCenterZ: number;
  rearFarSidewalkCenterZ: number;
  sideDoorCenterZ: number;
  sideWalkwayCenterX: number;
  sideWalkwayCenterZ: number;
  sideWalkwayDepth: number;
  restroomCrosswalkCenterX: number;
  sideRoadCenterX: number;
  sideRoadLength: number;
  roadWidth: number;
  roadLength: number;
}

const { abs, ceil, floor, hypot, max, min, PI, sqrt, trunc } = Math;
const clamp = (value: number, least: number, most: number) => min(most, max(least, value));

/** As many workstations as agents, but never an empty-looking room, and never more than the town can seat. */
export const officeStationCount = (agents: number): number =>
  clamp(trunc(agents) || 0, size.OFFICE_MINIMUM_STATIONS, size.OFFICE_MAXIMUM_STATIONS);

export function officeGridDimensions(stationCount: number): { columns: number; rows: number } {
  const count = max(1, stationCount);
  const columns = clamp(ceil(sqrt(count)), 3, 10);
  return { columns, rows: ceil(count / columns) };
}

/** Where desk `index` lies, seen from the middle of the work area. */
export function officeGridPosition(index: number, stationCount: number): Triple {
  const { columns, rows } = officeGridDimensions(stationCount);
  const [column, row] = [index % columns, floor(index / columns)];
  return [
    (column - (columns - 1) / 2) * size.OFFICE_DESK_SPACING_X,
    0,
    (row - (rows - 1) / 2) * size.OFFICE_DESK_SPACING_Z,
  ];
}

export const officeSideGardenWidth = (_roomWidth: number): number => size.OFFICE_SIDE_GARDEN_WIDTH;

export function officeExteriorLayout({
  roomWidth,
  roomDepth,
}: {
  roomWidth: number;
  roomDepth: number;
}): OfficeExteriorLayout {
  const [half, walk, road, reserve] = [
    roomDepth / 2,
    size.OFFICE_ROAD_SIDEWALK_DEPTH,
    size.OFFICE_ROAD_WIDTH,
    size.OFFICE_EXPANSION_RESERVE_DEPTH,
  ];
  const rearVergeDepth = 1.15;
  const sidewalkCenterZ = half + reserve + walk / 2;
  const roadCenterZ = sidewalkCenterZ + walk / 2 + road / 2;
  const rearSidewalkCenterZ = -half - rearVergeDepth - walk / 2;
  const rearRoadCenterZ = rearSidewalkCenterZ - walk / 2 - road / 2;
  const sideGardenWidth = officeSideGardenWidth(roomWidth);
  const sideDoorCenterZ = min(2.2, half - 2.05);
  const sideRoadCenterX = roomWidth / 2 + walk + road / 2 + sideGardenWidth;
  return {
    officeHalfWidth: roomWidth / 2,
    sideGardenWidth,
    roadCenterX: 0,
    roomWidth,
    roomDepth,
    expansionCenterZ: half + reserve / 2,
    expansionDepth: reserve,
    sidewalkCenterZ,
    sidewalkDepth: walk,
    roadCenterZ,
    rearVergeCenterZ: -half - rearVergeDepth / 2,
    rearVergeDepth,
    rearSidewalkCenterZ,
    rearRoadCenterZ,
    rearFarSidewalkCenterZ: rearRoadCenterZ - road / 2 - walk / 2,
    sideDoorCenterZ,
    sideWalkwayCenterX: sideRoadCenterX - road / 2 - walk / 2,
    sideWalkwayCenterZ: sideDoorCenterZ,
    sideWalkwayDepth: walk,
    restroomCrosswalkCenterX: sideRoadCenterX,
    sideRoadCenterX,
    sideRoadLength: abs(roadCenterZ - rearRoadCenterZ) + road,
    roadWidth: road,
    roadLength: 2 * sideRoadCenterX + road,
  };
}

export const officeDetachedRestroomCenter = (exterior: OfficeExteriorLayout): [x: number, z: number] => [
  exterior.sideRoadCenterX + size.OFFICE_RESTROOM_FROM_SIDE_ROAD,
  exterior.sideDoorCenterZ + size.OFFICE_RESTROOM_FROM_SIDE_DOOR,
];

export function officeRoomLayout(stationCount: number): OfficeRoomLayout {
  const { columns, rows } = officeGridDimensions(stationCount);
  const deskGridWidth = columns * size.OFFICE_DESK_SPACING_X + 2.4;
  const meetingWidth = 8;
  const roomWidth = deskGridWidth + meetingWidth + 4.4;
  const roomDepth = max(15, rows * size.OFFICE_DESK_SPACING_Z + 9);
  const [restroomCenterX, restroomCenterZ] = officeDetachedRestroomCenter(
    officeExteriorLayout({ roomWidth, roomDepth }),
  );
  return {
    columns,
    rows,
    roomWidth,
    roomDepth,
    workWidth: deskGridWidth + size.OFFICE_WORK_AREA_RECLAIM_WIDTH,
    workDepth: rows * size.OFFICE_DESK_SPACING_Z + 2.1,
    meetingWidth,
    workCenterX: -meetingWidth / 2 - size.OFFICE_WORK_AREA_SHIFT_X,
    workCenterZ: -1,
    meetingCenterX: deskGridWidth / 2 - 0.25,
    meetingCenterZ: 2.2,
    meetingRoomCount: max(1, ceil(rows / 3)),
    loungeCenterX: -roomWidth / 2 + 3,
    loungeCenterZ: roomDepth / 2 - 2.4,
    breakCenterX: -meetingWidth / 2 + 4.2,
    gymCenterX: deskGridWidth / 2,
    gymCenterZ: -roomDepth / 2 + 2.4,
    restroomCenterX,
    restroomCenterZ,
  };
}

/** Desks and meeting rooms stay; what leans on a wall follows it, and so does the restroom across the street. */
export function officeRoomLayoutAtResolvedDimensions(
  authored: OfficeRoomLayout,
  roomWidth: number,
  roomDepth: number,
): OfficeRoomLayout {
  const [restroomCenterX, restroomCenterZ] = officeDetachedRestroomCenter(
    officeExteriorLayout({ roomWidth, roomDepth }),
  );
  return {
    ...authored,
    roomWidth,
    roomDepth,
    loungeCenterX: -roomWidth / 2 + 3,
    loungeCenterZ: roomDepth / 2 - 2.4,
    gymCenterZ: -roomDepth / 2 + 2.4,
    restroomCenterX,
    restroomCenterZ,
  };
}

type RequestedSize = { width: number; depth: number };
const never = (requested: number, least: number) => (Number.isFinite(requested) ? max(least, requested) : least);

/** Never smaller than the authored room, for its desks have to fit. */
export const officeRoomLayoutWithDimensions = (
  authored: OfficeRoomLayout,
  { width, depth }: RequestedSize,
): OfficeRoomLayout =>
  officeRoomLayoutAtResolvedDimensions(authored, never(width, authored.roomWidth), never(depth, authored.roomDepth));

/** At the size that a layout says. What isn't a size leaves the authored one. */
export function officeRoomLayoutAtDimensions(
  authored: OfficeRoomLayout,
  { width, depth }: RequestedSize,
): OfficeRoomLayout {
  const usable = (value: number, otherwise: number) => (Number.isFinite(value) && value > 0 ? value : otherwise);
  return officeRoomLayoutAtResolvedDimensions(
    authored,
    usable(width, authored.roomWidth),
    usable(depth, authored.roomDepth),
  );
}

export function officeDeskAgentPosition(layout: OfficeRoomLayout, index: number, stationCount: number): Triple {
  const [x, , z] = officeGridPosition(index, stationCount);
  const { characterX, characterModelY, characterModelZ, seatZ } = size.OFFICE_STATION_ORIENTATION;
  return [
    layout.workCenterX + x + characterX,
    size.OFFICE_FLOOR_Y + characterModelY,
    layout.workCenterZ + z + seatZ + characterModelZ,
  ];
}

/** A deeper office keeps its meeting rooms where its own desk rows put them. */
const authoredDepth = ({ rows }: OfficeRoomLayout) => max(15, rows * size.OFFICE_DESK_SPACING_Z + 9);

export function officeMeetingCenterZs(layout: OfficeRoomLayout): number[] {
  const count = layout.meetingRoomCount;
  if (count <= 1) return [layout.meetingCenterZ];
  const far = max(3.4, authoredDepth(layout) / 2 - 10);
  return Array.from({ length: count }, (_, index) => -far + (index * 2 * far) / (count - 1));
}

/** Six chairs a room, the back row first; who comes after the last room shares it. */
function meetingSeat(layout: OfficeRoomLayout, slot: number) {
  const wanted = max(0, trunc(slot));
  const centres = officeMeetingCenterZs(layout);
  const room = min(centres.length - 1, floor(wanted / 6));
  const seat = wanted % 6;
  return {
    x: layout.meetingCenterX + ((seat % 3) - 1) * 1.7,
    z: centres[room]! + (seat >= 3 ? 1.55 : -1.55),
    isFront: seat >= 3,
  };
}
export function officeMeetingSeatPosition(slot: number, layout: OfficeRoomLayout): Triple {
  const { x, z } = meetingSeat(layout, slot);
  return [x, size.LOUNGE_SEAT_ROOT_Y, z];
}
export const officeMeetingAgentRotationY = (slot: number, layout: OfficeRoomLayout): number =>
  meetingSeat(layout, slot).isFront ? PI : 0;

export const officeTreadmillCount = ({ rows }: OfficeRoomLayout): number => clamp(floor(rows / 2), 2, 4);

export function officeTreadmillPosition(layout: OfficeRoomLayout, slot = 0): Triple {
  const count = officeTreadmillCount(layout);
  const spacing = 1.05 + size.OFFICE_GYM_EQUIPMENT_CLEARANCE;
  const halfSpan = ((count - 1) * spacing) / 2;
  const centre = max(layout.gymCenterZ, -layout.roomDepth / 2 + halfSpan + 0.8);
  const index = clamp(trunc(slot) || 0, 0, count - 1);
  return [layout.gymCenterX + 3.8, size.TREADMILL_ROOT_Y, centre + (index - (count - 1) / 2) * spacing];
}

export interface OfficeRestroomStallPlacement {
  toiletPosition: Triple;
  activityPosition: Triple;
  approachPosition: Triple;
  rotationY: number;
}
export function officeRestroomStallPlacement(layout: OfficeRoomLayout, slot = 0): OfficeRestroomStallPlacement {
  const x = layout.restroomCenterX + (clamp(trunc(slot) || 0, 0, 1) ? 1.2 : -1.2);
  const z = layout.restroomCenterZ - 1.72;
  return {
    toiletPosition: [x, 0, z],
    activityPosition: [x, size.OFFICE_RESTROOM_SEAT_ROOT_Y, z + size.OFFICE_RESTROOM_SEAT_REAR_OFFSET_Z],
    approachPosition: [x, size.OFFICE_SEATED_ROOT_Y, z + 1],
    rotationY: 0,
  };
}
export const officeRestroomApproachPosition = (layout: OfficeRoomLayout, slot = 0): Triple =>
  officeRestroomStallPlacement(layout, slot).approachPosition;

/** The way from the side door through the garden and across the street to the stalls. */
export function officeRestroomTravelAnchors(layout: OfficeRoomLayout) {
  const {
    sideRoadCenterX: road,
    roadWidth,
    sidewalkDepth,
    sideDoorCenterZ,
    sideWalkwayCenterX,
  } = officeExteriorLayout(layout);
  const front = layout.restroomCenterZ + size.OFFICE_RESTROOM_DEPTH / 2;
  const entry = layout.restroomCenterX + size.OFFICE_RESTROOM_ENTRY_X_OFFSET;
  const before = size.OFFICE_RESTROOM_ENTRY_APPROACH_DISTANCE;
  const fence =
    road - roadWidth / 2 - sidewalkDepth - size.OFFICE_SIDE_GARDEN_PARCEL_INSET - size.OFFICE_SIDE_GARDEN_FENCE_INSET;
  const gate = size.OFFICE_SIDE_GARDEN_GATE_APPROACH_DISTANCE;
  const at = (x: number, z: number): Triple => [x, size.OFFICE_FLOOR_Y, z];
  return {
    insideSideDoor: at(layout.roomWidth / 2 - 0.52, sideDoorCenterZ),
    outsideSideDoor: at(layout.roomWidth / 2 + 0.58, sideDoorCenterZ),
    gardenGateInside: at(fence - gate, sideDoorCenterZ),
    gardenGateOutside: at(fence + gate, sideDoorCenterZ),
    roadsideWalkway: at(sideWalkwayCenterX, sideDoorCenterZ),
    nearCrosswalk: at(road - roadWidth / 2 - 0.18, sideDoorCenterZ),
    farCrosswalk: at(road + roadWidth / 2 + 0.18, sideDoorCenterZ),
    restroomSidewalkCorner: at(road + roadWidth / 2 + 0.18, front + before),
    restroomDoorOutside: at(entry, front + before),
    restroomDoorInside: at(entry, front - before),
    lobby: at(layout.restroomCenterX + 0.7, layout.restroomCenterZ + 0.72),
  };
}

// Where people stand and sit in the generated room.
const loungeX = (layout: OfficeRoomLayout, slot: number) =>
  layout.loungeCenterX + size.LOUNGE_SOFA_OFFSET_X + size.LOUNGE_SEAT_LOCAL_OFFSETS_X[clamp(trunc(slot) || 0, 0, 2)]!;
export const officeLoungeSeatPosition = (layout: OfficeRoomLayout, slot = 0): Triple => [
  loungeX(layout, slot),
  size.LOUNGE_SEAT_ROOT_Y,
  layout.loungeCenterZ + 0.1,
];
export const officeLoungeApproachPosition = (layout: OfficeRoomLayout, slot = 0): Triple => [
  loungeX(layout, slot),
  size.OFFICE_FLOOR_Y,
  layout.loungeCenterZ + size.LOUNGE_APPROACH_LOCAL_Z,
];
export const officeCoffeePosition = (layout: OfficeRoomLayout, slot = 0): Triple => [
  layout.breakCenterX + 0.75 + (clamp(trunc(slot) || 0, 0, 1) ? 0.45 : -0.45),
  size.OFFICE_FLOOR_Y,
  -layout.roomDepth / 2 + 0.5 + 0.86,
];
export const officeExerciseMatPosition = (layout: OfficeRoomLayout): Triple => {
  const { x, fromBack } = size.OFFICE_GYM_ACTIVITY_LAYOUT.mat;
  return [layout.gymCenterX + x, size.OFFICE_FLOOR_Y, -layout.roomDepth / 2 + fromBack];
};
export const officeEntryBenchPosition = (layout: OfficeRoomLayout): Triple => [
  size.OFFICE_ENTRY_X + size.OFFICE_ENTRY_BENCH_OFFSET.x,
  0,
  layout.roomDepth / 2 + size.OFFICE_ENTRY_BENCH_OFFSET.z,
];
export function officeSmokingPosition(layout: OfficeRoomLayout, slot = 0): Triple {
  const [x, , z] = officeEntryBenchPosition(layout);
  return [x + size.OFFICE_ENTRY_BENCH_SEAT_OFFSETS_X[clamp(trunc(slot) || 0, 0, 2)]!, size.OFFICE_FLOOR_Y, z - 0.05];
}
export function officeSmokingApproachPosition(layout: OfficeRoomLayout, slot = 0): Triple {
  const [x, , z] = officeEntryBenchPosition(layout);
  return [
    x + size.OFFICE_ENTRY_BENCH_SEAT_OFFSETS_X[clamp(trunc(slot) || 0, 0, 2)]!,
    size.OFFICE_FLOOR_Y,
    z + size.OFFICE_ENTRY_BENCH_APPROACH_OFFSET_Z,
  ];
}

export interface OfficePlantPlacement {
  id: string;
  position: [x: number, z: number];
  scale: number;
  model: "plant-broadleaf" | "plant-succulent";
}
export function officePlantPlacements({
  roomWidth,
  roomDepth,
  meetingCenterX,
  meetingCenterZ,
  meetingWidth,
}: OfficeRoomLayout): OfficePlantPlacement[] {
  return [
    {
      id: "plant-back-left",
      position: [-roomWidth / 2 + 1.55, -roomDepth / 2 + 1.05],
      scale: 0.62,
      model: "plant-broadleaf",
    },
    {
      id: "plant-front-right",
      position: [roomWidth / 2 - 0.8, roomDepth / 2 - 0.9],
      scale: 0.72,
      model: "plant-broadleaf",
    },
    {
      id: "plant-meeting-entry",
      position: [meetingCenterX - meetingWidth / 2 - 0.62, meetingCenterZ - 1.65],
      scale: 0.5,
      model: "plant-succulent",
    },
  ];
}

export interface OfficeZoneLight {
  id: string;
  position: Triple;
  color: string;
  intensity: number;
  distance: number;
  glowRadius: number;
}
export function officeZoneLightPlacements(layout: OfficeRoomLayout): OfficeZoneLight[] {
  const light = (
    id: string,
    x: number,
    z: number,
    color: string,
    intensity: number,
    distance: number,
    glowRadius: number,
  ): OfficeZoneLight => ({
    id,
    position: [x, 3.15, z],
    color,
    intensity,
    distance,
    glowRadius,
  });
  const { workWidth } = layout;
  return [
    light(
      "work",
      layout.workCenterX,
      layout.workCenterZ,
      "#DDEEFF",
      32,
      clamp(0.65 * workWidth, 8, 13),
      clamp(0.32 * workWidth, 4.2, 5.4),
    ),
    light("lounge", layout.loungeCenterX, layout.loungeCenterZ, "#FFD9A3", 24, 6.4, 2.8),
    light("utility", layout.breakCenterX, -layout.roomDepth / 2 + 1.35, "#E9F4FF", 22, 6.2, 2.6),
    ...officeMeetingCenterZs(layout).map((z, index) =>
      light(index ? `meeting-${index}` : "meeting", layout.meetingCenterX, z, "#FFE3B3", 26, 6.8, 3),
    ),
    light("gym", layout.gymCenterX, layout.gymCenterZ, "#D8F2EC", 24, 6.4, 2.8),
    light("restroom", layout.restroomCenterX, layout.restroomCenterZ, "#E6F2FF", 22, 5.4, 2.4),
  ];
}

/** Between standing before a seat and sitting on it: one goes there first, then lowers oneself; and rises before one leaves. */
export function officeSurfaceTransitionPosition(
  from: Triple,
  to: Triple,
  progress: number,
  kind: "enter" | "exit" = "enter",
): Triple {
  const done = clamp(progress, 0, 1);
  if (done === 0) return [...from];
  if (done === 1) return [...to];
  const within = ([start, end]: readonly [number, number]) => clamp((done - start) / (end - start), 0, 1);
  const along = within(kind === "enter" ? [0.18, 0.82] : [0.24, 0.86]);
  const up = within(kind === "enter" ? [0.46, 0.9] : [0.1, 0.58]);
  const travelled = along ** 3 * (along * (along * 6 - 15) + 10);
  const risen = up * up * (3 - 2 * up);
  return [
    from[0] + (to[0] - from[0]) * travelled,
    from[1] + (to[1] - from[1]) * risen,
    from[2] + (to[2] - from[2]) * travelled,
  ];
}

export function officeSurfaceAlignmentTarget(approach: Readonly<Point>, destination: Readonly<Point>): Point {
  const [dx, dz] = [approach.x - destination.x, approach.z - destination.z];
  const distance = hypot(dx, dz);
  if (distance <= 0.001) return { x: destination.x, y: approach.y, z: destination.z };
  const share = min(distance, size.OFFICE_SURFACE_SIT_TRAVEL_DISTANCE) / distance;
  return { x: destination.x + dx * share, y: approach.y, z: destination.z + dz * share };
}

const projected = (width: number, depth: number) => ({
  width: width + 0.48 * depth,
  height: 0.62 * depth + 0.3 * width,
});
export function officeCameraFitZoom(
  { roomWidth, roomDepth }: OfficeRoomLayout,
  viewportWidth: number,
  viewportHeight: number,
): number {
  const seen = projected(roomWidth, roomDepth);
  return clamp(min(viewportWidth / (1.32 * seen.width), viewportHeight / (1.38 * seen.height)), 0.001, 50);
}
