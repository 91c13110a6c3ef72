import { expect, test } from "vitest";
import { officeRoomLayout } from "../../../domain/room-layout.ts";
import type { OfficeSpatialObject } from "../../../domain/spatial-object.ts";
import { sunPatches } from "./sun-patches.ts";

const room = officeRoomLayout(6);
const [right, front] = [room.roomWidth / 2, room.roomDepth / 2];
const window = (x: number, z: number) =>
  ({ id: "w", kind: "wall-window", position: [x, 1.64, z] }) as unknown as OfficeSpatialObject;

test("sun lies inside before each outer window, wherever it hangs, and never before one in a partition", () => {
  for (const [x, z, onTheWall] of [
    [3, -front, 1],
    [-4, -front + 0.08, 1],
    [2, front, 0],
    [right, 1, 0],
  ] as const) {
    const patches = sunPatches(room, [window(x, z)]);
    expect(patches).toHaveLength(2 + onTheWall);
    for (const [cornerX, , cornerZ] of patches.slice(0, 2).flatMap(({ corners }) => corners)) {
      expect(Math.abs(cornerX)).toBeLessThan(right);
      expect(Math.abs(cornerZ)).toBeLessThan(front);
      expect(Math.hypot(cornerX - x, cornerZ - z)).toBeLessThan(3.4);
    }
  }
  // In the west wall the sun itself shines through.
  expect(sunPatches(room, [window(-right, 0), window(1, 1)])).toEqual([]);
});

test("two desks get some of it wherever they stand, and none in an office without windows", () => {
  const desks = Array.from({ length: 6 }, (_, index) => ({
    id: `desk-${index}`,
    kind: "workstation-desk",
    model: "workstation-desk",
    position: [index * 3, 0.02, 1],
    rotationY: Math.PI / 2,
    workstationSlot: { id: `slot-${index}`, index },
  })) as unknown as OfficeSpatialObject[];
  const lit = sunPatches(room, [window(-right, 0), ...desks]).map(({ corners }) => {
    const [x, y, z] = [0, 1, 2].map((axis) => corners.reduce((sum, corner) => sum + corner[axis]! / 4, 0));
    return [x!.toFixed(2), y!.toFixed(2), z!.toFixed(2)];
  });
  // A little to the left of whoever sits there.
  expect(lit).toEqual([
    ["0.00", "0.81", "1.15"],
    ["12.00", "0.81", "1.15"],
  ]);
  expect(sunPatches(room, desks)).toEqual([]);
});
