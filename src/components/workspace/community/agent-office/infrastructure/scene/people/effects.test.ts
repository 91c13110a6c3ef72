import { expect, test } from "vitest";
import { DISPATCH_TRANSFORMATION_DURATION_SECONDS, dispatchTransformationFrame } from "./dispatch-effect.ts";
import { smokeWispFrame } from "./smoke.ts";

test("a figure that is given work grows from almost nothing to its size, and then nothing is left of the light", () => {
  const shares = Array.from({ length: 101 }, (_, index) => index / 100);
  const frames = shares.map((share) => dispatchTransformationFrame(share * DISPATCH_TRANSFORMATION_DURATION_SECONDS));
  const scales = frames.map(({ characterScale }) => characterScale);
  expect([Math.min(...scales), scales.at(-1)]).toEqual([0.04, expect.closeTo(1, 5)]);
  expect(Math.max(...scales)).toBeLessThan(1.1);
  expect(frames.findIndex(({ complete }) => complete)).toBe(100);
  expect(dispatchTransformationFrame(60)).toMatchObject({ pulse: expect.closeTo(0, 5), sourceProgress: 1 });
});

test("smoke rises from a cigarette in puffs, also before the clock began; without motion it hangs still", () => {
  const seen = (seconds: number) => [0, 1, 2, 3].filter((wisp) => smokeWispFrame(seconds, wisp, false).opacity > 0);
  expect([seen(1), seen(2.9), seen(4), seen(5.5)]).toEqual([[], [0, 1], [0, 1, 2, 3], [3]]);
  expect(smokeWispFrame(-2, 1, false)).toEqual(smokeWispFrame(4, 1, false));
  expect([0, 1].map((wisp) => smokeWispFrame(9, wisp, true).opacity)).toEqual([0.055, 0]);
});
