import type { ServerNotification } from "#shared/notifications/server-notification.ts";
import type { PageNotification } from "#shared/notifications/notice.ts";
import { localizedNotificationCopy } from "#src/services/notifications/copy/index.ts";

/** The cloud tells of some camera events for the record only. */
const shouldAlertCameraNotification = ({ kind, payload }: ServerNotification): boolean =>
  kind !== "camera.semantic_event" || payload?.alert !== false;

/** The user's switch that a notice depends on. */
export function desktopPushPreferenceKind({ kind, payload }: ServerNotification): string | undefined {
  if (kind === "agent.task.done" && payload?.raw_signal === "cron_summary") return "agent.cron";
  if (kind === "meeting.summary.done" || kind === "meeting.summary.failed") return "meeting.summary";
  return kind;
}

/** The host refuses a notice that names anything else. */
const ID = /^[\w.:@-]{1,512}$/;

/** Where the notice leads, as far as the cloud has said it whole. */
export function desktopTargetOf(notification: ServerNotification): Record<string, string> {
  const { id: notificationId, kind, target, payload, event_id: eventId } = notification;
  const agentId = target?.agent_id ?? notification.agent_id;
  const sessionId = target?.session_id ?? notification.session_id;
  const deviceSn = target?.device_sn ?? notification.device_sn;
  const cameraId = payload?.camera_id;
  const isOfCamera = target?.type === "connector.detail" && target.connector_id === "camera";
  if (kind === "camera.semantic_event" && isOfCamera && cameraId && eventId && deviceSn)
    return { type: "camera.event", cameraId, eventId, deviceSn, notificationId };
  if (target?.type === "agent.session" && agentId && sessionId && deviceSn) {
    // A scheduled task is known by its message, not by a turn.
    const turnId = desktopPushPreferenceKind(notification) === "agent.task.done" ? (payload?.turn_id ?? "") : "";
    return { type: "agent.session", agentId, sessionId, deviceSn, notificationId, ...(ID.test(turnId) && { turnId }) };
  }
  return { type: "notification-center", notificationId };
}

/** The notice as the system shows it; null when the cloud wants it in the list alone. The host checks every field. */
export function desktopSystemNotificationFromServer(
  notification: ServerNotification,
): Omit<PageNotification, "sessionEpoch"> | null {
  const { id, category, kind, severity, push_policy: policy } = notification;
  if (!shouldAlertCameraNotification(notification) || (policy !== "default" && policy !== "immediate")) return null;
  const preferenceKind = desktopPushPreferenceKind(notification);
  return {
    eventId: `server:${id}`,
    category,
    kind,
    severity,
    ...localizedNotificationCopy(notification),
    target: desktopTargetOf(notification),
    preference: { category, channel: "push", ...(preferenceKind && { kind: preferenceKind }) },
  } as Omit<PageNotification, "sessionEpoch">;
}
