import { create } from "zustand";
import { filledText, record } from "#shared/readers.ts";
import { Scope } from "#shared/scope.ts";
import { normalizeAccountSessionError, revokeOtherAccountSessions } from "#src/services/account/security/index.ts";
import { listen } from "#src/services/page/listen.ts";
import {
  deleteOwnedRecord,
  crossedSessionBoundary,
  readOwnedRecord,
  SessionBoundaryError,
  sessionNumber,
  standingNow,
  writeOwnedRecord,
} from "#src/utils/session/index.ts";
import { STORAGE_KEYS, storage } from "#src/utils/storage/index.ts";
import { useAuthStore } from "../auth/index.ts";

/** How the end of the account's other sign-ins stands. */
export type OthersEnding = "idle" | "pending" | "success" | "partial" | "failed" | "unavailable";
export const useOthersEnding = create<{ state: OthersEnding }>(() => ({ state: "idle" }));
const become = (state: OthersEnding) => useOthersEnding.setState({ state });

const KEY = STORAGE_KEYS.accountSessionsToEnd;
const owed = record({ epoch: filledText(32) });

/**
 * Noted before the password changes: whoever closes the window at once must not leave a thief signed in. A computer
 * without room is no reason to keep a password that the thief knows.
 */
export async function oweOthersEnding(): Promise<void> {
  writeOwnedRecord(KEY, { epoch: String(sessionNumber()) });
  await storage.onDisk().catch((error: unknown) => console.warn("[account] the other sign-ins can't be noted:", error));
}
export const forgetOthersEnding = (): void => deleteOwnedRecord(KEY);

let ending: Promise<void> | undefined;
/** Signs the account out everywhere else. */
export const endOtherSessions = (): Promise<void> => (ending ??= end().finally(() => (ending = undefined)));

async function end(): Promise<void> {
  const standing = standingNow();
  become("pending");
  try {
    const { currentSessionRevoked, partial } = await revokeOtherAccountSessions().catch((error: unknown) => {
      // Ending them twice does no harm, and a lost request is no reason to leave somebody signed in.
      if (!normalizeAccountSessionError(error).retryable || standing.isOver()) throw error;
      return revokeOtherAccountSessions();
    });
    if (standing.isOver()) return become("idle");
    if (!partial) forgetOthersEnding();
    become(partial ? "partial" : "success");
    if (currentSessionRevoked) useAuthStore.getState().markSessionExpired("password session revoke ended this one");
  } catch (error) {
    if (error instanceof SessionBoundaryError || crossedSessionBoundary(standing)) return become("idle");
    const { category, retryable } = normalizeAccountSessionError(error);
    become(retryable ? "failed" : "unavailable");
    if (category === "auth-terminal") useAuthStore.getState().markSessionExpired("password session revoke refused");
  }
}

function endOwed(): void {
  const left = owed(readOwnedRecord(KEY));
  if (!left) return;
  // A sign-in since then was made with the new password.
  if (left.epoch === String(sessionNumber())) void endOtherSessions();
  else forgetOthersEnding();
}

const FIRST_PAUSE_MS = 5000;
const LONGEST_PAUSE_MS = 600_000;

/** For a page that starts: tries until nobody else is signed in any more who was so before the new password. */
export function keepEndingOwedSessions(): () => void {
  const life = new Scope();
  let pauseMs = FIRST_PAUSE_MS;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const isLeft = () => ["failed", "partial", "unavailable"].includes(useOthersEnding.getState().state);
  const again = () => {
    if (isLeft()) endOwed();
  };
  const plan = () => {
    clearTimeout(timer);
    if (useOthersEnding.getState().state === "success") pauseMs = FIRST_PAUSE_MS;
    if (!isLeft()) return;
    timer = setTimeout(again, pauseMs);
    pauseMs = Math.min(LONGEST_PAUSE_MS, pauseMs * 2);
  };
  life.add(() => clearTimeout(timer));
  life.add(useOthersEnding.subscribe(plan));
  listen(life, window, "online", again);
  // A window that was closed at once may have left it, too.
  endOwed();
  return () => life.end();
}
