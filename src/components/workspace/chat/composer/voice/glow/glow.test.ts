import { expect, test } from "vitest";
import { advanceVoiceGlow, CHAT_INPUT_GLOW, resolveVoiceGlowGeometry, restingVoiceGlow } from "./motion.ts";

const rest = restingVoiceGlow(CHAT_INPUT_GLOW);
const after = (seconds: number, voice: number, from = rest, reduced = false, tuning = CHAT_INPUT_GLOW) => {
  let frame = from;
  for (let step = 0; step < seconds * 60; step += 1) frame = advanceVoiceGlow(frame, voice, 1000 / 60, reduced, tuning);
  return frame;
};

test("the light rises with the voice, falls more slowly, and breathes in silence", () => {
  const loud = after(0.2, 1);
  const soft = after(0.2, 0, loud);
  expect(loud.energy).toBeGreaterThan(0.9);
  expect(soft.energy).toBeGreaterThan(0.4);
  expect(after(3, 0, soft).energy).toBeLessThan(0.01);
  expect(after(3, 0.04).energy).toBe(0);
  expect(after(1, 0).idleLevel).toBeGreaterThan(0.1);
  expect([Number.NaN, 0, -5].map((step) => advanceVoiceGlow(loud, 1, step, false, CHAT_INPUT_GLOW))).toEqual([
    loud,
    loud,
    loud,
  ]);
  // Whoever comes back after a minute sees no jump.
  expect(advanceVoiceGlow(rest, 1, 60_000, false, CHAT_INPUT_GLOW).time).toBe(0.05);
});

test("another preset glides in, and nothing moves for who wants no motion", () => {
  const wide = { ...CHAT_INPUT_GLOW, strength: 3 };
  expect(after(0.1, 1, rest, false, wide).tuning.strength).toBeLessThan(2);
  const still = after(0.1, 1, rest, true, wide);
  expect([still.tuning.strength, still.phase]).toEqual([3, 0]);
  expect(resolveVoiceGlowGeometry(still, true)).toMatchObject({ phase: 0, time: 0, warp: 0, bands: [0.3, 0.3, 0.3] });
});
