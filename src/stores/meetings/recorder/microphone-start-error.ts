import { isDiskFull } from "#shared/disk-full.ts";
import { t } from "#src/i18n/meeting.ts";

/** The system doesn't let the application hear. */
export const isMicrophoneRefused = (failure: unknown): boolean =>
  failure instanceof Error && (failure.name === "NotAllowedError" || failure.name === "SecurityError");

/** For the user, why no recording begins. */
export function microphoneStartError(failure: unknown, fallback: string): string {
  const { name = "", message = "" } = failure instanceof Error ? failure : {};
  if (name === "NotFoundError") return t("meeting:microphoneDeviceNotFound");
  if (isMicrophoneRefused(failure)) return t("meeting:microphonePermissionDenied");
  if (isDiskFull(failure)) return t("meeting:diskFull");
  return name === "Error" && message.trim() ? message : fallback;
}
