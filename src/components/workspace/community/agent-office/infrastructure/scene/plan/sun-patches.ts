import { OFFICE_WINDOW_WIDTH } from "../../../domain/dimensions.ts";
import type { FloorPoint } from "../../../domain/geometry.ts";
import type { OfficeRoomLayout } from "../../../domain/room-layout.ts";
import type { OfficeSpatialObject } from "../../../domain/spatial-object.ts";
import { officeWallDistance, officeWindowWallId } from "../../../domain/walls.ts";

/** Four corners on the floor, in a row around them. */
export type SunPatch = readonly [FloorPoint, FloorPoint, FloorPoint, FloorPoint];

/** One farther from every outer wall hangs in a partition. */
const NEAR = 0.5;
const CLEARANCE = 0.35;
const BEAM = 2.1;
/** The sun stands in the west, so its light lies a little to the east. */
const SLANT = 0.55;
const PANE = OFFICE_WINDOW_WIDTH / 2 - 0.16;

/**
 * Sunlight on the floor before windows that the sun itself doesn't reach. Through those in the west wall it really shines.
 */
export const sunPatches = (room: OfficeRoomLayout, objects: readonly OfficeSpatialObject[]): SunPatch[] =>
  objects.flatMap((window) => {
    const wall = officeWindowWallId(room, window);
    const isOuter = window.kind === "wall-window" && officeWallDistance(room, window, wall) < NEAR;
    if (!isOuter || wall === "left") return [];
    const [x, , z] = window.position;
    const inward = wall === "front" ? -1 : 1;
    return [-1, 1].map((side): SunPatch => {
      const middle = (side * OFFICE_WINDOW_WIDTH) / 4;
      const at = (along: number, deep: number): FloorPoint =>
        wall === "right"
          ? { x: x - deep, z: z + middle + along }
          : { x: x + middle + along + (SLANT * (deep - CLEARANCE)) / BEAM, z: z + inward * deep };
      const [near, far] = [CLEARANCE, CLEARANCE + BEAM];
      return [at(-PANE / 2, near), at(PANE / 2, near), at(PANE / 2, far), at(-PANE / 2, far)];
    });
  });
