import { expect, test } from "vitest";
import { OFFICE_RESTROOM_DEPTH } from "../../../domain/dimensions.ts";
import { officeRoomLayout } from "../../../domain/room-layout.ts";
import { officeSpatialObjects } from "../../../domain/room-objects.ts";
import type { OfficeSpatialObject } from "../../../domain/spatial-object.ts";
import { furnitureRow } from "../../../dev/furniture-row.ts";
import { drawnSolids } from "./drawn.ts";
import { tableDressings } from "./dressings.ts";
import { SolidBuilder, type Solid } from "./solids.ts";
import { looseOf, planPieces } from "./world.ts";

/** How far it reaches to the left and right, down and up, to the back and the front. */
type Box = [left: number, right: number, low: number, high: number, back: number, front: number];
function boxOf(solids: readonly Solid[]): Box {
  const builder = new SolidBuilder();
  builder.add(solids, { x: 0, y: 0, z: 0 });
  const { positions } = builder.mesh;
  return [0, 1, 2].flatMap((axis) => {
    const all = positions.filter((_, index) => index % 3 === axis);
    return [Math.min(...all), Math.max(...all)];
  }) as Box;
}
/** What is round has corners here: a centimetre more or less is the same. */
const differs = (one: Box, other: Box) => one.some((value, side) => Math.abs(value - other[side]!) > 0.011);

test("each drawn piece is where its place is, and keeps a least size", () => {
  const expected: [name: string, Box][] = [
    ["meeting-table", [-2.3, 2.3, 0, 0.835, -0.9, 0.9]],
    ["meeting-divider", [-0.12, 0.12, 0, 1.92, -1.765, 1.765]],
    ["utility-water-cooler", [-0.27, 0.27, 0, 1.41, -0.26, 0.318]],
    ["gym-treadmill", [-1.25, 1.25, 0.06, 1.68, -0.45, 0.45]],
    ["gym-exercise-mats", [-0.95, 0.95, 0.01, 0.12, -0.55, 0.55]],
    ["gym-barbell-station", [-1.065, 1.065, 0, 1.44, -0.22, 0.22]],
    ["wall-window", [-1.3, 1.3, -1.17, 1.17, -0.045, 0.045]],
    ["entry-bench", [-1.09, 1.09, 0, 1.12, -0.313, 0.408]],
    ["window-nook-bench", [-0.9, 0.9, 0, 0.44, -0.39, 0.39]],
    ["frameless-glass-swing-door", [-0.645, 0.645, 0, 2.395, -1.06, 0.09]],
    ["black-aluminum-glass-swing-door", [-0.675, 0.675, 0, 2.475, -1.069, 0.09]],
    ["frosted-privacy-glass-door", [-0.615, 0.615, 0, 2.365, -0.952, 0.09]],
    ["single-sliding-glass-door", [-0.66, 1.8, 0, 2.523, -0.09, 0.16]],
    ["double-meeting-glass-door", [-0.97, 0.97, 0, 2.47, -0.777, 0.09]],
    ["wood-fire-acoustic-door", [-0.625, 0.625, 0, 2.35, -0.911, 0.09]],
    ["street-light", [-0.2, 1.03, 0, 5.1, -0.2, 0.2]],
    ["neighbourhood-fence", [-1.25, 1.25, 0, 0.72, -0.05, 0.05]],
    // A narrow bench, a long fence and one of a hand's width, a tiny table, a nook for a child.
    ["entry-bench", [-0.344, 0.344, 0, 1.12, -0.313, 0.408]],
    ["neighbourhood-fence", [-4.55, 4.55, 0, 0.72, -0.05, 0.05]],
    ["neighbourhood-fence", [-0.15, 0.15, 0, 0.72, -0.05, 0.05]],
    ["meeting-table", [-0.28, 0.28, 0, 0.79, -0.28, 0.28]],
    ["window-nook-bench", [-0.15, 0.15, 0, 0.44, -0.09, 0.34]],
  ];
  const row = furnitureRow()
    .filter(({ model }) => !model)
    .map((object): [string, Box] => [object.kind, boxOf(drawnSolids(object))]);
  expect(row.map(([kind]) => kind)).toEqual(expected.map(([kind]) => kind));
  expect(row.filter(([, box], index) => differs(box, expected[index]![1]))).toEqual([]);

  const laid: [name: string, Box][] = [
    ["coffee-table-oval", [-0.642, 0.632, 0.57, 1.195, -0.17, 0.21]],
    ["dining-table-chair-set", [-0.765, 0.765, 0.76, 0.887, -0.435, 0.435]],
    ["dining-table-bench-set", [-0.602, 0.602, 0.76, 0.887, -0.395, 0.395]],
  ];
  expect(laid.filter(([name, box]) => differs(boxOf(tableDressings[name]!), box))).toEqual([]);
});

