import { afterEach, expect, test, vi } from "vitest";
import {
  compactGeohashes,
  createClusterRequestScheduler,
  mergeClusterSelection,
  viewportToClusterQuery,
} from "./cluster-query.ts";
import { gcj02ToWgs84, wgs84ToGcj02 } from "./coordinates.ts";
import { detectTileSource } from "./detect-tile-source.ts";
import { fallbackTileSource, resolveTileSource, staticMapTiles } from "./tile-sources.ts";

test("places move as Chinese maps have them, and come back; elsewhere nothing moves", () => {
  // As published maps have these corners of Shanghai, Shenzhen and Beijing.
  const known = [
    [31.1774276, 121.5272106, 31.17530398, 121.53154186],
    [22.543847, 113.912316, 22.54079613, 113.91717648],
    [39.911954, 116.377817, 39.91334546, 116.38404722],
  ] as const;
  for (const [lat, lng, mapLat, mapLng] of known) {
    const [x, y] = wgs84ToGcj02(lng, lat);
    expect([y, x].map((value) => value.toFixed(6))).toEqual([mapLat, mapLng].map((value) => value.toFixed(6)));
    const [backLng, backLat] = gcj02ToWgs84(x, y);
    expect(Math.hypot(backLng - lng, backLat - lat)).toBeLessThan(0.00005);
  }
  // Paris, Kyoto, Taipei, Seoul, Hanoi, Delhi.
  const others = [
    [2.2945, 48.8584],
    [135.7681, 35.0116],
    [121.5654, 25.033],
    [126.978, 37.5665],
    [105.8342, 21.0278],
    [77.1025, 28.7041],
  ] as const;
  for (const [lng, lat] of others) expect(wgs84ToGcj02(lng, lat)).toEqual([lng, lat]);
});

const area = (west: number, east: number, zoom = 3) => ({ west, east, south: -40, north: 50, zoom });
test.each([
  ["no size yet", area(10, 10), undefined],
  ["not a number", area(Number.NaN, 10), undefined],
  ["over the date line", area(170, 190), [-180, 180, 3]],
  ["beyond it", area(190, 200), [-170, -160, 3]],
  ["before it", area(-190, -170), [-180, 180, 3]],
  ["round the world", area(0, 400), [-180, 180, 3]],
  ["between two zooms", area(0, 10, 3.5), [0, 10, 4]],
  ["nearer than any", area(0, 10, 99), [0, 10, 20]],
])("an area that a device is asked for: %s", (_, viewport, wanted) => {
  const query = viewportToClusterQuery(viewport, "wgs84");
  expect(query && [query.min_lon, query.max_lon, query.zoom]).toEqual(wanted);
});

test("a bubble asks for all that it holds, in few cells", () => {
  const parts = [
    { geohash: "wx4g0", total: 5 },
    { geohash: "wx4g0", total: 7 },
    { geohash: "wx4g1", total: -1 },
    { geohash: "", total: 3 },
  ];
  expect(mergeClusterSelection(parts)).toEqual({ geohashes: ["wx4g0", "wx4g1"], total: 5 });
  expect(compactGeohashes(["wx4g0b", "wx4g0"])).toEqual(["wx4g0"]);
  const small = Array.from({ length: 60 }, (_, at) => `wx4g${"bcdefghjkmnp"[at % 12]}${Math.floor(at / 12)}`);
  expect(compactGeohashes(small)).toEqual("bcdefghjkmnp".split("").map((letter) => `wx4g${letter}`));
});

afterEach(() => vi.useRealTimers());
test("only the area where a map came to rest is asked for, and only its answer counts", async () => {
  vi.useFakeTimers();
  const asked: { zoom: number; settle: (fails?: boolean) => Promise<void> }[] = [];
  const told: string[] = [];
  const scheduler = createClusterRequestScheduler({
    delayMs: 100,
    load: ({ zoom }) =>
      new Promise<void>((resolve, reject) => {
        const settle = async (fails = false) => {
          if (fails) reject(new Error("away"));
          else resolve();
          await vi.advanceTimersByTimeAsync(0);
        };
        asked.push({ zoom, settle });
      }),
    apply: (_, { zoom }) => told.push(`shown ${zoom}`),
    onError: (_, { zoom }) => told.push(`failed ${zoom}`),
  });
  const at = (zoom: number) => ({ min_lat: 0, max_lat: 1, min_lon: 0, max_lon: 1, zoom });
  scheduler.schedule(at(1));
  scheduler.schedule(at(2));
  await vi.advanceTimersByTimeAsync(100);
  scheduler.schedule(at(3));
  await vi.advanceTimersByTimeAsync(100);
  expect(asked.map(({ zoom }) => zoom)).toEqual([2, 3]);
  await asked[1]?.settle();
  await asked[0]?.settle();
  scheduler.schedule(at(3));
  await vi.advanceTimersByTimeAsync(100);
  expect(asked).toHaveLength(2);
  scheduler.runNow(at(3));
  await asked[2]?.settle(true);
  scheduler.schedule(at(3));
  await vi.advanceTimersByTimeAsync(100);
  scheduler.cancel();
  await asked[3]?.settle();
  expect(told).toEqual(["shown 3", "failed 3"]);
});

test("the map's service follows region and time zone, is tried first in China only, and gives way once", async () => {
  let probes = 0;
  const answering = (isThere: boolean) =>
    ((): Promise<Response> => {
      probes++;
      return isThere ? Promise.resolve(new Response()) : Promise.reject(new TypeError("away"));
    }) as typeof fetch;
  let time = 0;
  const choose = async (options: Parameters<typeof detectTileSource>[0], isThere = true) =>
    (await detectTileSource({ now: () => time, fetchImpl: answering(isThere), ...options })).tileSource.name;
  expect(await choose({ region: "Global" })).toBe("google");
  expect(probes).toBe(0);
  expect(await choose({ region: "CN" })).toBe("gaode");
  expect(await choose({ region: "CN" }, false)).toBe("gaode");
  expect(probes).toBe(1);
  time += 300_000;
  expect(await choose({ region: "CN" }, false)).toBe("google");
  expect(await choose({ region: "", deviceTimeZone: async () => "Asia/Shanghai" })).toBe("gaode");
  expect(await choose({ region: "", deviceTimeZone: async () => "Europe/Berlin" })).toBe("google");

  const other = fallbackTileSource({ name: "gaode", switched: false });
  expect(other).toEqual({ name: "google", switched: true });
  expect(other && fallbackTileSource(other)).toBeUndefined();
});

test("a small map without a widget: its tiles lie where they belong, also round the date line and at the pole", () => {
  const source = resolveTileSource("google", "en");
  const tiles = (lat: number, lng: number, zoom: number) =>
    staticMapTiles({ lat, lng, zoom, width: 200, height: 200, source });
  const middle = tiles(0, 0, 9);
  expect(middle).toHaveLength(4);
  expect(middle.map(({ left, top, size }) => [left, top, size])).toEqual([
    [-28, -28, 128],
    [100, -28, 128],
    [-28, 100, 128],
    [100, 100, 128],
  ]);
  const west = tiles(0, -180, 9).map(({ key, url }) => [key.split("/")[1], /x=(\d+)/.exec(url)?.[1]]);
  expect(west).toContainEqual(["-1", "1023"]);
  expect(tiles(85.05, 0, 9).every(({ key }) => !key.includes("/-"))).toBe(true);
});
