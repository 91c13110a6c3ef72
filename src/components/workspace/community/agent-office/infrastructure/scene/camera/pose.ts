import {
  OFFICE_CAMERA_MAX_ZOOM,
  OFFICE_EXTERIOR_CAMERA_SAFETY_SKIRT,
  OFFICE_OVERVIEW_CAMERA_POSITION,
} from "../../../domain/dimensions.ts";
import type { Point, Triple } from "../../../domain/geometry.ts";
import type { TownSight } from "../../../editing/pieces.ts";
import {
  officeExteriorFrontCommercialLot,
  officeExteriorRearNeighbourhoodLayout,
  officeExteriorTerrainLayout,
} from "../../../domain/parcels.ts";
import { officeExteriorLayout, type OfficeRoomLayout } from "../../../domain/room-layout.ts";

/** Where the camera stands: around its target, turned by `alpha`, tilted by `beta` from above. */
export interface TownCameraPose {
  target: Triple;
  alpha: number;
  beta: number;
  radius: number;
}
export interface TownCameraBounds {
  minX: number;
  maxX: number;
  minZ: number;
  maxZ: number;
}

const { abs, acos, atan2, cos, hypot, max, min, PI, sin } = Math;
export const TOWN_ROTATION_RANGE_DEGREES = 100;
export const TOWN_LOWER_BETA_LIMIT = 0.55;
export const TOWN_UPPER_BETA_LIMIT = 1.16;
export const FOCUS_RADIUS = 13;
export const MINIMUM_VIEWPORT_AWARE_TARGET_RANGE_RATIO = 0.2;
const RESTROOM_MARGIN = 2.6;
const LEAST_ZOOM = 14;

export const clamp = (value: number, least: number, most: number): number => min(most, max(least, value));

export function townCameraPoseFromPosition(position: Triple, target: Triple): TownCameraPose {
  const [x, y, z] = [position[0] - target[0], position[1] - target[1], position[2] - target[2]];
  const radius = max(0.001, hypot(x, y, z));
  return { target, alpha: atan2(z, x), beta: acos(clamp(y / radius, -1, 1)), radius };
}

const authored = townCameraPoseFromPosition([...OFFICE_OVERVIEW_CAMERA_POSITION], [0, 0, 0]);
/** How far to the right and how far up in the opening picture a point lies, in metres from the middle of the office. */
function seenAt(x: number, z: number, y = 0): { right: number; up: number } {
  const { alpha, beta } = authored;
  return {
    right: x * sin(alpha) - z * cos(alpha),
    up: y * sin(beta) - (x * cos(alpha) + z * sin(alpha)) * cos(beta),
  };
}

/** Grass before the office, in metres of the picture; and beside it, as a part of the room's own width. */
const [BEFORE, BESIDE] = [3.2, 0.09];
/** From the street so much of the houses across it is to be seen. */
const HOUSE_HEIGHT = 2.3;
/** The room from wall to wall, and above it the street with its houses. */
function overviewFrame(room: OfficeRoomLayout) {
  const [x, z] = [room.roomWidth / 2, room.roomDepth / 2];
  const { houses } = officeExteriorRearNeighbourhoodLayout(officeExteriorLayout(room));
  const [houseX = 0, , houseZ = -z] = houses.at(-1)?.position ?? [];
  return {
    halfWidth: seenAt(x, -z).right * (1 + BESIDE),
    bottom: seenAt(x, z).up - BEFORE,
    top: seenAt(houseX, houseZ + 2.5, HOUSE_HEIGHT).up,
  };
}

/** Pixels for a metre in the opening picture, but nobody is smaller than a thumb. */
export function overviewCameraZoom(room: OfficeRoomLayout, width: number, height: number): number {
  const { halfWidth, bottom, top } = overviewFrame(room);
  return max(LEAST_ZOOM, min(width / (2 * halfWidth), height / (top - bottom)));
}

