import { unitText } from "#src/utils/unit-text.ts";

export type Parameters = Readonly<Record<string, string | number>>;

export type NotificationTemplateDefinition = {
  titleKey: string;
  bodyKey: string;
  /** What the texts may use, in this order. */
  params: readonly string[];
  /** The parameter without which `bodyKey` says nothing, and the body in its place. */
  bodyNeeds?: string;
  fallbackBodyKey?: string;
  /** Without them there is no body of its own. */
  requiredBodyParams?: readonly string[];
  /** The own words of what it tells come first, and what it is below them. */
  beginsWithTitle?: boolean;
  /** Nothing stands in for names that are missing. */
  disableParamDefaults?: boolean;
  /** What the body says with them, when not they themselves. */
  renderParams?: (params: Parameters) => Parameters;
};

const UNITS = [
  ["day", 1440],
  ["hour", 60],
  ["minute", 1],
] as const;

/** "15 minutes", "2 hours": in the greatest unit that tells it without a rest. */
function span(minutes: number): string {
  const [unit, size] = UNITS.find(([, one]) => minutes >= one && minutes % one === 0) ?? UNITS[2];
  return unitText(minutes / size, unit, "long");
}

const templates = "notifications.templates";
/** Title and body stand in one group of the texts. */
const entry = (group: string, more: Partial<NotificationTemplateDefinition> = {}): NotificationTemplateDefinition => ({
  titleKey: `${templates}.${group}.title`,
  bodyKey: `${templates}.${group}.body`,
  params: [],
  ...more,
});
/** The body names something; without that it has other words. */
const naming = (group: string, name: string, more: Partial<NotificationTemplateDefinition> = {}) =>
  entry(group, { params: [name], bodyNeeds: name, fallbackBodyKey: `${templates}.${group}.unnamed`, ...more });

const catalogue: Readonly<Record<string, NotificationTemplateDefinition>> = {
  "notification.agent.taskDone": naming("taskDone", "title", { params: ["title", "failed"] }),
  "notification.agent.cron": naming("cron", "title", { beginsWithTitle: true }),
  "notification.calendar.reminder": naming("calendar", "offset_minutes", {
    params: ["title", "offset_minutes", "source"],
    renderParams: ({ offset_minutes: minutes, source, ...others }) => ({
      ...others,
      ...(typeof minutes === "number" && { time: span(minutes) }),
      where: source === undefined ? "" : ` · ${source}`,
    }),
  }),
  "notification.meeting.summary.done": naming("summaryDone", "title"),
  "notification.meeting.summary.failed": naming("summaryFailed", "title"),
  "notification.camera.semanticEvent": naming("camera", "title"),
  "notification.connector.expired": entry("connectorExpired", { params: ["connector_name"] }),
  "notification.device.offline": entry("deviceOffline", { params: ["device_name"] }),
  "notification.device.storage": naming("deviceStorage", "percent", { params: ["device_name", "percent"] }),
  "notification.device.update": entry("deviceUpdate", { params: ["device_name", "version"] }),
  "notification.app.ready": entry("appReady", { params: ["display_name"] }),
  "notification.skill.installed": entry("skillInstalled", { params: ["name"] }),
  "tolv.subscription.renewed": naming("planRenewed", "period_end"),
  "tolv.subscription.expiring": naming("planExpiring", "period_end"),
  "tolv.subscription.expired": entry("planExpired"),
  "tolv.subscription.renewal_failed": entry("renewalFailed"),
  "tolv.subscription.credits_low": naming("creditsLow", "remaining"),
  "tolv.payment.succeeded": entry("paymentDone"),
  "tolv.payment.failed": entry("paymentFailed"),
  "tolv.payment.refunded": entry("paymentRefunded"),
};

export const getTemplateDefinition = (templateKey: string): NotificationTemplateDefinition | undefined =>
  Object.hasOwn(catalogue, templateKey) ? catalogue[templateKey] : undefined;

type Rule = { type: "number"; integer?: boolean; min?: number; max?: number } | { type?: never; maxLength: number };

/** What a parameter may be, whatever the cloud sends. One without a rule is shown nowhere. */
export const NOTIFICATION_TEMPLATE_PARAM_CONTRACT: Readonly<Record<string, Rule>> = {
  failed: { type: "number", integer: true, min: 0, max: 1_000_000 },
  offset_minutes: { type: "number", integer: true, min: 1, max: 40_320 },
  percent: { type: "number", min: 0, max: 100 },
  remaining: { type: "number", min: 0, max: 1_000_000_000 },
  // Whoever shows it cuts it where there is no more room.
  title: { maxLength: 200 },
  name: { maxLength: 40 },
  display_name: { maxLength: 40 },
  device_name: { maxLength: 40 },
  connector_name: { maxLength: 40 },
  version: { maxLength: 24 },
  source: { maxLength: 24 },
  period_end: { maxLength: 40 },
};

/** Must have survived before the body is shown. */
export const REQUIRED_TEMPLATE_PARAMS: Readonly<Record<string, readonly string[]>> = {
  "notification.calendar.reminder": ["title"],
};

const sources = `${templates}.calendarSources`;
export const CALENDAR_SOURCE_KEYS: Readonly<Record<string, string>> = {
  google: `${sources}.google`,
  outlook: `${sources}.outlook`,
  apple: `${sources}.apple`,
  feishu: `${sources}.feishu`,
  device: `${sources}.device`,
};

export const DEFAULT_NOTIFICATION_FALLBACK = { title: "News for you", body: "Open it to see more." };
