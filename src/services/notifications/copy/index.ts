import type { ServerNotification } from "#shared/notifications/server-notification.ts";
import { getCurrentResolvedLanguage } from "#src/i18n/index.ts";
import { trackEvent } from "../../tracking/index.ts";
import {
  DEFAULT_NOTIFICATION_FALLBACK,
  getTemplateDefinition,
  type NotificationTemplateDefinition,
  type Parameters,
  REQUIRED_TEMPLATE_PARAMS,
} from "./catalogue.ts";
import { inOneText } from "#src/utils/sentences.ts";
import { sanitizeParams, timeText } from "./parameters.ts";
import { englishTranslator, ownTranslator, translated, type Translator } from "./translate.ts";

export type NotificationCopy = { title: string; body: string };

const MAX_FALLBACK_REPORTS = 50;
const reported = new Set<string>();

/** Tells the makers of a text that is missing, each one once. */
function reportTranslationIssue(templateKey: string, reason: "template" | "title" | "params" | "body"): void {
  const locale = getCurrentResolvedLanguage();
  const properties = { template_key: getTemplateDefinition(templateKey) ? templateKey : "unknown", locale, reason };
  const signature = Object.values(properties).join(":");
  if (reported.has(signature) || reported.size >= MAX_FALLBACK_REPORTS) return;
  reported.add(signature);
  trackEvent("notifications", "localization_fallback", properties);
  console.warn("[notifications] localization fallback", properties);
}

const isFilled = (value: unknown) => typeof value === "number" || (typeof value === "string" && value.trim() !== "");

function selectBodyKey(definition: NotificationTemplateDefinition, params: Parameters, defaultBodyKey: string): string {
  const { bodyNeeds, fallbackBodyKey } = definition;
  return bodyNeeds && fallbackBodyKey && !isFilled(params[bodyNeeds]) ? fallbackBodyKey : defaultBodyKey;
}

/** Our own words for a notice. Whatever the cloud has sent, there are some. */
export function resolveNotificationTemplate(
  templateKey: string,
  templateParams: unknown,
  t: Translator = ownTranslator,
): NotificationCopy {
  const fallback = {
    title: translated(t, "notifications.templates.fallbackTitle") || DEFAULT_NOTIFICATION_FALLBACK.title,
    body: translated(t, "notifications.templates.fallbackBody") || DEFAULT_NOTIFICATION_FALLBACK.body,
  };
  const definition = getTemplateDefinition(templateKey);
  if (!definition) {
    reportTranslationIssue(templateKey, "template");
    return fallback;
  }
  const params = sanitizeParams(templateKey, templateParams, t);
  const hasFailed = templateKey === "notification.agent.taskDone" && Number(params["failed"]) > 0;
  const titleKey = hasFailed ? "notifications.desktop.taskFailed" : definition.titleKey;
  const defaultBodyKey = hasFailed ? "notifications.templates.agentTaskFailedBody" : definition.bodyKey;
  const { renderParams = (same: Parameters) => same, requiredBodyParams = [] } = definition;
  const bodyIn = (translator: Translator, given: Parameters) => {
    const key = hasFailed ? defaultBodyKey : selectBodyKey(definition, given, defaultBodyKey);
    return translated(translator, key, renderParams(given));
  };
  const has = (given: Parameters, names: readonly string[]) => names.every((name) => given[name] !== undefined);

  const title = translated(t, titleKey, params);
  const isComplete = has(params, [...(REQUIRED_TEMPLATE_PARAMS[templateKey] ?? []), ...requiredBodyParams]);
  const body = isComplete ? bodyIn(t, params) : "";
  if (!title) reportTranslationIssue(templateKey, "title");
  if (!isComplete) reportTranslationIssue(templateKey, "params");
  else if (!body) reportTranslationIssue(templateKey, "body");
  const own = definition.beginsWithTitle ? params["title"] : undefined;
  if (title && isFilled(own)) return { title: String(own), body: title };
  if (title && body) return { title, body };

  const english = sanitizeParams(templateKey, templateParams, englishTranslator);
  return {
    title: title || translated(englishTranslator, titleKey, english) || fallback.title,
    body: body || (has(english, requiredBodyParams) ? bodyIn(englishTranslator, english) : "") || fallback.body,
  };
}

export function localizedNotificationCopy(notification: ServerNotification, t?: Translator): NotificationCopy {
  const { kind, template_key: key = "", template_params: params, payload } = notification;
  const copy = resolveNotificationTemplate(key, params, t);
  if (kind !== "camera.semantic_event") return copy;
  const occurredAt = Date.parse(payload?.occurred_at ?? "");
  const say = (name: string, values?: Record<string, unknown>) =>
    translated(t ?? ownTranslator, name, values) || translated(englishTranslator, name, values);
  const time = Number.isNaN(occurredAt) ? say("notifications.camera.unknown") : timeText(occurredAt);
  const seen = say(payload?.delayed ? "notifications.camera.delayed" : "notifications.camera.occurred", { time });
  return { ...copy, body: inOneText(copy.body, seen) };
}

/** The same for the list behind the bell, where it may be read days later: "In 1 hour" is true only once. */
export function listedNotificationCopy(notification: ServerNotification): NotificationCopy {
  const { template_key: key = "", template_params: given, created_at: created = "" } = notification;
  const copy = localizedNotificationCopy(notification);
  if (key !== "notification.calendar.reminder") return copy;
  const { offset_minutes: minutes, source } = sanitizeParams(key, given, ownTranslator);
  const begins = Date.parse(created) + Number(minutes) * 60_000;
  if (Number.isNaN(begins)) return copy;
  return { ...copy, body: [timeText(begins), ...(source === undefined ? [] : [source])].join(" · ") };
}
