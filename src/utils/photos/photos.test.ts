import { expect, test } from "vitest";
import type { MediaItem } from "#shared/media-item.ts";
import { randomFrom } from "#shared/random.ts";
import { dayAt, groupKey, monthKey } from "./capture-time.ts";
import { type DayRun, mergedRuns, movedPlace, runsOf } from "./day-runs.ts";
import { GridPlaces } from "./grid-places.ts";
import { buildTimelineYearSummaries, indexDays, monthBuckets } from "./media-groups.ts";
import { finalizeSegments, scrollTopToFraction, segmentAtFraction } from "./scrubber.ts";
import { getPhotoTileSize } from "./tile-size.ts";

const totalOf = (runs: readonly DayRun[]) => runs.reduce((sum, { count }) => sum + count, 0);

test("every picture has one place, and what is seen or lies in a band is found without looking at all", () => {
  for (let seed = 0; seed < 60; seed += 1) {
    const random = randomFrom(seed);
    const runs = Array.from({ length: 1 + random(12) }, (_, at) => ({ day: 20240100 - at, count: 1 + random(40) }));
    const places = new GridPlaces(runs, 80 + random(900), 64 + random(170));
    const boxes = Array.from({ length: places.total }, (_, place) => places.boxOf(place));
    expect(places.total).toBe(totalOf(runs));
    expect(Math.max(...boxes.map(({ top, height }) => top + height))).toBeCloseTo(places.height);
    const spots = new Set(boxes.map(({ left, top }) => `${left.toFixed(2)} ${top.toFixed(2)}`));
    expect(spots.size).toBe(places.total);

    const [left, top] = [random(700) + 0.5, random(Math.ceil(places.height)) + 0.5];
    const band = { left, top, width: 1 + random(500), height: 1 + random(900) };
    const isHit = ({ left: x, top: y, width, height }: (typeof boxes)[number]) =>
      x < left + band.width && x + width > left && y < top + band.height && y + height > top;
    const hits = boxes.flatMap((box, place) => (isHit(box) ? [place] : []));
    expect(places.placesIn(band)).toEqual(hits);

    const seen = places.between(top, top + 400);
    const inView = boxes.flatMap((box, place) => (box.top < top + 400 && box.top + box.height > top ? [place] : []));
    for (const place of inView) expect(place >= seen.first && place < seen.end).toBe(true);
  }
});

test("the days of pictures that are known count more than those of the device, and none is lost or doubled", () => {
  const counted = [
    { day: 20240702, count: 3 },
    { day: 20240701, count: 3 },
  ];
  const known = new Map([[0, runsOf([20240702, 20240702, 20240702, 20240702])]]);
  expect(mergedRuns(counted, 8, known, 4)).toEqual([
    { day: 20240702, count: 4 },
    { day: 20240701, count: 2 },
    { day: 0, count: 2 },
  ]);
  // A count that is greater than what there is, and a page that holds less than it should: its second row isn't there.
  expect(mergedRuns([{ day: 20240702, count: 9 }], 5, new Map([[1, runsOf([20240701])]]), 2)).toEqual([
    { day: 20240702, count: 2 },
    { day: 20240701, count: 2 },
  ]);
});

test("a place moves with its day when others come, and isn't guessed where its own day has changed", () => {
  const before = [
    { day: 20240703, count: 5 },
    { day: 20240701, count: 4 },
  ];
  const after = [{ day: 20240704, count: 2 }, ...before];
  expect(movedPlace(before, after, 6)).toEqual({ place: 8, isExact: true });
  expect(movedPlace(before, [{ day: 20240703, count: 4 }, ...before.slice(1)], 2).isExact).toBe(false);
  expect(movedPlace(before, [{ day: 20240703, count: 5 }], 7)).toEqual({ place: 4, isExact: false });
});

test("the track's months add up, and both of its ends can be reached", () => {
  const months = new Map([
    ["2023-12", 20],
    ["2024-01", 30],
    ["2024-02", 50],
    ["2024-03", 0],
  ]);
  const segments = finalizeSegments(months);
  expect(segments.map(({ key, cumStart, isYearStart }) => [key, cumStart, isYearStart])).toEqual([
    ["2024-02", 0, true],
    ["2024-01", 0.5, false],
    ["2023-12", 0.8, true],
  ]);
  const at = (position: number) => {
    const found = segmentAtFraction(segments, position);
    return found && [found.segment.key, Math.round(found.within * 100) / 100];
  };
  expect([at(0.65), at(1), at(-0.2), segmentAtFraction([], 0.5)]).toEqual([
    ["2024-01", 0.5],
    ["2023-12", 1],
    ["2024-02", 0],
    undefined,
  ]);
  const spans = [
    { key: "2024-02", top: 0, bottom: 500 },
    { key: "2024-01", top: 500, bottom: 800 },
    { key: "2023-12", top: 800, bottom: 1000 },
  ];
  const viewport = { height: 200, maxScrollTop: 800, hasMore: false };
  expect([0, 400, 800].map((top) => scrollTopToFraction(segments, spans, top, viewport))).toEqual([0, 0.5, 1]);
  expect(scrollTopToFraction(segments, spans, 800, { ...viewport, hasMore: true })).toBe(0.8);
});

const item = (taken_at: number, path = `/${taken_at}.jpg`): MediaItem => ({
  path,
  filename: path.slice(1),
  file_type: 1,
  size: 0,
  created_at: 0,
  updated_at: 0,
  taken_at,
  thumbnail_ready: true,
  source: "user",
});
const noon = (year: number, month: number, day: number) => new Date(year, month - 1, day, 12).getTime() / 1000;

test("months and years are told from what the device counts, or from what is loaded", () => {
  const cover = (name: string) => ({ path: `/${name}`, name, file_type: 1, created_at: noon(2024, 6, 5) });
  const time_buckets = [
    { time_bucket: "2024-06-05", count: 2, cover: cover("early") },
    { time_bucket: "2024-06-07", count: 1, cover: cover("late") },
    { time_bucket: "2024-6-05", count: 9 },
    { time_bucket: "2023-01-01", count: -4 },
  ];
  const months = monthBuckets(indexDays(time_buckets));
  expect(months).toMatchObject([{ key: "2024-06", title: "2024-06", count: 3, cover: { path: "/late" } }]);
  const newer = item(noon(2024, 9, 1));
  expect(buildTimelineYearSummaries(months, [newer, item(noon(2022, 1, 1))])).toMatchObject([
    { year: "2024", count: 3, latestMonthKey: "2024-06", latestMonthTitle: "June 2024", cover: newer },
  ]);
  expect(buildTimelineYearSummaries([], [newer, item(0)])).toMatchObject([{ year: "2024", count: 1 }]);
  expect([groupKey(20240600), monthKey(20240605), dayAt(-1)]).toEqual(["2024-6", "2024-06", 0]);
  expect([0, 7, 2.5].map(getPhotoTileSize)).toEqual([64, 232, 99]);
});
