import { afterEach, expect, test, vi } from "vitest";
import { MediaTimeline } from "./media-timeline.ts";

afterEach(() => vi.useRealTimers());

const DAY = 86_400;
const NEWEST = Date.UTC(2024, 5, 30, 12) / 1000;
const rowOf = (path: string, at: number) => ({
  path,
  name: path.slice(1),
  file_type: 1,
  created_at: NEWEST - at * DAY,
});

/** A device with these pictures, one a day, that says how many it has as it likes. */
function deviceWith(paths: string[], { more = 0 } = {}) {
  const there = { paths, counts: 0, isHeld: undefined as Promise<void> | undefined };
  const client = {
    deviceSn: "MVT1",
    ensureAuth: async () => {},
    getMediaTimelineBuckets: () => Promise.reject(new Error("unknown")),
    nasFileIndexTimeBuckets: async () => {
      there.counts++;
      const time_buckets = there.paths.map((_, at) => ({
        time_bucket: new Date((NEWEST - at * DAY) * 1000).toISOString().slice(0, 10),
        count: 1,
      }));
      const answer = { time_buckets, total: there.paths.length + more };
      await there.isHeld;
      return answer;
    },
    nasFileIndexDBList: async ({ page = 1, size = 100 }: { page?: number; size?: number }) => ({
      items: there.paths.slice((page - 1) * size, page * size).map((path, at) => rowOf(path, (page - 1) * size + at)),
      total: there.paths.length,
    }),
  };
  return { there, client, timeline: new MediaTimeline(client) };
}

const named = (length: number) => Array.from({ length }, (_, at) => `/${at}.jpg`);
const pathsOf = (timeline: MediaTimeline) => {
  const { source } = timeline.getState();
  return Array.from({ length: source.total }, (_, place) => source.item(place)?.path);
};

test("with a device whose counts never agree with its rows, all can be seen and chosen, and it is left in peace", async () => {
  vi.useFakeTimers();
  const doubled = named(1000).toSpliced(450, 0, "/10.jpg", "/449.jpg").toSpliced(900, 0, "/20.jpg");
  const { there, timeline } = deviceWith(doubled, { more: 7 });
  await timeline.refresh();
  const counts: number[] = [];
  for (let minute = 0; minute < 6; minute++) {
    const before = there.counts;
    for (let second = 0; second < 60; second += 2) {
      const first = (second * 30) % 1000;
      timeline.getState().source.show(first, first + 60);
      await vi.advanceTimersByTimeAsync(2000);
    }
    counts.push(there.counts - before);
  }
  expect(Math.max(...counts)).toBeLessThanOrEqual(1);
  const { source } = timeline.getState();
  const chosen = await source.load(Array.from({ length: source.total }, (_, place) => place));
  expect(new Set(chosen.map(({ path }) => path))).toEqual(new Set(named(1000)));
  expect(chosen).toHaveLength(1000);
  // What was counted and isn't there leaves no empty places.
  expect(pathsOf(timeline)).toHaveLength(1000);
  expect(new Set(pathsOf(timeline))).toEqual(new Set(named(1000)));
  expect(timeline.getState().source.runs.reduce((sum, { count }) => sum + count, 0)).toBe(1000);
  timeline.end();
});

test("a device that counts only months has the pictures of each in their year", async () => {
  const { client } = deviceWith(named(40));
  const timeline = new MediaTimeline({
    ...client,
    nasFileIndexTimeBuckets: () => Promise.reject(new Error("unknown")),
    getMediaTimelineBuckets: async () => ({
      buckets: [
        { key: "2024-06", count: 30 },
        { key: "2024-05", count: 10 },
      ],
      total: 40,
    }),
  });
  await timeline.refresh();
  expect(timeline.getState().months.map(({ key, count }) => [key, count])).toEqual([
    ["2024-06", 30],
    ["2024-05", 10],
  ]);
  expect(pathsOf(timeline)).toEqual(named(40));
  timeline.end();
});

test("what was deleted is gone also when the device doesn't answer the first look", async () => {
  vi.useFakeTimers();
  const { there, timeline } = deviceWith(named(5));
  await timeline.refresh();
  there.paths = there.paths.slice(1);
  there.isHeld = Promise.reject(new Error("lost"));
  await timeline.refresh();
  expect(pathsOf(timeline)).toHaveLength(5);
  there.isHeld = undefined;
  await vi.advanceTimersByTimeAsync(1000);
  expect(pathsOf(timeline)).toEqual(named(5).slice(1));
});

test("what is deleted while the device counts is gone after it", async () => {
  const { there, timeline } = deviceWith(named(5));
  await timeline.refresh();
  const { promise, resolve } = Promise.withResolvers<void>();
  there.isHeld = promise;
  const counting = timeline.refresh();
  await expect.poll(() => there.counts).toBe(2);
  there.paths = there.paths.slice(2);
  const again = timeline.refresh();
  resolve();
  await Promise.all([counting, again]);
  expect(pathsOf(timeline)).toEqual(["/2.jpg", "/3.jpg", "/4.jpg"]);
  timeline.end();
});

test("of a part that was chosen unseen, no other picture is taken when some have gone meanwhile", async () => {
  const { there, timeline } = deviceWith(named(1000));
  await timeline.refresh();
  const { source } = timeline.getState();
  there.paths = there.paths.slice(3);
  await expect(source.load([700, 701])).rejects.toThrow("meanwhile");
  await timeline.refresh();
  const chosen = await timeline.getState().source.load([700, 701]);
  expect(chosen.map(({ path }) => path)).toEqual(["/703.jpg", "/704.jpg"]);
  timeline.end();
});