/** The picture that the office opens with: the room below, and behind it the town. */
export function overviewCameraPose(room: OfficeRoomLayout, width: number, height: number): TownCameraPose {
  const { bottom, top } = overviewFrame(room);
  const half = height / overviewCameraZoom(room, width, height) / 2;
  // Where the room alone is too large, its middle counts.
  return poseOver(half * 2 < top - bottom - HOUSE_HEIGHT ? 0 : bottom + half);
}
/** What lies so far above the middle of the room is in the middle of the picture. */
function poseOver(middle: number): TownCameraPose {
  const { alpha, beta, radius } = authored;
  const away = -middle / cos(beta);
  return { target: [away * cos(alpha), 0, away * sin(alpha)], alpha, beta, radius };
}

/** How much more the furniture at the lower edge covers than the bar at the upper one, in pixels. */
const COVERED_BELOW = 144;
/** The picture in which one furnishes: the room, in what is left between both. */
export const furnishingCameraPose = (room: OfficeRoomLayout, width: number, height: number): TownCameraPose =>
  poseOver(-COVERED_BELOW / 2 / overviewCameraZoom(room, width, height));

/** Where a point of the town lies in the picture, in pixels from its upper left corner. */
export function townScreenPoint(
  { x, y, z }: Readonly<Point>,
  { target, alpha, beta }: TownCameraPose,
  pixelsPerMetre: number,
  width: number,
  height: number,
): { x: number; y: number } {
  const [dx, dy, dz] = [x - target[0], y - target[1], z - target[2]];
  const right = dx * sin(alpha) - dz * cos(alpha);
  const up = dy * sin(beta) - (dx * cos(alpha) + dz * sin(alpha)) * cos(beta);
  return { x: width / 2 + right * pixelsPerMetre, y: height / 2 - up * pixelsPerMetre };
}

/** What one looks along at a place of the picture: from where it meets the floor, towards whoever looks. */
export function townSightAt(
  { x, y }: { x: number; y: number },
  { target, alpha, beta }: TownCameraPose,
  pixelsPerMetre: number,
  width: number,
  height: number,
): TownSight {
  const right = (x - width / 2) / pixelsPerMetre;
  const up = (height / 2 - y) / pixelsPerMetre;
  const away = (-target[1] * sin(beta) - up) / cos(beta);
  return {
    floor: {
      x: target[0] + away * cos(alpha) + right * sin(alpha),
      y: 0,
      z: target[2] + away * sin(alpha) - right * cos(alpha),
    },
    towards: { x: cos(alpha) * sin(beta), y: cos(beta), z: sin(alpha) * sin(beta) },
  };
}

export function townCameraTransitionFrame(
  {
    from,
    to,
    startedAt,
    durationMs,
  }: { from: TownCameraPose; to: TownCameraPose; startedAt: number; durationMs: number },
  now: number,
): { pose: TownCameraPose; complete: boolean } {
  const linear = durationMs <= 0 ? 1 : clamp((now - startedAt) / durationMs, 0, 1);
  const share = linear * linear * (3 - 2 * linear);
  const between = (one: number, other: number) => one + (other - one) * share;
  // Never the long way round.
  const turn = ((((to.alpha - from.alpha + PI) % (2 * PI)) + 2 * PI) % (2 * PI)) - PI;
  return {
    complete: linear >= 1,
    pose: {
      target: [0, 1, 2].map((axis) => between(from.target[axis]!, to.target[axis]!)) as unknown as Triple,
      alpha: from.alpha + turn * share,
      beta: between(from.beta, to.beta),
      radius: between(from.radius, to.radius),
    },
  };
}

export interface TownProjection {
  width: number;
  height: number;
  zoom: number;
  cameraRadius: number;
  overviewRadius: number;
}
/** Half of what can be seen, in metres. Nearer means larger: the camera has no perspective. */
export function townOrthographicProjectionFrame({ width, height, zoom, cameraRadius, overviewRadius }: TownProjection) {
  if (![width, height, zoom, cameraRadius, overviewRadius].every((value) => Number.isFinite(value) && value > 0))
    return null;
  const radiusScale = cameraRadius / overviewRadius;
  return {
    halfWidth: (width / (2 * zoom)) * radiusScale,
    halfHeight: (height / (2 * zoom)) * radiusScale,
    radiusScale,
  };
}

