import { imDeviceKey } from "../channels.ts";
import { ScanAttempt, type ScanTarget } from "./attempt.ts";

/** The attempts that are on show, by what they are for. */
const attempts = new Map<string, ScanAttempt>();

/** The attempt that another place of the page shows for the same channel, or a new one. It begins with `enter`. */
export function scanAttemptFor(target: ScanTarget): ScanAttempt {
  const key = JSON.stringify([imDeviceKey(), target.agentId, target.service]);
  const standing = attempts.get(key);
  if (standing && standing.view.getState().state !== "closed") return standing;
  const attempt = new ScanAttempt(target);
  attempts.set(key, attempt);
  return attempt;
}
