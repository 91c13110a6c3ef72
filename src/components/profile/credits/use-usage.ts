import { useEffect, useRef, useState } from "react";
import { useCreditResource, useCreditScope } from "#src/hooks/credits/use-credit-resource.ts";
import { fetchCreditUsageSummary, type UsageDay } from "#src/services/billing/index.ts";
import {
  boundsOf,
  buildUsageInterval,
  localDate,
  type UsageRange,
  yearBefore,
  yearUntil,
} from "#src/services/billing/usage-calendar.ts";

/** Days of a stretch that was loaded whole, the oldest first. */
export type UsageStretch = { range: UsageRange; days: UsageDay[] };

async function readStretch(range: UsageRange, signal?: AbortSignal): Promise<UsageStretch> {
  const timeZone = Intl.DateTimeFormat().resolvedOptions().timeZone || "UTC";
  const { buckets } = await fetchCreditUsageSummary({ ...boundsOf(range, new Date()), timeZone, signal });
  return { range, days: buildUsageInterval(buckets, range) };
}
const readLatestYear = () => readStretch(yearUntil(localDate(new Date())));

/** What was used on each day: the last year at once, and the years before when somebody goes there. */
export function useCreditUsage() {
  const latest = useCreditResource("usage", readLatestYear);
  const scope = useCreditScope();
  const start = latest.data?.range.start;
  const earlier = useEarlierUsage(`${scope}:${start}`, latest.data?.range);
  return { ...latest, earlier };
}

type Earlier = { key: string; stretches: UsageStretch[]; failed: boolean };

function useEarlierUsage(key: string, latest: UsageRange | undefined) {
  const [held, setHeld] = useState<Earlier>();
  const running = useRef<AbortController & { key: string }>(undefined);
  const current = held?.key === key ? held : { key, stretches: [], failed: false };
  useEffect(() => {
    const loading = running;
    return () => loading.current?.abort();
  }, []);
  const first = current.stretches[0];
  // Before a year without any use there was nothing.
  const isComplete = first?.days.every(({ total }) => total === 0) ?? false;

  const load = async () => {
    const next = first?.range ?? latest;
    const before = running.current;
    if (!next || isComplete || (before?.key === key && !before.signal.aborted)) return;
    before?.abort();
    const mine = (running.current = Object.assign(new AbortController(), { key }));
    if (current.failed) setHeld({ ...current, failed: false });
    let found: Earlier;
    try {
      const stretch = await readStretch(yearBefore(next), mine.signal);
      found = { key, stretches: [stretch, ...current.stretches], failed: false };
    } catch (error) {
      if (!mine.signal.aborted) console.warn("[credits] earlier usage couldn't be read:", error);
      found = { ...current, failed: true };
    }
    if (mine.signal.aborted || running.current !== mine) return;
    running.current = undefined;
    setHeld(found);
  };
  return {
    days: (isComplete ? current.stretches.slice(1) : current.stretches).flatMap(({ days }) => days),
    /** There is nothing before them. */
    isComplete,
    failed: current.failed,
    load: () => void load(),
  };
}
