import { newestQuestion } from "#src/utils/session/index.ts";
import { type CoordSystem, gcj02ToWgs84 } from "./coordinates.ts";

const MAX_QUERY_ZOOM = 20;
/** A longer list is refused by devices as a whole. */
const MOST_CELLS = 50;

/** What can be seen of a map, in its own coordinates. Dragged round the world, it lies beyond 180 degrees. */
export type MapViewport = { west: number; south: number; east: number; north: number; zoom: number };
export type ClusterQuery = { min_lat: number; max_lat: number; min_lon: number; max_lon: number; zoom: number };
/** A cell of the world with so many pictures in it. */
export type ClusterPart = { geohash: string; total: number };
export type ClusterSelection = { geohashes: string[]; total: number };

const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value));

/** What a device is asked for an area; nothing while the map has no size yet. */
export function viewportToClusterQuery(viewport: MapViewport, coordSystem: CoordSystem): ClusterQuery | undefined {
  const { west, south, east, north, zoom } = viewport;
  if (![west, south, east, north, zoom].every(Number.isFinite) || east <= west || north <= south) return undefined;
  const turns = Math.floor((west + 180) / 360) * 360;
  const isWhole = east - west >= 360 || east - turns > 180;
  let [minLon, maxLon] = isWhole ? [-180, 180] : [west - turns, east - turns];
  let [minLat, maxLat] = [clamp(south, -90, 90), clamp(north, -90, 90)];
  if (coordSystem === "gcj02") {
    [minLon, minLat] = gcj02ToWgs84(minLon, minLat);
    [maxLon, maxLat] = gcj02ToWgs84(maxLon, maxLat);
  }
  const query = {
    min_lat: clamp(minLat, -90, 90),
    max_lat: clamp(maxLat, -90, 90),
    min_lon: clamp(minLon, -180, 180),
    max_lon: clamp(maxLon, -180, 180),
    zoom: clamp(Math.round(zoom), 0, MAX_QUERY_ZOOM),
  };
  return query.min_lat < query.max_lat && query.min_lon < query.max_lon ? query : undefined;
}

/** Without those that lie in another one of them. */
function dropCoveredPrefixes(geohashes: readonly string[]): string[] {
  const kept: string[] = [];
  // What a cell covers stands right behind it.
  for (const cell of geohashes.toSorted()) {
    const last = kept.at(-1);
    if (last === undefined || !cell.startsWith(last)) kept.push(cell);
  }
  return kept;
}

/** So many cells at most. They only grow: a few pictures from beside may come, none is missing. */
export function compactGeohashes(geohashes: readonly string[], max = MOST_CELLS): string[] {
  let cells = dropCoveredPrefixes(geohashes);
  while (cells.length > max) {
    const longest = Math.max(...cells.map(({ length }) => length));
    if (longest <= 1) break;
    cells = dropCoveredPrefixes(cells.map((cell) => (cell.length === longest ? cell.slice(0, -1) : cell)));
  }
  return cells;
}

/** All pictures behind one bubble. */
export function mergeClusterSelection(parts: readonly ClusterPart[]): ClusterSelection {
  const cells = new Map<string, number>();
  for (const { geohash, total } of parts)
    if (geohash && !cells.has(geohash)) cells.set(geohash, Number.isFinite(total) && total > 0 ? total : 0);
  return {
    geohashes: compactGeohashes([...cells.keys()]),
    total: [...cells.values()].reduce((sum, total) => sum + total, 0),
  };
}

type SchedulerOptions<Result> = {
  delayMs: number;
  load: (query: ClusterQuery) => Promise<Result>;
  apply: (result: Result, query: ClusterQuery) => void;
  onError?: (error: unknown, query: ClusterQuery) => void;
};

const sameQuery = (a: ClusterQuery, b: ClusterQuery): boolean =>
  (Object.keys(a) as (keyof ClusterQuery)[]).every((key) => a[key] === b[key]);

/** Asks once a map has come to rest. Only the answer for the area that was asked for last counts. */
export function createClusterRequestScheduler<Result>({ delayMs, load, apply, onError }: SchedulerOptions<Result>) {
  const questions = newestQuestion();
  let lastQuery: ClusterQuery | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const run = (query: ClusterQuery) =>
    questions.ask(async (isNewest) => {
      lastQuery = query;
      try {
        const result = await load(query);
        if (isNewest()) apply(result, query);
      } catch (error) {
        if (!isNewest()) return;
        lastQuery = undefined;
        onError?.(error, query);
      }
    });
  return {
    schedule: (query: ClusterQuery): void => {
      clearTimeout(timer);
      if (lastQuery && sameQuery(lastQuery, query)) return;
      timer = setTimeout(() => void run(query), delayMs);
    },
    runNow: (query: ClusterQuery): void => {
      clearTimeout(timer);
      void run(query);
    },
    cancel: (): void => {
      clearTimeout(timer);
      questions.drop();
      lastQuery = undefined;
    },
  };
}
