import { expect, test } from "vitest";
import { smokeWispFrame } from "./smoke.ts";

test("smoke rises from a cigarette in puffs, also before the clock began; without motion it hangs still", () => {
  const seen = (seconds: number) => [0, 1, 2, 3].filter((wisp) => smokeWispFrame(seconds, wisp, false).opacity > 0);
  expect([seen(1), seen(2.9), seen(4), seen(5.5)]).toEqual([[], [0, 1], [0, 1, 2, 3], [3]]);
  expect(smokeWispFrame(-2, 1, false)).toEqual(smokeWispFrame(4, 1, false));
  expect([0, 1].map((wisp) => smokeWispFrame(9, wisp, true).opacity)).toEqual([0.055, 0]);
});
