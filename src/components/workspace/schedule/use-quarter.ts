import { useSyncExternalStore } from "react";

const QUARTER = 900_000;

const subscribe = (changed: () => void) => {
  const timer = setInterval(changed, 30_000);
  return () => clearInterval(timer);
};

/** The time to a quarter of an hour: in every zone a day begins with one. */
export const useQuarter = (): number =>
  useSyncExternalStore(subscribe, () => Math.floor(Date.now() / QUARTER) * QUARTER);
