import { useCallback, useEffect, useMemo } from "react";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import { refreshTasks, tasksOf, useTaskStore } from "#src/stores/schedules/tasks.ts";
import { type DataAvailability, resolveDataAvailability } from "#src/utils/data-availability.ts";
import { computeOrder, type OrvellJob, orvellJobScopedKey } from "#src/utils/schedule/job.ts";

export { isUnreadable } from "#src/utils/data-availability.ts";

type ScheduledTasks = {
  jobs: readonly OrvellJob[];
  /** The scoped keys, those that will run first. */
  order: readonly string[];
  /** In that order. */
  ordered: readonly OrvellJob[];
  availability: DataAvailability;
  error: unknown;
  refresh: () => Promise<void>;
};

/** The scheduled tasks of all agents of the connected device. What was there the last time is shown until they come. */
export function useScheduledTasks(): ScheduledTasks {
  const client = useLocalServerClient();
  const { jobs, loading, loaded, error } = tasksOf(useTaskStore(), client?.deviceSn);
  const refresh = useCallback(async () => {
    if (client) await refreshTasks(client);
  }, [client]);
  useEffect(() => void refresh(), [refresh]);
  const order = useMemo(() => computeOrder(jobs), [jobs]);
  const ordered = useMemo(() => {
    const byKey = new Map(jobs.map((job) => [orvellJobScopedKey(job), job]));
    return order.flatMap((key) => byKey.get(key) ?? []);
  }, [jobs, order]);
  // A list that is there stays readable while the device can't be asked for a newer one.
  const availability = resolveDataAvailability({
    connected: client !== undefined,
    loading,
    error: loaded ? undefined : error,
    loaded,
  });
  return { jobs, order, ordered, availability, error, refresh };
}
