import type { PageNotification } from "#shared/notifications/notice.ts";
import { withinTime } from "#shared/within-time.ts";
import { desktop } from "#src/utils/desktop.ts";
import { sessionNumber } from "#src/utils/session/index.ts";

const ANSWER_MS = 10_000;

/** Whether the system has shown it. A host that doesn't answer hasn't. */
export async function showDesktopNotificationWithTimeout(
  notice: Omit<PageNotification, "sessionEpoch">,
): Promise<boolean> {
  const shown = desktop()?.notifications?.show?.({ ...notice, sessionEpoch: sessionNumber() });
  if (!shown) return false;
  return withinTime(ANSWER_MS, shown, () => new Error("the host doesn't answer")).catch((error: unknown) => {
    console.warn("[desktop-notifications] native delivery failed; durable feed will retry:", error);
    return false;
  });
}
