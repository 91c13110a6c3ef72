import { expect, test } from "vitest";
import { playMix } from "#test/timeline/mix.ts";

test("no word is lost, repeated or misplaced, whatever comes when", () => {
  const wrong = Array.from({ length: 1000 }, (_, seed) => [seed, playMix(seed)] as const)
    .filter(([, what]) => what !== undefined)
    .map(([seed, what]) => `seed ${seed}, ${what}\n  alone: npm run mixes -- ${seed}`);
  expect(wrong.slice(0, 3)).toEqual([]);
}, 60_000);
