import { useSyncExternalStore } from "react";
import { getStoredTheme, onThemeFromElsewhere, THEME_CHANGED_EVENT } from "#src/utils/theme/index.ts";

const CLOCK_MS = 30_000;
const pinned = { light: 12.25, dark: 22 } as const;

function hourNow(): number {
  const theme = getStoredTheme();
  if (theme !== "system") return pinned[theme];
  const now = new Date();
  return now.getHours() + now.getMinutes() / 60;
}

function subscribe(listener: () => void): () => void {
  const timer = setInterval(listener, CLOCK_MS);
  const forget = onThemeFromElsewhere(listener);
  addEventListener(THEME_CHANGED_EVENT, listener);
  document.addEventListener("visibilitychange", listener);
  return () => {
    clearInterval(timer);
    forget();
    removeEventListener(THEME_CHANGED_EVENT, listener);
    document.removeEventListener("visibilitychange", listener);
  };
}

/** The hour that it is in the office: the user's own, unless the theme is always light or always dark. */
export const useOfficeHour = (): number => useSyncExternalStore(subscribe, hourNow);
