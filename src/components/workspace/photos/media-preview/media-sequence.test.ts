import { expect, test } from "vitest";
import { mediaItem, type MediaItem } from "#shared/media-item.ts";
import { runAround } from "./media-preview-events.ts";
import { joinRuns, listSequence } from "./media-sequence.ts";

const item = (place: number): MediaItem => mediaItem({ path: `/${place}`, filename: `${place}`, file_type: 1 })!;
const run = (first: number, end: number) => Array.from({ length: end - first }, (_, at) => item(first + at));
const places = (items: readonly MediaItem[]) => items.map(({ path }) => Number(path.slice(1)));

test.each([
  ["further ones behind", run(10, 20), run(15, 25), [10, 25]],
  ["further ones before", run(10, 20), run(5, 15), [5, 20]],
  ["all around", run(10, 20), run(0, 30), [0, 30]],
  ["nothing new", run(10, 20), run(12, 15), [10, 20]],
  ["others, which don't touch it", run(10, 20), run(40, 50), [10, 20]],
])("a run of pictures gets %s", (_, known, more, [first = 0, end = 0]) => {
  expect(places(joinRuns(known, more))).toEqual(places(run(first, end)));
});

test("of 100,000 pictures those around one go to another window", () => {
  const known = listSequence(run(0, 2000));
  const long = { ...known, total: 100_000, item: (place: number) => known.item(place - 49_000) };
  const { items, initialIndex } = runAround(long, 50_000);
  expect([items.length, initialIndex, items[initialIndex]?.path]).toEqual([500, 250, "/1000"]);
  expect(runAround(long, 49_002).initialIndex).toBe(2);
});
