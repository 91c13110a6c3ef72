import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { t } from "#src/i18n/schedule.ts";
import { listCronRuns } from "#src/services/local-server/domains/cron-runs.ts";
import { isMissingRouteError, type LocalServerClient } from "#src/services/local-server/index.ts";
import {
  type CronRunFilterOption,
  type CronRunWindow,
  loadCronRunWindow,
  matchesTarget,
  mergeCronRuns,
  type RunTarget,
} from "#src/utils/schedule/runs/run-window.ts";
import { type CronRun, cronRunKey, type CronRunRetry } from "#src/utils/schedule/runs/run-records.ts";

const PAGE = 20;

/** The device has no list of all runs. */
const isCronRunsUnsupported = (error: unknown): boolean => isMissingRouteError(error);

type History = CronRunWindow & {
  /** For which device and which choice of tasks these are. */
  key: string;
  error: string;
  isUnsupported: boolean;
};

const targetsOf = (chosen: readonly CronRunFilterOption[]): RunTarget[] =>
  chosen.length
    ? chosen.map(({ key, agentId, jobId }) => ({ key, filter: { agentId, jobId } }))
    : [{ key: "all", filter: {} }];

/** Both together, with the same last run in view as `window` has. */
function withRuns(known: readonly CronRun[], more: readonly CronRun[], window: Omit<CronRunWindow, "facets">) {
  const runs = mergeCronRuns(known, more);
  const last = window.runs[window.visibleCount - 1];
  const { skipped, nextCursors } = window;
  const visibleCount = last ? runs.findIndex((run) => cronRunKey(run) === cronRunKey(last)) + 1 : runs.length;
  return { runs, skipped, nextCursors, visibleCount };
}

/** Always the same list: who hears of another one at each drawing would have it drawn without end. */
const NO_FACETS: CronRunWindow["facets"] = [];

/** The runs of the chosen tasks, or of all, in one order. */
export function useCronRuns(client: LocalServerClient | undefined, chosen: readonly CronRunFilterOption[]) {
  const key = JSON.stringify([client?.deviceSn, ...chosen.map((option) => option.key).toSorted()]);
  const [history, setHistory] = useState<History>();
  const [isBusy, setBusy] = useState(false);
  const generation = useRef(0);
  const running = useRef(false);
  const looking = useRef(false);
  const kept = useRef(0);
  const latest = useRef<History>(undefined);
  const targets = useMemo(() => targetsOf(chosen), [chosen]);
  const shown = history?.key === key ? history : undefined;
  useEffect(() => {
    latest.current = shown;
  }, [shown]);

  const loadPage = useCallback(
    ({ filter }: RunTarget, cursor: string | null) => listCronRuns(client!, { ...filter, cursor, limit: PAGE }),
    [client],
  );

  /** Runs the work unless another choice is made meanwhile; then nothing of it counts. */
  const work = useCallback(
    async (load: () => Promise<(before: History | undefined) => History | undefined>) => {
      const mine = generation.current;
      running.current = true;
      let next: (before: History | undefined) => History | undefined;
      try {
        next = await load();
      } catch (error) {
        console.error("[cron-runs] load failed", error);
        const isUnsupported = isCronRunsUnsupported(error);
        const text = t(isUnsupported ? "schedule:history.unsupported" : "schedule:history.loadFailed");
        const none = { runs: [], skipped: [], nextCursors: {}, facets: [], visibleCount: 0 };
        next = (before) => ({ ...(before?.key === key ? before : { ...none, key }), error: text, isUnsupported });
      }
      if (generation.current !== mine) return;
      running.current = false;
      setBusy(false);
      setHistory((before) => next(before) ?? before);
    },
    [key],
  );

  const loadFirst = useCallback(
    () =>
      work(async () => {
        const window = await loadCronRunWindow(targets, PAGE, loadPage);
        return () => ({ ...window, key, error: "", isUnsupported: false });
      }),
    [work, targets, loadPage, key],
  );

  const canLoadMore =
    shown !== undefined &&
    (shown.visibleCount < shown.runs.length || Object.values(shown.nextCursors).some((cursor) => cursor !== null));

  const loadMore = () => {
    if (!client || !shown || !canLoadMore || running.current) return;
    setBusy(true);
    void work(async () => {
      const wanted = shown.visibleCount + PAGE * targets.length;
      const window = await loadCronRunWindow(targets, wanted, loadPage, shown);
      return (before) =>
        before?.key === key
          ? { ...before, ...withRuns(before.runs, window.runs, window), error: "", isUnsupported: false }
          : before;
    });
  };

  /** What the device has answered to a press stands in its row at once. No older answer takes it back. */
  const keepRetry = useCallback((run: CronRun, retry: CronRunRetry) => {
    kept.current += 1;
    const isIt = (one: CronRun) => cronRunKey(one) === cronRunKey(run);
    setHistory(
      (before) => before && { ...before, runs: before.runs.map((one) => (isIt(one) ? { ...one, retry } : one)) },
    );
  }, []);

  /**
   * Looks for new runs, which come before the others, and for what has become of those that are there: of all that are on
   * show, or of the first few. They stay where they are.
   */
  const refresh = useCallback(
    async (depth?: number) => {
      const mine = generation.current;
      const keptBefore = kept.current;
      if (!client || looking.current || running.current) return;
      const { runs, error, isUnsupported, visibleCount = PAGE } = latest.current ?? {};
      // Nothing was read yet, so what failed then is tried once more.
      if (error && !runs?.length) {
        if (!isUnsupported) await loadFirst();
        return;
      }
      looking.current = true;
      try {
        const read = await loadCronRunWindow(targets, depth ?? visibleCount, loadPage);
        if (generation.current !== mine || kept.current !== keptBefore) return;
        setHistory((before) => {
          if (before?.key !== key || before.isUnsupported) return before;
          const { facets } = read;
          return { ...before, ...withRuns(before.runs, read.runs, before), facets, error: "" };
        });
        const known = new Set(latest.current?.runs.map(cronRunKey));
        // More has happened than was read: what lies between isn't known, so all begins anew.
        const hasGap = targets.some(
          (target) =>
            read.nextCursors[target.key] !== null &&
            !read.runs.some((run) => matchesTarget(target, run) && known.has(cronRunKey(run))),
        );
        if (hasGap) void loadFirst();
      } catch (error) {
        // The runs that are there are still right.
        console.warn("[cron-runs] looking for new ones failed", error);
      } finally {
        looking.current = false;
        if (!running.current) setBusy(false);
      }
    },
    [client, targets, loadPage, key, loadFirst],
  );

  useEffect(() => {
    generation.current += 1;
    running.current = false;
    looking.current = false;
    // A new connection to the same device takes nothing away from whoever reads the older ones.
    if (latest.current?.runs.length) void refresh();
    else if (client) void loadFirst();
    return () => {
      generation.current += 1;
    };
  }, [client, loadFirst, refresh]);

  return {
    history: shown,
    facets: history?.facets ?? NO_FACETS,
    isBusy,
    canLoadMore,
    loadMore,
    refresh,
    keepRetry,
    retry: loadFirst,
  };
}