test("the restroom has a front with its door in it, on which mirror and sign can hang", () => {
  const room = officeRoomLayout(6);
  const front = room.restroomCenterZ + OFFICE_RESTROOM_DEPTH / 2;
  const parts = officeSpatialObjects(room, 6).filter(({ id }) => id.startsWith("restroom-front"));
  const ends = parts.flatMap((part) => {
    const [left, right] = boxOf(drawnSolids(part));
    return [left, right].map((x) => Number((x + part.position[0] - room.restroomCenterX).toFixed(2)));
  });
  expect(ends).toEqual([-2.47, 0.1, 1.3, 2.47]);
  expect(parts.every(({ position: [, , z] }) => Math.abs(z - front) < 0.1)).toBe(true);
});

test("a fence has a post at least every 0.9 metres", () => {
  const postsOf = (width: number) =>
    drawnSolids({ kind: "neighbourhood-fence", footprint: { width, depth: 0.1 } } as OfficeSpatialObject).filter(
      ({ size }) => size[1] === 0.72,
    ).length;
  expect([0.1, 1.8, 2, 9].map(postsOf)).toEqual([2, 3, 4, 11]);
});

test("who takes the barbell leaves its rack", () => {
  const rack = furnitureRow().find(({ kind }) => kind === "gym-barbell-station")!;
  const { drawn, spans } = planPieces([rack]);
  const [from, to] = spans.get(looseOf(rack.id))!.drawn;
  const left = drawn.positions.filter((_, index) => index < from || index >= to);
  expect(Math.max(...left.filter((_, index) => index % 3 === 1))).toBeCloseTo(1.36, 1);
  expect(spans.get(rack.id)!.drawn).toEqual([0, to]);
});

test("a door cuts its way into the wall in which it hangs", () => {
  const at = { position: [0, 0, 0], rotationY: 0, scale: [1, 1, 1], wallMounted: true };
  const wall = {
    ...at,
    kind: "wall",
    wallFinish: "white",
    wallLength: 4,
    wallHeight: 2.6,
    footprint: { width: 4, depth: 0.12 },
  };
  const door = { ...at, kind: "door", position: [1, 0, 0], wallOpening: { width: 1.2, height: 2.3 }, footprint: null };
  const parts = drawnSolids(wall as unknown as OfficeSpatialObject, [door as unknown as OfficeSpatialObject]);
  const near = (value: number) => Number(value.toFixed(2));
  expect(parts.map(({ at: [x, y], size: [w, h] }) => [x - w / 2, x + w / 2, y - h / 2, y + h / 2].map(near))).toEqual([
    [-2, 0.4, 0, 2.6],
    [0.4, 1.6, 2.3, 2.6],
    [1.6, 2, 0, 2.6],
  ]);
});

test("each door stands open beside its opening, and leaves it free", () => {
  const doors = furnitureRow().filter(({ wallOpening }) => wallOpening);
  expect(doors).toHaveLength(6);
  for (const door of doors) {
    // In the middle of the way nothing stands at the height of a chest.
    const blocking = drawnSolids(door).filter(
      ({ at: [x, y, z], size: [w, h, d], turn = 0 }) =>
        Math.abs(x) < (w * Math.abs(Math.cos(turn)) + d * Math.abs(Math.sin(turn))) / 2 + 0.25 &&
        Math.abs(y - 1.2) < h / 2 &&
        Math.abs(z) < 0.9,
    );
    expect([door.kind, blocking]).toEqual([door.kind, []]);
  }
});
