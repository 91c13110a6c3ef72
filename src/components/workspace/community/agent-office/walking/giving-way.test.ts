import { expect, test } from "vitest";
import { givingWay } from "./giving-way.ts";
import type { Stance } from "./walkers.ts";

const walker = (x: number, z: number, turn: number, isWalking = true): Stance => ({ x, y: 0, z, turn, isWalking });
const apart = (left: Stance, right: Stance) => Math.hypot(left.x - right.x, left.z - right.z);

test("two who meet on one line pass each other, and nobody jumps", () => {
  let least = Infinity;
  let widest = 0;
  let last: readonly Stance[] | undefined;
  for (let step = -200; step <= 200; step++) {
    const [one, other] = [walker(0, step / 100, 0), walker(0, -step / 100, Math.PI)];
    const seen = [...givingWay(new Map(Object.entries({ one, other, far: walker(9, 9, 0) }))).values()];
    least = Math.min(least, apart(seen[0]!, seen[1]!));
    if (last) widest = Math.max(widest, ...seen.map((now, index) => apart(now, last![index]!)));
    last = seen;
    expect(seen[2]).toEqual(walker(9, 9, 0));
  }
  expect(least).toBeGreaterThan(0.4);
  expect(widest).toBeLessThan(0.05);
});

test("who sits stays where the seat is", () => {
  const seated = walker(0, 0, 0, false);
  const seen = givingWay(new Map(Object.entries({ seated, passing: walker(0.1, 0.2, 1) })));
  expect(seen.get("seated")).toBe(seated);
  expect(apart(seen.get("passing")!, seated)).toBeGreaterThan(apart(walker(0.1, 0.2, 1), seated) - 0.3);
});
