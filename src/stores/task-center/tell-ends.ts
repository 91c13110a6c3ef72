import { notificationDisplayName } from "#shared/notifications/texts.ts";
import { t } from "#src/i18n/notifications.ts";
import { showDesktopNotificationWithTimeout } from "../notifications/show.ts";
import type { CenterTask } from "./records.ts";

/** What the device has done with its files by itself ends with a notice, as a transfer does. */
export async function tellEnd({ id, deviceSn, title, status, updatedAt }: CenterTask): Promise<void> {
  const end = status === "completed" ? "completed" : "failed";
  const kind = `transfer.task.${end}`;
  await showDesktopNotificationWithTimeout({
    eventId: ["transfer", deviceSn, id, "task", end, updatedAt].join(":").replace(/[^\w.:@-]/g, "-"),
    category: "system",
    kind,
    severity: end === "completed" ? "result" : "warning",
    title: t(`notifications:transfer.${end}.task`),
    body: notificationDisplayName(title) || t("notifications:transfer.unnamed"),
    preference: { category: "system", channel: "push", kind },
  });
}
