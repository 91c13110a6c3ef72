import type { ServerNotification } from "#shared/notifications/server-notification.ts";
import { notificationDisplayName } from "#shared/notifications/texts.ts";

/** Who a notice comes from, as the cloud names them. An id is no name. */
export function notificationSourceText(item: ServerNotification): string {
  const { source_label: given, target, payload } = item;
  const label = notificationDisplayName(given);
  const ids = [
    item.agent_id,
    item.device_sn,
    item.session_id,
    target?.agent_id,
    target?.device_sn,
    target?.session_id,
    target?.connector_id,
    payload?.package_id,
    payload?.template_id,
    payload?.skill_id,
    payload?.local_agent_id,
  ];
  return ids.includes(given?.trim()) ? "" : label;
}
