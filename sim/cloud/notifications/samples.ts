/** One notice of each kind that the cloud tells of by itself, without its id and time. */
export const samples: Readonly<Record<string, Record<string, unknown>>> = {
  "calendar.reminder": {
    category: "calendar",
    severity: "info",
    template_key: "notification.calendar.reminder",
    template_params: { title: "Dentist, Mia", offset_minutes: 60, source: "google" },
  },
  "meeting.summary.done": {
    category: "meeting",
    severity: "result",
    template_key: "notification.meeting.summary.done",
    template_params: { title: "School roof" },
  },
  "meeting.summary.failed": {
    category: "meeting",
    severity: "warning",
    template_key: "notification.meeting.summary.failed",
    template_params: {},
  },
  "camera.semantic_event": {
    category: "camera",
    severity: "info",
    template_key: "notification.camera.semanticEvent",
    template_params: { title: "Somebody is at the front door" },
    event_id: "evidence-1",
    target: { type: "connector.detail", connector_id: "camera" },
    payload: { camera_id: "front-door" },
  },
  "connector.expired": {
    category: "connector",
    severity: "warning",
    template_key: "notification.connector.expired",
    template_params: { connector_name: "Notion" },
  },
  "device.storage": {
    category: "device",
    severity: "warning",
    template_key: "notification.device.storage",
    template_params: { device_name: "Study", percent: 91 },
  },
  "device.update": {
    category: "device",
    severity: "info",
    template_key: "notification.device.update",
    template_params: { device_name: "Study", version: "2.4" },
  },
  "tolv.subscription.renewed": {
    category: "billing",
    severity: "info",
    template_key: "tolv.subscription.renewed",
    template_params: { period_end: "2027-01-14T10:00:00Z" },
    target: { type: "account.subscription", params: { object_id: "4711" } },
  },
  "tolv.subscription.credits_low": {
    category: "billing",
    severity: "warning",
    template_key: "tolv.subscription.credits_low",
    template_params: { remaining: 120 },
    target: { type: "account.credits" },
  },
  "tolv.payment.succeeded": {
    category: "billing",
    severity: "result",
    template_key: "tolv.payment.succeeded",
    template_params: {},
    target: { type: "account.order", params: { object_id: "ORDER_1" } },
  },
};
