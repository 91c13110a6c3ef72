import { expect, test } from "vitest";
import { GivingWay } from "./giving-way.ts";
import { type Stance, stanceIn, Way } from "./legs.ts";

const walker = (x: number, z: number, turn: number, isWalking = true): Stance => ({ x, y: 0, z, turn, isWalking });
const apart = (left: Stance, right: Stance) => Math.hypot(left.x - right.x, left.z - right.z);

test.each([
  { name: "who meet on one line", other: (at: number) => walker(0, -at, Math.PI), least: 0.4 },
  { name: "of whom one stands in the way", other: () => walker(0.05, 0, 0, false), least: 0.36 },
  { name: "who go the same way on one line", other: (at: number) => walker(0, at, 0), least: 0 },
])("two $name pass each other, and nobody jumps", ({ other, least }) => {
  const givingWay = new GivingWay();
  let nearest = Infinity;
  let widest = 0;
  let last: readonly Stance[] | undefined;
  for (let step = -200; step <= 200; step++) {
    const stances = { one: walker(0, step / 100, 0), other: other(step / 100), far: walker(9, 9, 0) };
    // A metre in 0.8 s.
    const seen = [...givingWay.seen(new Map(Object.entries(stances)), 5000 + step * 8).values()];
    nearest = Math.min(nearest, apart(seen[0]!, seen[1]!));
    if (last) widest = Math.max(widest, ...seen.map((now, index) => apart(now, last![index]!)));
    last = seen;
    expect(seen[2]).toEqual(walker(9, 9, 0));
  }
  expect(nearest).toBeGreaterThanOrEqual(least);
  expect(widest).toBeLessThan(0.05);
  if (!least) expect(apart(last![0]!, last![1]!)).toBeGreaterThan(0.4);
});

test("who sits stays where the seat is, and nobody steps aside into a wall", () => {
  const seated = walker(0, 0, 0, false);
  const stances = new Map(Object.entries({ seated, passing: walker(0.1, 0.2, 1) }));
  const free = new GivingWay().seen(stances, 400);
  expect(free.get("seated")).toBe(seated);
  expect(apart(free.get("passing")!, seated)).toBeGreaterThan(apart(walker(0.1, 0.2, 1), seated));
  const walled = new GivingWay().seen(stances, 400, (from) => from);
  expect(walled.get("passing")).toMatchObject({ x: 0.1, z: 0.2 });
});

test("who steps aside before a sofa still comes to sit on it, and nobody jumps", () => {
  const approach = { x: 0, y: 0, z: 1.18 };
  const way = new Way({ x: -1.5, y: 0, z: 1.4 }, 0, 1000);
  way.walk([approach], "lounge");
  const destination = { x: 0, y: 0, z: 0.1 };
  way.arrive({ slotId: "sofa:seat", approach, destination, rotationY: 0, style: "sit" }, "lounge");
  const stanceAt = (now: number) => stanceIn(way.legs.find(({ endsAt }) => now < endsAt) ?? way.legs.at(-1)!, now);
  const givingWay = new GivingWay();
  let last: Stance | undefined;
  let [widest, farthest] = [0, 0];
  for (let now = 1000; now < way.at + 2000; now += 33) {
    const stances = new Map(Object.entries({ own: stanceAt(now), standing: walker(0.4, 1.4, 0, false) }));
    // The floor ends before the sofa.
    const seen = givingWay.seen(stances, now, (_from, to) => ({ ...to, z: Math.max(0.9, to.z) })).get("own")!;
    if (last) widest = Math.max(widest, apart(seen, last));
    farthest = Math.max(farthest, apart(seen, stances.get("own")!));
    last = seen;
  }
  expect(farthest).toBeGreaterThan(0.1);
  expect(last).toEqual(stanceAt(way.at));
  expect(widest).toBeLessThan(0.1);
});
