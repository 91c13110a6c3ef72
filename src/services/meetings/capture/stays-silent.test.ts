import { expect, test } from "vitest";
import { staysSilent } from "./stays-silent.ts";

test.each([
  ["is silent all the time", Infinity, Infinity, true, 8000],
  ["begins after a while", 5, Infinity, false, 3000],
  ["ends before anything came", Infinity, 2, false, 1500],
])("sound that %s", async (_, beginsAt, endsAt, isSilent, afterMs) => {
  let passedMs = 0;
  const looks = () => passedMs / 500 - 1;
  const wait = async (ms: number) => void (passedMs += ms);
  const answer = await staysSilent(
    () => looks() < beginsAt,
    () => looks() >= endsAt,
    wait,
  );
  expect([answer, passedMs]).toEqual([isSilent, afterMs]);
});
