import { t } from "#src/i18n/meeting.ts";
import { desktop } from "#src/utils/desktop.ts";
import type { Notice } from "#src/utils/notices.ts";

/** On a Mac only its settings let the application hear again; elsewhere there is nothing to open. */
export function microphoneSettings(): Notice["action"] {
  const host = desktop();
  const open = host?.platform === "darwin" ? host.microphone?.openSystemSettings : undefined;
  return open && { label: t("meeting:openMicrophoneSettings"), onClick: () => void open().catch(() => {}) };
}
