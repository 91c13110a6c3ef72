import { isDiskFull } from "#shared/disk-full.ts";
import { t } from "#src/i18n/meeting.ts";

/** By the name of the failure. */
export const isMicrophoneRefused = (name: string): boolean => name === "NotAllowedError" || name === "SecurityError";

/** For the user, why no recording begins. */
export function microphoneStartError(failure: unknown, fallback: string): string {
  const { name = "", message = "" } = failure instanceof Error ? failure : {};
  if (name === "NotFoundError") return t("meeting:microphoneDeviceNotFound");
  if (isMicrophoneRefused(name)) return t("meeting:microphonePermissionDenied");
  if (isDiskFull(failure)) return t("meeting:diskFull");
  return name === "Error" && message.trim() ? message : fallback;
}
