import { expect, test } from "vitest";
import { formatMessageTimestamp } from "./message-timestamp.ts";

const at = (year: number, month: number, day: number, hour: number, minute: number) =>
  new Date(year, month - 1, day, hour, minute).getTime();
const now = at(2026, 3, 8, 12, 0);

test.for([
  [at(2026, 3, 8, 9, 5), now, "09:05"],
  [at(2026, 3, 8, 0, 0), now, "00:00"],
  [at(2026, 3, 7, 9, 5), now, "03-07 09:05"],
  [at(2025, 12, 31, 23, 59), at(2026, 1, 1, 0, 1), "2025-12-31 23:59"],
  [0, now, undefined],
  [-1, now, undefined],
  [NaN, now, undefined],
  [8_640_000_000_000_001, now, undefined],
] as const)("a message of %s reads %s", ([time, asOf, label]) => {
  expect(formatMessageTimestamp(time, asOf)).toBe(label);
});
