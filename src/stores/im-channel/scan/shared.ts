import { imDeviceKey } from "../channels.ts";
import { ScanAttempt, type ScanTarget } from "./attempt.ts";

/** The attempts that are on show, by what they are for. */
const attempts = new Map<string, ScanAttempt>();

/**
 * Joins the attempt that another place of the page has begun for the same channel, or begins it. Whoever began it ends it
 * for all with `leave`; others only go.
 */
export function joinScan(target: ScanTarget): { attempt: ScanAttempt; leave: () => void } {
  const key = JSON.stringify([imDeviceKey(), target.agentId, target.service]);
  const standing = attempts.get(key);
  if (standing) return { attempt: standing, leave: () => {} };
  const attempt = new ScanAttempt(target);
  attempts.set(key, attempt);
  const leave = () => {
    if (attempts.get(key) === attempt) attempts.delete(key);
    attempt.close();
  };
  return { attempt, leave };
}
