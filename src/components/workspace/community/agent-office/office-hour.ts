import { useSyncExternalStore } from "react";
import { storedTheme } from "#src/utils/theme/index.ts";
import { runClock } from "#src/utils/clock.ts";

const CLOCK_MS = 30_000;
const pinned = { light: 12.25, dark: 22 } as const;

function hourNow(): number {
  const theme = storedTheme.get();
  if (theme !== "system") return pinned[theme];
  const now = new Date();
  return now.getHours() + now.getMinutes() / 60;
}

function subscribe(listener: () => void): () => void {
  const rest = runClock(CLOCK_MS, listener);
  const forget = storedTheme.follow(listener);
  return () => {
    rest();
    forget();
  };
}

/** The hour that it is in the office: the user's own, unless the theme is always light or always dark. */
export const useOfficeHour = (): number => useSyncExternalStore(subscribe, hourNow);
