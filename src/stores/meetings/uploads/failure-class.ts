import type { MeetingSidecarUploadErrorCode } from "#shared/recordings.ts";
import { CloudForwardAuthError, LocalHttpError, LocalServerError } from "#src/services/local-server/errors.ts";
import { isSessionDeadError } from "#src/services/local-server/failures/kinds.ts";

/** Whether a recording waits for the device, for a new sign-in, or for the user. */
export type SyncFailure = "offline" | "auth" | "rejected";

/** A device that starts anew or has too much to do says no for a moment only. */
function reasonForHttpStatus(status: number): SyncFailure {
  if (status === 401 || status === 403) return "auth";
  return status >= 500 || status === 408 || status === 429 ? "offline" : "rejected";
}

export function classifyMeetingSyncFailure(error: unknown): SyncFailure {
  if (isSessionDeadError(error) || error instanceof CloudForwardAuthError) return "auth";
  const isAnswer = error instanceof LocalServerError || error instanceof LocalHttpError;
  // Whatever got no answer may get one later; a recording is never given up for that.
  return isAnswer && error.httpStatus !== undefined ? reasonForHttpStatus(error.httpStatus) : "offline";
}

export function classOfUploadCode(code: MeetingSidecarUploadErrorCode): SyncFailure {
  if (code === "auth") return "auth";
  return code === "offline" || code === "busy" ? "offline" : "rejected";
}
