import { expect, test } from "vitest";
import { weekly } from "./weekly.ts";

const MONDAY = 1;

test.each([
  ["2026-12-31T00:14:00Z", 0, "2027-01-04T07:00:00.000Z"],
  ["2026-12-31T00:14:00Z", -1, "2026-12-28T07:00:00.000Z"],
  ["2027-01-04T06:59:00Z", 0, "2027-01-04T07:00:00.000Z"],
  ["2027-01-04T07:00:00Z", 0, "2027-01-11T07:00:00.000Z"],
])("at %s a weekly task runs next, or %i weeks from then, at %s", (now, weeks, time) => {
  expect(weekly(Date.parse(now), MONDAY, 7, weeks)).toBe(time);
});
