import type { Region } from "#shared/cloud-protocol.ts";

/** Outside `STORAGE_KEYS`: they belong to no feature and outlive every session. */
const REGION_KEY = "morvane_region";
const EPOCH_KEY = "morvane_session_epoch";

const stored = (key: string): string | null => {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
};

export const getRegion = (): Region => (stored(REGION_KEY) === "CN" ? "CN" : "Global");

/** Changes at each sign-in, sign-out and account switch. */
export const getSessionEpoch = (): string => stored(EPOCH_KEY) ?? "0";

/** The session or the region changed while an operation ran; its result belongs to nobody any more. */
export class SessionBoundaryError extends Error {
  override name = "SessionBoundaryError";
}
