import { expect, test } from "vitest";
import { OFFICE_FURNITURE_CATALOG, townDefaultLayoutV1 } from "../application/default-layouts.ts";
import { projectTownLayout } from "../application/projection.ts";
import type { FloorPoint } from "../domain/geometry.ts";
import { officeExteriorSideGardens } from "../domain/parcels.ts";
import { officeExteriorLayout, officeRoomLayout } from "../domain/room-layout.ts";
import { AnimalLife, gardenDogRound } from "./animal-life.ts";
import {
  compressedOfficeGardenShibaRoute,
  officeGardenShibaGridPath,
  shibaGridNeighbours,
  SHIBA_MAX_FRAME_SECONDS,
  SHIBA_DEFAULT_WALK_SPEED,
  shibaRuntime,
  updateOfficeGardenShibaRuntime,
} from "./garden-dog.ts";
import { officeResidentCatFrame } from "./office-cat.ts";

const { abs, cos, hypot, sin } = Math;
const officeOf = (stations: number) => {
  const room = officeRoomLayout(stations);
  return {
    room,
    world: projectTownLayout({ layout: townDefaultLayoutV1(stations), catalog: OFFICE_FURNITURE_CATALOG, room }),
  };
};

test("in gardens of every size the dog reaches all its places, and touches nothing on its way", () => {
  for (const stations of [6, 9, 16, 25, 40, 64, 90, 120]) {
    const { room, world } = officeOf(stations);
    const gardens = officeExteriorSideGardens(officeExteriorLayout(room), room.meetingCenterZ);
    const touches = ({ x, z }: FloorPoint) =>
      gardens.flatMap(({ patio, toolShed, diningSet, vegetation }) => {
        const isIn = (at: readonly number[], wide: number, deep: number) =>
          abs(x - at[0]!) < wide / 2 + 0.15 && abs(z - at[2]!) < deep / 2 + 0.15;
        return [
          ...(patio && isIn(patio.position, ...patio.size) ? ["patio"] : []),
          ...(toolShed && isIn(toolShed.position, toolShed.size[0], toolShed.size[2]) ? ["shed"] : []),
          ...(diningSet?.chairAngles ?? []).flatMap((angle) => {
            const [cx, cz] = [diningSet!.position[0] + sin(angle) * 1.32, diningSet!.position[2] + cos(angle) * 1.32];
            return hypot(x - cx, z - cz) < 0.4 ? ["chair"] : [];
          }),
          ...vegetation.flatMap(({ asset, position }) =>
            /maple|birch/.test(asset) && hypot(x - position[0], z - position[2]) < 0.4 ? ["tree"] : [],
          ),
        ];
      });
    const { spots, restsAt } = gardenDogRound(world);
    const dog = shibaRuntime(restsAt);
    const rested = new Set<number>();
    const touched = new Set<string>();
    const most = SHIBA_DEFAULT_WALK_SPEED * SHIBA_MAX_FRAME_SECONDS + 1e-6;
    let before: FloorPoint | undefined;
    for (let seconds = 0; seconds < 900; seconds += seconds > 300 && seconds < 301 ? 28_800 / 60 : 0.1) {
      const { mode, position } = updateOfficeGardenShibaRuntime(dog, spots, seconds, () => 0.5);
      if (mode === "idle") rested.add(dog.spotIndex);
      for (const thing of touches(position)) touched.add(thing);
      if (before && hypot(position.x - before.x, position.z - before.z) > most) touched.add("a jump");
      before = position;
    }
    expect({ stations, touched: [...touched] }).toEqual({ stations, touched: [] });
    expect([...rested].toSorted((a, b) => a - b)).toEqual([...restsAt]);
    expect(restsAt.size).toBeGreaterThanOrEqual(4);
  }
});

test("when something in the garden is moved, the dog walks on from where it is, and waits for people", () => {
  const { world } = officeOf(6);
  const animals = new AnimalLife(() => 0);
  animals.setWorld(world);
  const dogAt = (seconds: number, people: FloorPoint[] = []) =>
    animals.update(seconds, people, false).find(({ id }) => id === "dog")!;
  let before = dogAt(0);
  const apart = (one: FloorPoint, other: FloorPoint) => hypot(one.x - other.x, one.z - other.z);
  let walked = 0;
  for (let seconds = 0.1; seconds < 60; seconds += 0.1) {
    if (Math.abs(seconds - 20) < 0.05)
      animals.setWorld({
        ...world,
        spatialObjects: world.spatialObjects.map((one) =>
          one.id === "garden-birch" ? { ...one, position: [16, 0, 5] as const } : one,
        ),
      });
    const now = dogAt(seconds);
    expect(apart(now, before)).toBeLessThan(0.2);
    walked += apart(now, before);
    before = now;
  }
  expect(walked).toBeGreaterThan(5);
  const inItsWay = { x: before.x + sin(before.turn) * 0.6, z: before.z + cos(before.turn) * 0.6 };
  for (let seconds = 60; seconds < 120; seconds += 0.1) expect(apart(dogAt(seconds, [inItsWay]), before)).toBe(0);
});

test("the dog never cuts a corner, and where there is no way it has none", () => {
  const grid = (blocked: number[], size = 3) => ({
    columns: size,
    rows: size,
    free: new Set(Array.from({ length: size * size }, (_, cell) => cell).filter((cell) => !blocked.includes(cell))),
    origin: { x: 0, z: 0 },
    step: 1,
  });
  expect([shibaGridNeighbours(grid([]), 4), shibaGridNeighbours(grid([1]), 4)]).toEqual([
    [0, 1, 2, 3, 5, 6, 7, 8],
    [3, 5, 6, 7, 8],
  ]);
  expect(officeGardenShibaGridPath(grid([1, 4, 7]), 0, 2)).toEqual([]);
  const around = grid([4]);
  const path = officeGardenShibaGridPath(around, 0, 8);
  expect([path.length, compressedOfficeGardenShibaRoute(around, path).length]).toEqual([5, 3]);
});

test("at every time the cat is somewhere, and it never jumps", () => {
  const ways = [
    [
      { x: 0, z: 0 },
      { x: 3, z: 0 },
      { x: 3, z: 4 },
    ],
    [
      { x: 3, z: 4 },
      { x: 0, z: 0 },
    ],
  ];
  const modes = new Set<string>();
  let before = officeResidentCatFrame(ways, -10).position;
  for (let seconds = -9.9; seconds < 200; seconds += 0.1) {
    const { position, mode } = officeResidentCatFrame(ways, seconds);
    modes.add(mode);
    expect(hypot(position.x - before.x, position.z - before.z)).toBeLessThan(0.12);
    before = position;
  }
  expect([...modes].toSorted()).toEqual(["eating", "sleeping", "walking"]);
  expect(officeResidentCatFrame([], 5).mode).toBe("sleeping");
});
