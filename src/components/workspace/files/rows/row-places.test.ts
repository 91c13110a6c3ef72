import { expect, test } from "vitest";
import { RowPlaces } from "./row-places.ts";
import type { TreeRow } from "./rows.ts";

test("each place of the tree belongs to one row, also where sections leave gaps", () => {
  const rows = "rr-r--rrr".split("").map((kind) => ({ kind: kind === "-" ? "gap" : "system" }) as TreeRow);
  const places = new RowPlaces(rows);
  const tops = rows.map((_, at) => places.topOf(at));
  expect([...tops, places.topOf(rows.length)]).toEqual([0, 34, 68, 80, 114, 126, 138, 172, 206, 240]);
  expect(tops.map((top) => places.indexAt(top))).toEqual([...rows.keys()]);
  expect(tops.slice(1).map((top) => places.indexAt(top - 1))).toEqual([...rows.keys()].slice(0, -1));
  expect([places.indexAt(-200), places.indexAt(9999)]).toEqual([0, rows.length - 1]);
});
