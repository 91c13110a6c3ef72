import { afterEach, expect, test, vi } from "vitest";
import { startOfDay } from "./start-of-day.ts";

afterEach(() => void vi.unstubAllEnvs());

test("a day begins at midnight, also beside one of 23 or 25 hours", () => {
  vi.stubEnv("TZ", "Europe/Berlin");
  const hoursBack = (noon: string) => (startOfDay(Date.parse(noon)) - startOfDay(Date.parse(noon), -1)) / 3_600_000;
  expect(["2026-03-30", "2026-10-26", "2026-12-01"].map((day) => hoursBack(`${day}T12:00Z`))).toEqual([23, 25, 24]);
});
