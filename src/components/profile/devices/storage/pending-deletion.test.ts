import { expect, test } from "vitest";
import { pendingWith, withoutPending } from "./pending-deletion.ts";

const rows = (...names: number[]) => names.map((name) => ({ path: `/${name}` }));

test("what was deleted stays away while the index still lists it, and no longer", () => {
  const pending = pendingWith(pendingWith(undefined, ["/1", "/2"], 10), ["/3"], 8);
  const late = withoutPending({ items: rows(1, 2, 3, 4, 5, 6, 7, 8, 9, 10), total: 10 }, pending);
  expect([late.items.length, late.total, late.pending]).toEqual([7, 7, pending]);
  // It has noticed the first deletion, but not the second one.
  expect(withoutPending({ items: rows(3, 4, 5, 6, 7, 8, 9, 10), total: 8 }, pending)).toMatchObject({ total: 7 });
  // Its pages have moved on, but not its count.
  expect(withoutPending({ items: rows(4, 5), total: 10 }, pending).pending).toBe(pending);
  expect(withoutPending({ items: rows(4, 5), total: 7 }, pending)).toEqual({ items: rows(4, 5), total: 7 });
});
