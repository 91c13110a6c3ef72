import { expect, test } from "vitest";
import { dateText, numberText } from "./formats.ts";
import { momentText } from "./moment-text.ts";

test("a format is kept for what it was made for, and what is no time has no text", () => {
  const noon = Date.UTC(2026, 0, 14, 12);
  const time = (timeZone: string, locale?: string) => dateText(noon, { timeStyle: "short", timeZone }, locale);
  expect([time("UTC"), time("Asia/Tokyo"), time("UTC"), time("UTC", "en-US")]).toEqual([
    "12:00",
    "21:00",
    "12:00",
    "12:00 PM",
  ]);
  expect([momentText("never"), momentText(noon, "UTC")]).toEqual(["", "Jan 14, 2026, 12:00"]);
  expect([numberText(1234.5), numberText(0.5, { style: "percent" }), numberText(1234.5)]).toEqual([
    "1,234.5",
    "50%",
    "1,234.5",
  ]);
});
