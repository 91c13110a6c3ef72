import { expect, test } from "vitest";
import { newClock } from "./clock.ts";

const DAY = 86_400_000;

test("a clock that is put forward lets happen what is due, in its order and at its time, and leaves the computer's alone", async () => {
  const begun = Date.UTC(2026, 0, 1);
  const clock = newClock(() => begun);
  const seen: [string, number][] = [];
  const note = (name: string) => () => void seen.push([name, (clock.now() - begun) / DAY]);
  clock.at(begun + 40 * DAY, note("later"));
  clock.at(begun + 3 * DAY, note("third"));
  clock.at(begun + DAY, async () => {
    note("first")();
    await Promise.resolve();
    clock.at(begun + 2 * DAY, note("second, which the first began"));
  });
  clock.at(begun + DAY, note("given up"))();
  const stop = clock.every(DAY / 2, note("again"));
  await clock.putForward(30 * DAY);
  stop();
  expect(seen).toEqual([
    ["again", 0.5],
    ["first", 1],
    ["second, which the first began", 2],
    ["third", 3],
  ]);
  expect(clock.now()).toBe(begun + 30 * DAY);
  await clock.putForward(30 * DAY);
  expect(seen.at(-1)).toEqual(["later", 40]);
});
