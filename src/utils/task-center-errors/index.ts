import { INVALID_MEDIA_UPLOAD_ERROR_CODE } from "#shared/photo-album-source.ts";
import "#src/i18n/transfer.ts";

/** The host's refusals by their codes, and the text that says what the user can do. */
export const TASK_CENTER_RESTART_REQUIRED_CODE = "TASK_RESTART_REQUIRED";

const texts = {
  TARGET_BUSY: "transfer:targetBusy",
  RETRY_NOT_APPLIED: "transfer:retryNotApplied",
  FOLDER_DOWNLOAD_UNAVAILABLE: "transfer:folderDownloadUnavailable",
  TRANSFER_ENGINE_UNAVAILABLE: "transfer:engineUnavailable",
  DOWNLOAD_NAME_BUSY: "transfer:downloadNameBusy",
  DOWNLOAD_NAME_UNSUPPORTED: "transfer:downloadNameUnsupported",
  [TASK_CENTER_RESTART_REQUIRED_CODE]: "transfer:restartRequired",
} as const;
const lastWords = {
  MEETING_AUDIO_RETRY_BUSY: "transfer:meetingAudioBusy",
  MEETING_AUDIO_RETRY_UNAVAILABLE: "transfer:meetingAudioMissing",
} as const;

const messageOf = (error: unknown): string =>
  error instanceof Error ? error.message : typeof error === "string" ? error : "";

/** The bridge may put words of its own in front of the host's message. */
const hasCode = (message: string, code: string) => new RegExp(`(^|[\\s:])${code}(:|$)`).test(message);

/** The key of the text for a refused request; nothing for a failure that isn't known by a code. */
export function taskCenterErrorToastKey(error: unknown) {
  const message = messageOf(error);
  for (const [code, key] of Object.entries(texts)) if (hasCode(message, code)) return key;
  for (const [word, key] of Object.entries(lastWords)) if (new RegExp(`(^|\\s)${word}$`).test(message)) return key;
  return undefined;
}

/** Nothing was queued, so another way may be taken. */
export const isEnqueueRefused = (error: unknown): boolean => hasCode(messageOf(error), "ENQUEUE_REFUSED");

export const isInvalidMediaUploadError = (error: unknown): boolean =>
  messageOf(error).endsWith(INVALID_MEDIA_UPLOAD_ERROR_CODE);
