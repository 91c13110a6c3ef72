import { expect, onTestFinished, test, vi } from "vitest";
import type { NasFileItem } from "#shared/device-files.ts";
import { fileRows } from "./use-file-rows.ts";

const TOTAL = 100_000;
const item = (at: number) => ({ path: `/many/${at}`, filename: String(at) }) as NasFileItem;

test("a list whose pages fail now and then gets all of its names in the end", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const hasFailed = new Set<number>();
  const rows = fileRows({
    load: async (page, size) => {
      if (page % 10 === 0 && !hasFailed.has(page)) {
        hasFailed.add(page);
        throw new Error("lost");
      }
      return { items: Array.from({ length: size }, (_, at) => item((page - 1) * size + at)), total: TOTAL };
    },
  });
  onTestFinished(rows.start());
  const scroll = async (places: number[]) => {
    for (const from of places) {
      rows.want(from, from + 40);
      await vi.advanceTimersByTimeAsync(1);
    }
  };
  const there = Array.from({ length: TOTAL / 200 }, (_, at) => at * 200);
  await scroll([...there, ...there.toReversed()]);
  // Who stays where one was missing gets it a moment later.
  await scroll([TOTAL - 40]);
  await vi.advanceTimersByTimeAsync(1000);
  const { pages, failure } = rows.store.getState();
  expect([pages.size, hasFailed.size, failure]).toEqual([500, 50, undefined]);
});

test("what can't be read is asked for again, and the user hears of it when that was in vain", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let asked = 0;
  let isBroken = true;
  const rows = fileRows({
    load: async (page, size) => {
      if (page === 2 && ++asked && isBroken) throw new Error("lost");
      return { items: Array.from({ length: size }, (_, at) => item((page - 1) * size + at)), total: 400 };
    },
  });
  onTestFinished(rows.start());
  await vi.advanceTimersByTimeAsync(1);
  rows.want(300, 340);
  await vi.advanceTimersByTimeAsync(1);
  expect([asked, rows.store.getState().failure]).toEqual([1, undefined]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(rows.store.getState().failure).toBeDefined();
  await vi.advanceTimersByTimeAsync(600_000);
  expect(asked).toBe(5);
  isBroken = false;
  rows.reload();
  await vi.advanceTimersByTimeAsync(1);
  expect([rows.store.getState().pages.has(2), rows.store.getState().failure]).toEqual([true, undefined]);
});
