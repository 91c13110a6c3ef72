import { expect, test } from "vitest";
import { playMix } from "#test/timeline/mix.ts";

const inOneTest = 100;

// A test that keeps the processor for a minute would be taken for dead on a slow computer.
test.each(Array.from({ length: 10 }, (_, part) => part * inOneTest))(
  "no word is lost, repeated or misplaced, whatever comes when: mixes from %i on",
  (first) => {
    const wrong = Array.from({ length: inOneTest }, (_, at) => [first + at, playMix(first + at)] as const)
      .filter(([, what]) => what !== undefined)
      .map(([seed, what]) => `seed ${seed}, ${what}\n  alone: npm run mixes -- ${seed}`);
    expect(wrong.slice(0, 3)).toEqual([]);
  },
);
