import { followStored } from "../storage/stored-value.ts";
import { sessionState } from "./session-state.ts";

/** Changes at every sign-in, sign-out and account switch, never at a token refresh. A growing decimal number. */
export type SessionEpoch = string;

export const EPOCH_STORAGE_KEY = "morvane_session_epoch";
export const EPOCH_BOUNDARY_EVENT = "morvane:session-epoch";

/** The account session changed while an operation ran. Callers drop the result and show nothing. */
export class SessionBoundaryError extends Error {
  override readonly name = "SessionBoundaryError";

  constructor() {
    super("The account session changed meanwhile");
  }
}

export function getSessionEpoch(): SessionEpoch {
  try {
    return sessionState.get(EPOCH_STORAGE_KEY) ?? "0";
  } catch {
    return "0";
  }
}

export const epochAfter = (epoch: SessionEpoch): SessionEpoch => String((Number(epoch) || 0) + 1);

/** Everything that belongs to the new session must be stored before: listeners read it at once. */
export function enterSessionEpoch(epoch: SessionEpoch): void {
  sessionState.set(EPOCH_STORAGE_KEY, epoch);
  window.dispatchEvent(new Event(EPOCH_BOUNDARY_EVENT));
}

/** Calls the listener once for each change of the epoch, made in this window or in another one. */
export function subscribeSessionEpochBoundary(listener: () => void): () => void {
  if (typeof window === "undefined") return () => {};
  let observed = getSessionEpoch();
  const check = () => {
    const epoch = getSessionEpoch();
    if (epoch === observed) return;
    observed = epoch;
    listener();
  };
  const off = followStored(EPOCH_STORAGE_KEY, check);
  window.addEventListener(EPOCH_BOUNDARY_EVENT, check);
  return () => {
    off();
    window.removeEventListener(EPOCH_BOUNDARY_EVENT, check);
  };
}
