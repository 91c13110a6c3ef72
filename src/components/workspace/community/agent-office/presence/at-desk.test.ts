import { expect, test } from "vitest";
import { advanceAtDesk, beginAtDesk, lampOf, RUN_METRES_PER_SECOND, stanceAtDesk } from "./at-desk.ts";

test("an agent runs in, never jumps, and sits at its desk", () => {
  let figure = beginAtDesk(false);
  let last = stanceAtDesk(figure);
  // The page was away for a minute: one step is still one step.
  figure = advanceAtDesk(figure, 60, false);
  expect(last.x - figure.x).toBeCloseTo(RUN_METRES_PER_SECOND * 0.1);
  last = stanceAtDesk(figure);
  let seconds = 0;
  for (; figure.settle < 1; seconds += 1 / 30) {
    figure = advanceAtDesk(figure, 1 / 30, false);
    const next = stanceAtDesk(figure);
    expect(Math.hypot(next.x - last.x, next.z - last.z)).toBeLessThan(0.09);
    expect(Math.abs(next.turn - last.turn)).toBeLessThan(0.12);
    // Nobody stands in the chair.
    if (next.isRunning) expect(next.z - next.chairZ).toBeGreaterThan(0.45);
    last = next;
  }
  expect(seconds).toBeLessThan(3);
  expect(last).toEqual(stanceAtDesk(beginAtDesk(true)));
  expect(advanceAtDesk(beginAtDesk(false), 0, true)).toEqual(beginAtDesk(true));
});

test("the lamp says how the work stands", () => {
  const accent = "#336699";
  expect([
    lampOf("idle", accent, 0),
    lampOf("thinking", accent, 450 * Math.PI),
    lampOf("done", accent, 0),
    lampOf("done", "blue", 0),
  ]).toEqual([
    { colour: accent, intensity: 0.3 },
    { colour: accent, intensity: 0.72 + 0.1 },
    { colour: accent, intensity: 0.9 },
    { colour: "#5CC878", intensity: 0.9 },
  ]);
  expect(lampOf("error", accent, 0).colour).toBe(lampOf("error", "#112233", 0).colour);
});
