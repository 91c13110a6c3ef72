import { useSyncExternalStore } from "react";
import { runClock } from "#src/utils/clock.ts";

const QUARTER = 900_000;

const subscribe = (changed: () => void) => runClock(30_000, changed);

/** The time to a quarter of an hour: in every zone a day begins with one. */
export const useQuarter = (): number =>
  useSyncExternalStore(subscribe, () => Math.floor(Date.now() / QUARTER) * QUARTER);
