import { expect, onTestFinished, test, vi } from "vitest";
import type { NasFileItem } from "#shared/device-files.ts";
import { LocalServerError } from "#src/services/local-server/index.ts";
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

test("what has changed is shown although the first look at it failed, and a folder that has gone holds nothing", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let names = [1, 2, 3];
  let failure: Error | undefined;
  const rows = fileRows({
    load: async () => {
      if (failure) throw failure;
      return { items: names.map(item), total: names.length };
    },
  });
  onTestFinished(rows.start());
  await vi.advanceTimersByTimeAsync(1);
  const seen = () => {
    const { pages, failure } = rows.store.getState();
    return [
      [...pages.values()]
        .flat()
        .map(({ filename }) => filename)
        .join(""),
      failure !== undefined,
    ];
  };
  names = [1, 3];
  failure = new Error("lost");
  rows.reload();
  await vi.advanceTimersByTimeAsync(1);
  expect(seen()).toEqual(["123", false]);
  failure = undefined;
  await vi.advanceTimersByTimeAsync(1000);
  expect(seen()).toEqual(["13", false]);
  failure = new LocalServerError(60_001, "file not found");
  rows.reload();
  await vi.advanceTimersByTimeAsync(1);
  expect(seen()).toEqual(["", true]);
});

test("a look at what others have changed shows that alone, and nothing moves when there is nothing new", async () => {
  let names = Array.from({ length: 500 }, (_, at) => at);
  const rows = fileRows({
    load: async (page, size) => ({
      items: names.slice((page - 1) * size, page * size).map(item),
      total: names.length,
    }),
  });
  onTestFinished(rows.start());
  await rows.readAll();
  const before = rows.store.getState();
  await rows.follow();
  expect(rows.store.getState()).toBe(before);
  names = [-1, ...names];
  await rows.follow();
  const { total, pages } = rows.store.getState();
  expect([total, pages.get(1)?.[0]?.filename]).toEqual([501, "-1"]);
  // What nobody looks at is read when somebody comes there.
  rows.want(300, 340);
  await expect.poll(() => rows.store.getState().pages.get(2)?.[0]?.filename).toBe("199");
});

test("what has just come is found, although the list is read anew once more meanwhile", async () => {
  let names = [1, 2];
  const answers: (() => void)[] = [];
  const rows = fileRows({
    load: async () => {
      const items = names.map(item);
      await new Promise<void>((resolve) => answers.push(resolve));
      return { items, total: items.length };
    },
  });
  onTestFinished(rows.start());
  answers.shift()?.();
  await expect.poll(() => rows.store.getState().total).toBe(2);
  rows.reload();
  names = [1, 2, 3];
  const found = rows.find(["/many/3"]);
  rows.reload();
  // The first look has been overtaken. Its answer comes all the same.
  answers.shift()?.();
  await new Promise((resolve) => setImmediate(resolve));
  answers.shift()?.();
  expect((await found).map(({ at }) => at)).toEqual([2]);
});