/** Pixels for a metre at which the whole town is in the picture, from the houses behind to the shops in front. */
function townZoom(room: OfficeRoomLayout, width: number, height: number): number {
  const exterior = officeExteriorLayout(room);
  const { lawn } = officeExteriorRearNeighbourhoodLayout(exterior);
  const lot = officeExteriorFrontCommercialLot(exterior);
  const [left, right] = [lawn.position[0] - lawn.size[0] / 2, room.restroomCenterX + RESTROOM_MARGIN];
  const [rear, front] = [lawn.position[2] - lawn.size[1] / 2, lot.position[2] + lot.size[1] / 2];
  const corners = [seenAt(left, rear), seenAt(right, rear), seenAt(left, front), seenAt(right, front)];
  const span = (values: readonly number[]) => max(...values) - min(...values);
  return min(width / span(corners.map((corner) => corner.right)), height / span(corners.map(({ up }) => up)));
}

export function townCameraRadiusLimits(
  room: OfficeRoomLayout,
  overviewRadius: number,
  width: number,
  height: number,
): { minimum: number; maximum: number } {
  const initial = overviewCameraZoom(room, width, height);
  const nearest = (overviewRadius * initial) / max(initial, OFFICE_CAMERA_MAX_ZOOM);
  const farthest = (overviewRadius * initial) / max(0.001, min(initial, townZoom(room, width, height)));
  return { minimum: min(FOCUS_RADIUS, nearest), maximum: max(overviewRadius, farthest) };
}

export function townCameraTargetBounds(room: OfficeRoomLayout): TownCameraBounds {
  const { position, size } = officeExteriorTerrainLayout(officeExteriorLayout(room));
  const skirt = OFFICE_EXTERIOR_CAMERA_SAFETY_SKIRT;
  return {
    minX: position[0] - size[0] / 2,
    maxX: max(position[0] + size[0] / 2, room.restroomCenterX + RESTROOM_MARGIN) + skirt,
    minZ: position[1] - size[1] / 2 - skirt,
    maxZ: position[1] + size[1] / 2,
  };
}

/** The bounds without what the picture itself shows around its middle: so its edge never leaves the town. */
export function townViewportAwareCameraTargetBounds(
  { alpha, beta }: Pick<TownCameraPose, "alpha" | "beta">,
  { halfWidth, halfHeight }: { halfWidth: number; halfHeight: number },
  bounds: TownCameraBounds,
): TownCameraBounds {
  if (halfWidth <= 0 || halfHeight <= 0) return bounds;
  const depth = halfHeight / max(0.18, abs(cos(beta)));
  const x = abs(sin(alpha)) * halfWidth + abs(cos(alpha)) * depth;
  const z = abs(cos(alpha)) * halfWidth + abs(sin(alpha)) * depth;
  const inset = (least: number, most: number, by: number): [number, number] =>
    most - least > 2 * by ? [least + by, most - by] : [(least + most) / 2, (least + most) / 2];
  const [minX, maxX] = inset(bounds.minX, bounds.maxX, x);
  const [minZ, maxZ] = inset(bounds.minZ, bounds.maxZ, z);
  return { minX, maxX, minZ, maxZ };
}

/** However wide the view: around the opening picture one can always go both ways. */
export function bidirectionalCameraAxisBounds(
  viewportMinimum: number,
  viewportMaximum: number,
  authoredMinimum: number,
  authoredMaximum: number,
  overviewTarget: number,
): [minimum: number, maximum: number] {
  const travel = ((authoredMaximum - authoredMinimum) * MINIMUM_VIEWPORT_AWARE_TARGET_RANGE_RATIO) / 2;
  return [
    min(viewportMinimum, max(authoredMinimum, overviewTarget - travel)),
    max(viewportMaximum, min(authoredMaximum, overviewTarget + travel)),
  ];
}

export function townBidirectionalCameraTargetBounds(
  viewport: TownCameraBounds,
  authored: TownCameraBounds,
  overviewTarget: Triple,
): TownCameraBounds {
  const [minX, maxX] = bidirectionalCameraAxisBounds(
    viewport.minX,
    viewport.maxX,
    authored.minX,
    authored.maxX,
    overviewTarget[0],
  );
  const [minZ, maxZ] = bidirectionalCameraAxisBounds(
    viewport.minZ,
    viewport.maxZ,
    authored.minZ,
    authored.maxZ,
    overviewTarget[2],
  );
  return { minX, maxX, minZ, maxZ };
}
