import { OFFICE_DESK_GEOMETRY, OFFICE_WALL_HEIGHT, OFFICE_WINDOW_WIDTH } from "../../../domain/dimensions.ts";
import { turnedOffset, type Triple } from "../../../domain/geometry.ts";
import type { OfficeRoomLayout } from "../../../domain/room-layout.ts";
import type { OfficeSpatialObject } from "../../../domain/spatial-object.ts";
import { officeWallDistance, officeWindowWallId } from "../../../domain/walls.ts";

/** Painted sunlight: four corners in a row around it, how bright it is, and how far inwards it takes to be so bright. */
export interface SunPatch {
  corners: readonly [Triple, Triple, Triple, Triple];
  strength: number;
  soft: number;
}

/** One farther from every outer wall hangs in a partition. */
const NEAR = 0.5;
const CLEARANCE = 0.23;
const BEAM = 2.34;
/** The sun stands in the west, so its light lies a little to the east. */
const SLANT = 0.6;
const PANE = OFFICE_WINDOW_WIDTH / 2 + 0.08;
const FLOOR = { y: 0.03, strength: 0.08, soft: 0.24 } as const;
/** Over the keys and papers of a desk, a little askew. */
const DESK = { aside: -0.15, size: [1.72, 0.46], turn: -0.1, strength: 0.09, soft: 0.12 } as const;
/** What a bright floor throws back at the wall behind it. */
const BOUNCE = { beside: 2.3, most: 18, strength: 0.05, soft: 1.1, top: OFFICE_WALL_HEIGHT - 0.06 } as const;

/** Sunlight on the floor before windows that the sun itself doesn't reach. Through those in the west wall it really shines. */
function onTheFloor(wall: ReturnType<typeof officeWindowWallId>, [x, , z]: Triple): SunPatch[] {
  const inward = wall === "front" ? -1 : 1;
  return [-1, 1].map((side): SunPatch => {
    const middle = (side * OFFICE_WINDOW_WIDTH) / 4;
    const at = (along: number, deep: number): Triple =>
      wall === "right"
        ? [x - deep, FLOOR.y, z + middle + along]
        : [x + middle + along + (SLANT * (deep - CLEARANCE)) / BEAM, FLOOR.y, z + inward * deep];
    const [near, far] = [CLEARANCE, CLEARANCE + BEAM];
    return { ...FLOOR, corners: [at(-PANE / 2, near), at(PANE / 2, near), at(PANE / 2, far), at(-PANE / 2, far)] };
  });
}

/** The first desk and one in the middle get some of it. */
function onDesks({ columns }: OfficeRoomLayout, objects: readonly OfficeSpatialObject[]): SunPatch[] {
  const desks = objects.filter(({ workstationSlot, model }) => workstationSlot && model?.endsWith("-desk"));
  const wanted = new Set([0, Math.min(desks.length - 1, columns + Math.floor(columns / 2))]);
  return desks
    .filter(({ workstationSlot }) => wanted.has(workstationSlot!.index))
    .map(({ position: [x, y, z], rotationY }): SunPatch => {
      const [right, front] = [DESK.size[0] / 2, DESK.size[1] / 2];
      const at = (across: number, ahead: number): Triple => {
        const own = turnedOffset(across, ahead, DESK.turn);
        const there = turnedOffset(own.x + DESK.aside, own.z, rotationY);
        return [x + there.x, y + OFFICE_DESK_GEOMETRY.surfaceY + 0.012, z + there.z];
      };
      return { ...DESK, corners: [at(-right, -front), at(right, -front), at(right, front), at(-right, front)] };
    });
}

/** Above the windows of the back wall, and around them. */
function onTheWall({ roomWidth, roomDepth }: OfficeRoomLayout, windows: readonly Triple[]): SunPatch[] {
  if (!windows.length) return [];
  const edges = windows.map(([x]) => x);
  const reach = OFFICE_WINDOW_WIDTH / 2 + BOUNCE.beside;
  const [left, right] = [Math.min(...edges) - reach, Math.max(...edges) + reach];
  const middle = (left + right) / 2;
  const half = Math.min(BOUNCE.most, right - left) / 2;
  const inside = roomWidth / 2 - 0.1;
  const [from, to] = [Math.max(-inside, middle - half), Math.min(inside, middle + half)];
  const z = -roomDepth / 2 + 0.1;
  const at = (x: number, y: number): Triple => [x, y, z];
  return [{ ...BOUNCE, corners: [at(from, 0.05), at(to, 0.05), at(to, BOUNCE.top), at(from, BOUNCE.top)] }];
}

/** Where the day shows inside: nowhere without a window to the outside. */
export function sunPatches(room: OfficeRoomLayout, objects: readonly OfficeSpatialObject[]): SunPatch[] {
  const windows = objects.flatMap((window) => {
    const wall = officeWindowWallId(room, window);
    const isOuter = window.kind === "wall-window" && officeWallDistance(room, window, wall) < NEAR;
    return isOuter ? [{ wall, at: window.position }] : [];
  });
  if (!windows.length) return [];
  const inBack = windows.filter(({ wall }) => wall === "back").map(({ at }) => at);
  const lit = windows.filter(({ wall }) => wall !== "left");
  return [
    ...lit.flatMap(({ wall, at }) => onTheFloor(wall, at)),
    ...onDesks(room, objects),
    ...onTheWall(room, inBack),
  ];
}
