import { expect, test } from "vitest";
import { officeRoomLayout } from "../../../domain/room-layout.ts";
import type { OfficeSpatialObject } from "../../../domain/spatial-object.ts";
import { sunPatches } from "./sun-patches.ts";

test("sun lies inside before each outer window, wherever it hangs, and never before one in a partition", () => {
  const room = officeRoomLayout(6);
  const [right, front] = [room.roomWidth / 2, room.roomDepth / 2];
  const window = (x: number, z: number) =>
    ({ id: "w", kind: "wall-window", position: [x, 1.64, z] }) as unknown as OfficeSpatialObject;
  for (const [x, z] of [
    [3, -front],
    [-4, -front + 0.08],
    [2, front],
    [right, 1],
  ] as const) {
    const patches = sunPatches(room, [window(x, z)]);
    expect(patches).toHaveLength(2);
    for (const corner of patches.flat()) {
      expect(Math.abs(corner.x)).toBeLessThan(right);
      expect(Math.abs(corner.z)).toBeLessThan(front);
      expect(Math.hypot(corner.x - x, corner.z - z)).toBeLessThan(3.4);
    }
  }
  // In the west wall the sun itself shines through.
  expect(sunPatches(room, [window(-right, 0), window(1, 1)])).toEqual([]);
});
