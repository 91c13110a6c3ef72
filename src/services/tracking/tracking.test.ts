import { expect, test } from "vitest";
import { plainProperties } from "./plain-properties.ts";

test("of an event only numbers, switches and plain words are told", () => {
  const id = "meeting-7f3a:1";
  expect(
    plainProperties({
      id,
      count: 3,
      share: NaN,
      on: false,
      note: "Dear Anna",
      mail: "anna@example.org",
      path: "/home/anna",
      phone: "+4915112345678",
      list: ["a"],
    }),
  ).toEqual({ id, count: 3, on: false });
});
