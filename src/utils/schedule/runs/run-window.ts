import { compareNames } from "../../name-order.ts";
import { formatInstantInZone } from "../zones.ts";
import { type CronRun, type CronRunFacet, cronRunKey, type CronRunsPage, type SkippedRuns } from "./run-records.ts";

const byText = (one: string, other: string) => (one < other ? -1 : one > other ? 1 : 0);

/** The newest first. Of runs that ended together, the order is that of their ids. */
export const compareCronRuns = (one: CronRun, other: CronRun): number =>
  other.finished_at - one.finished_at || byText(one.run_id, other.run_id) || byText(one.agent_id, other.agent_id);
export const sortCronRuns = (runs: readonly CronRun[]): CronRun[] => runs.toSorted(compareCronRuns);

/** One stream of runs: those of a task, or of all. */
export type RunTarget = { key: string; filter: { agentId?: string; jobId?: string } };

export const matchesTarget = ({ filter }: RunTarget, run: CronRun) =>
  (filter.agentId === undefined || run.agent_id === filter.agentId) &&
  (filter.jobId === undefined || run.job_id === filter.jobId);

export type CronRunWindow = {
  runs: CronRun[];
  skipped: SkippedRuns[];
  nextCursors: Record<string, string | null>;
  facets: CronRunFacet[];
  visibleCount: number;
};

const mergeSkipped = (one: readonly SkippedRuns[], other: readonly SkippedRuns[]): SkippedRuns[] => [
  ...new Map([...one, ...other].map((skipped) => [skipped.agent_id, skipped])).values(),
];

/** What is new takes the place of what was known. */
export const mergeCronRuns = (known: readonly CronRun[], more: readonly CronRun[]): CronRun[] =>
  sortCronRuns([...new Map([...known, ...more].map((run) => [cronRunKey(run), run])).values()]);

type Stream = { target: RunTarget; runs: CronRun[]; cursor: string | null; asked: Set<string> };

/**
 * The newest runs of all streams in one order. A busy task must not push a quiet one's newer run out of place, so a
 * stream is read on only while its oldest known run is newer than the last one that is wanted.
 */
export async function loadCronRunWindow(
  targets: readonly RunTarget[],
  desiredCount: number,
  loadPage: (target: RunTarget, cursor: string | null) => Promise<CronRunsPage>,
  seed?: Pick<CronRunWindow, "runs" | "skipped" | "nextCursors">,
): Promise<CronRunWindow> {
  const wanted = Math.max(Math.trunc(desiredCount) || 1, 1);
  let skipped = seed?.skipped ?? [];
  let facets: CronRunFacet[] = [];
  const streams = targets.map((target): Stream => ({
    target,
    runs: sortCronRuns(seed?.runs.filter((run) => matchesTarget(target, run)) ?? []),
    cursor: seed?.nextCursors[target.key] ?? null,
    asked: new Set(),
  }));
  const take = (stream: Stream, page: CronRunsPage, cursor: string | null): boolean => {
    if (cursor !== null) stream.asked.add(cursor);
    const merged = mergeCronRuns(stream.runs, page.runs);
    const hasGrown = merged.length > stream.runs.length;
    stream.runs = merged;
    skipped = mergeSkipped(skipped, page.skipped);
    // A device that gives the same page again has nothing more.
    const isNew = page.nextCursor !== null && !stream.asked.has(page.nextCursor);
    stream.cursor = hasGrown && isNew ? page.nextCursor : null;
    return hasGrown;
  };
  const readOn = async (chosen: readonly Stream[]): Promise<boolean> => {
    const cursors = chosen.map(({ cursor }) => cursor);
    const pages = await Promise.all(chosen.map(({ target }, at) => loadPage(target, cursors[at]!)));
    if (!seed && !facets.length) facets = pages[0]?.facets ?? [];
    return chosen.map((stream, at) => take(stream, pages[at]!, cursors[at]!)).some(Boolean);
  };

  if (!seed) await readOn(streams);
  const all = () => sortCronRuns(streams.flatMap(({ runs }) => runs));
  for (let isGrowing = true; isGrowing;) {
    const boundary = all()[wanted - 1];
    const candidates = streams.filter(({ cursor, runs }) => {
      const oldest = runs.at(-1);
      return cursor !== null && (!boundary || !oldest || compareCronRuns(oldest, boundary) < 0);
    });
    isGrowing = candidates.length > 0 && (await readOn(candidates));
  }
  const runs = all();
  return {
    runs,
    skipped,
    nextCursors: Object.fromEntries(streams.map(({ target, cursor }) => [target.key, cursor])),
    facets,
    visibleCount: Math.min(wanted, runs.length),
  };
}

const two = (value: number) => String(value).padStart(2, "0");
const localDayKey = (timestamp: number): string => {
  const date = new Date(timestamp);
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
};

/** "2026-12-08 07:00:12" in that zone, else on this computer's clock. */
export const runDateTime = (timestamp: number, timezone?: string): string =>
  timestamp > 0 && timestamp <= 8.64e15 ? formatInstantInZone(timestamp, timezone, { seconds: true }) : "--";

export type CronRunDay = { dayKey: string; timestamp: number; runs: CronRun[] };

export function groupCronRunsByDay(runs: readonly CronRun[]): CronRunDay[] {
  const days = new Map<string, CronRun[]>();
  for (const run of runs) {
    const key = run.finished_at > 0 ? localDayKey(run.finished_at) : "unknown";
    const day = days.get(key);
    if (day) day.push(run);
    else days.set(key, [run]);
  }
  return [...days]
    .map(([dayKey, ofDay]) => {
      const sorted = sortCronRuns(ofDay);
      return { dayKey, timestamp: sorted[0]!.finished_at, runs: sorted };
    })
    .toSorted((one, other) => other.timestamp - one.timestamp || byText(one.dayKey, other.dayKey));
}

export type CronRunFilterOption = {
  key: string;
  agentId: string;
  jobId: string;
  name: string;
  count: number;
  lastFinishedAt: number | null;
  deleted: boolean;
};

export const cronRunFilterKey = (agentId: string, jobId: string): string => JSON.stringify([agentId, jobId]);

/** The tasks whose runs can be chosen, the last that ran first. */
export const buildCronRunFilterOptions = (facets: readonly CronRunFacet[]): CronRunFilterOption[] =>
  facets
    .map(({ agent_id: agentId, job_id: jobId, name, count, last_finished_at, deleted }) => ({
      key: cronRunFilterKey(agentId, jobId),
      agentId,
      jobId,
      name: name || jobId,
      count,
      lastFinishedAt: last_finished_at ?? null,
      deleted: deleted === true,
    }))
    .toSorted(
      (one, other) =>
        (other.lastFinishedAt ?? 0) - (one.lastFinishedAt ?? 0) ||
        other.count - one.count ||
        compareNames(one.name, other.name) ||
        one.key.localeCompare(other.key),
    );
