import { RESIDENT_RADIUS, TOWN_NAVIGATION_CELL_HEIGHT, TOWN_NAVIGATION_CELL_SIZE } from "../domain/dimensions.ts";
import { townAreaCorners, type TownWorldArea } from "../domain/geometry.ts";
import type { OfficeRoomLayout } from "../domain/room-layout.ts";
import { officeExteriorLayout } from "../domain/room-layout.ts";
import { officeExteriorSideGardens } from "../domain/parcels.ts";
import type { OfficeSpatialObject } from "../domain/spatial-object.ts";
import { corridorArea, townNavigationCorridors, townNavigationObstacles } from "./obstacles.ts";

/** Triangles for the builder of the navigation mesh. */
export interface WalkableTriangles {
  positions: number[];
  indices: number[];
}

/** Grounds that one walks on, and blocks that one walks around. */
export function walkableTriangles(
  grounds: readonly TownWorldArea[],
  obstacles: readonly TownWorldArea[],
  obstacleHeight = 1.4,
): WalkableTriangles {
  const positions: number[] = [];
  const indices: number[] = [];
  const face = (...corners: [number, number, number][]) => {
    const first = positions.length / 3;
    positions.push(...corners.flat());
    indices.push(first, first + 1, first + 2, first, first + 2, first + 3);
  };
  const flat = (area: TownWorldArea, y: number) => {
    const [a, b, c, d] = townAreaCorners(area).map(({ x, z }): [number, number, number] => [x, y, z]);
    face(a!, d!, c!, b!);
  };
  for (const ground of grounds) flat(ground, 0);
  for (const obstacle of obstacles) {
    flat(obstacle, obstacleHeight);
    const corners = townAreaCorners(obstacle);
    for (const [index, { x, z }] of corners.entries()) {
      const next = corners[(index + 1) % 4]!;
      face([x, 0, z], [x, obstacleHeight, z], [next.x, obstacleHeight, next.z], [next.x, 0, next.z]);
    }
  }
  return { positions, indices };
}

/** The floor of the room, the ways beyond it and the lawns. */
export function walkableGrounds(room: OfficeRoomLayout): TownWorldArea[] {
  const gardens = officeExteriorSideGardens(officeExteriorLayout(room), room.meetingCenterZ);
  return [
    { centerX: 0, centerZ: 0, width: room.roomWidth, depth: room.roomDepth, rotationY: 0 },
    ...townNavigationCorridors(room).map(corridorArea),
    ...gardens.map(({ position, size: [width, depth] }): TownWorldArea => ({
      centerX: position[0],
      centerZ: position[2],
      width: Math.max(0.1, width - 0.46),
      depth: Math.max(0.1, depth - 0.46),
      rotationY: 0,
    })),
  ];
}
/** Rectangles are a fifth of their triangles: these go to the worker that builds the mesh. */
export interface WalkableAreas {
  grounds: readonly TownWorldArea[];
  obstacles: readonly TownWorldArea[];
}
export const townWalkableAreas = (room: OfficeRoomLayout, objects: readonly OfficeSpatialObject[]): WalkableAreas => ({
  grounds: walkableGrounds(room),
  obstacles: townNavigationObstacles(room, objects),
});

/** The measures of walking, in metres and square metres. */
export const townNavigationBuildParameters = () => ({
  cs: TOWN_NAVIGATION_CELL_SIZE,
  ch: TOWN_NAVIGATION_CELL_HEIGHT,
  walkableSlopeAngle: 42,
  walkableHeight: 1.55,
  walkableClimb: 0.24,
  walkableRadius: RESIDENT_RADIUS,
  maxEdgeLen: 8,
  maxSimplificationError: 0.8,
  minRegionArea: 0.6,
  mergeRegionArea: 3,
  maxVertsPerPoly: 6,
  detailSampleDist: 1.2,
  detailSampleMaxError: 0.3,
});

/** The mesh's builder counts in cells. Given metres, it takes a radius of nothing, and residents walk through desks. */
export function navigationCells(
  parameters = townNavigationBuildParameters(),
): ReturnType<typeof townNavigationBuildParameters> {
  const { cs, ch, walkableHeight, walkableClimb, walkableRadius, maxEdgeLen, minRegionArea, mergeRegionArea } =
    parameters;
  const cells = (metres: number) => Math.ceil(metres / cs - 1e-9);
  const area = (squareMetres: number) => Math.round(Math.sqrt(squareMetres) / cs);
  return {
    ...parameters,
    walkableHeight: Math.ceil(walkableHeight / ch - 1e-9),
    walkableClimb: Math.floor(walkableClimb / ch + 1e-9),
    walkableRadius: cells(walkableRadius),
    maxEdgeLen: Math.floor(maxEdgeLen / cs),
    minRegionArea: area(minRegionArea),
    mergeRegionArea: area(mergeRegionArea),
  };
}
