import { snKey, snMatches } from "#shared/device-serial.ts";
import { type Standing, standingNow } from "#src/utils/session/index.ts";

/** The composer of the talk: what is typed or dictated there outlasts the page. */
export const GUIDE_DRAFT = "first-talk";

/** Time for a page to load. */
const INTENT_LASTS = 60_000;
/** A route may ask twice while it opens. */
const ASKED_AGAIN_WITHIN = 5000;

/** What was never met begins with the services that it may use; "conversation" is the talk, "daily-trace" its last question. */
export type GuideKind = "prepare" | "conversation" | "daily-trace";

let armed: { kind: GuideKind; deviceSn: string; standing: Standing; createdAt: number; takenAt?: number } | undefined;

/** Opens a page of the first talk for one device. No address can do that: it would end on whatever device is there. */
export function markGuideEntryIntent(deviceSn: string, kind: GuideKind = "conversation"): void {
  armed = { kind, deviceSn, standing: standingNow(), createdAt: Date.now() };
}

export function consumeGuideEntryIntent(deviceSn: string, kind: GuideKind = "conversation"): boolean {
  if (!armed) return false;
  const now = Date.now();
  const { standing, createdAt, takenAt = now } = armed;
  if (now - createdAt > INTENT_LASTS || now - takenAt > ASKED_AGAIN_WITHIN || standing.isOver()) {
    armed = undefined;
    return false;
  }
  if (armed.kind !== kind || !snMatches(armed.deviceSn, deviceSn)) return false;
  armed.takenAt = takenAt;
  return true;
}

/** Who has skipped the talk with a device is asked nothing more before the next start. */
const leftAlone = new Set<string>();
export const leaveAlone = (deviceSn: string): void => void leftAlone.add(snKey(deviceSn));
export const isLeftAlone = (deviceSn: string): boolean => leftAlone.has(snKey(deviceSn));

const LONGEST_HIDDEN_MS = 3000;
/** Who loads the page anew in the middle of the talk is led back into it, and doesn't see the workspace before that. */
export function hideUntilLed(): void {
  document.documentElement.dataset["led"] = "";
  setTimeout(showAgain, LONGEST_HIDDEN_MS);
}
export function showAgain(): void {
  delete document.documentElement.dataset["led"];
}
