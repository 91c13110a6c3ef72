import { expect, test } from "vitest";
import {
  createGuideParticleField,
  projectGuideParticle,
  resolveGuideParticleLevel,
  type GuideParticleFrame,
} from "./particles.ts";

const frame: GuideParticleFrame = {
  state: "idle",
  reduced: false,
  time: 5000,
  orbit: 0.4,
  level: 0,
  radiusScale: 1,
  innerEdgeScale: 1,
};

test("the field is the same every time and a ring", () => {
  const field = createGuideParticleField();
  expect(createGuideParticleField()).toEqual(field);
  const distances = field.map(({ gridX, gridY }) => Math.hypot(gridX, gridY));
  expect([Math.min(...distances) >= 0.69, Math.max(...distances) <= 1.34]).toEqual([true, true]);
  expect(field.every(({ band, size }) => Math.abs(band) <= 1 && size >= 0.55 && size <= 3.6)).toBe(true);
  expect(field.length).toBeGreaterThan(1000);
});

test.each([
  ["thinking", 0, 0.22],
  ["idle", Number.NaN, 0.08],
  ["listening", Infinity, 0],
  ["listening", 3, 1],
  ["speaking", 0.02, 0.02],
] as const)("%s at loudness %d", (state, input, level) => {
  expect(resolveGuideParticleLevel(state, input, 1000)).toBe(level);
  expect(resolveGuideParticleLevel(state, input, 1000, true)).toBe(0.12);
});

test("a voice that can't be measured still moves the figure", () => {
  const levels = [0, 200, 400].map((time) => resolveGuideParticleLevel("speaking", 0, time));
  expect([new Set(levels).size, Math.min(...levels) > 0.02]).toEqual([3, true]);
});

test("every square stays on the canvas and visible, and without motion time changes nothing", () => {
  for (const particle of createGuideParticleField()) {
    for (const state of ["idle", "listening", "thinking", "speaking"] as const) {
      const { x, y, size } = projectGuideParticle(particle, { ...frame, state, level: 1 }, 500);
      expect(Math.min(x, y)).toBeGreaterThan(-10);
      expect(Math.max(x, y) + size).toBeLessThan(510);
      expect(size).toBeGreaterThanOrEqual(0.35);
      const still = { ...frame, state, reduced: true };
      expect(projectGuideParticle(particle, still)).toEqual(
        projectGuideParticle(particle, { ...still, time: 1, orbit: 2 }),
      );
    }
  }
});
