import { expect, test } from "vitest";
import { RowPlaces } from "./row-places.ts";

test("each height belongs to one line, also where there are gaps and where several stand side by side", () => {
  const tree = new RowPlaces({ count: 9, rowHeight: 34, gaps: [2, 4, 5] });
  const tops = Array.from({ length: 9 }, (_, at) => tree.topOf(at));
  expect([...tops, tree.height]).toEqual([0, 34, 68, 80, 114, 126, 138, 172, 206, 240]);
  const at = (top: number) => tree.between(top, top);
  expect(tops.map(at)).toEqual(tops.map((_, from) => ({ from, to: from + 1 })));
  expect(tops.slice(1).map((top) => at(top - 1).from)).toEqual([...tops.keys()].slice(0, -1));
  expect(tree.between(-200, 9999)).toEqual({ from: 0, to: 9 });

  const grid = new RowPlaces({ count: 10, rowHeight: 100, columns: 4 });
  expect([grid.height, grid.topOf(7), grid.between(100, 250)]).toEqual([300, 100, { from: 4, to: 10 }]);
  expect(new RowPlaces({ count: 0, rowHeight: 34 }).between(0, 500)).toEqual({ from: 0, to: 0 });
});
