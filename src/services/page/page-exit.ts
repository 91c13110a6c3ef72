import { Listeners } from "#shared/listeners.ts";

const cleanups = new Listeners();
let isExiting = false;
let isInstalled = false;

/** What fails from now on fails because the page goes, and is no news for anybody. */
export const isPageExiting = (): boolean => isExiting;

/** Runs when the page goes for good, not when the browser keeps it for a way back. */
export const registerRendererExitCleanup = (cleanup: () => void): (() => void) => cleanups.add(cleanup);

export function installRendererLifecycleGuard(): void {
  if (isInstalled || typeof window === "undefined") return;
  isInstalled = true;
  window.addEventListener("pagehide", ({ persisted }) => {
    isExiting = true;
    if (!persisted) cleanups.tell();
  });
  window.addEventListener("pageshow", () => {
    isExiting = false;
  });
}
