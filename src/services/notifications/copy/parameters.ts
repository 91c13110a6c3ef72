import { notificationDisplayName } from "#shared/notifications/texts.ts";
import { isRecord } from "#shared/readers.ts";
import {
  CALENDAR_SOURCE_KEYS,
  getTemplateDefinition,
  NOTIFICATION_TEMPLATE_PARAM_CONTRACT,
  type Parameters,
} from "./catalogue.ts";
import { translated, type Translator } from "./translate.ts";
import { dateText } from "#src/utils/formats.ts";
import { momentText } from "#src/utils/moment-text.ts";

const CALENDAR = "notification.calendar.reminder";
const defaults = "notifications.templates.defaults";
const DEFAULT_WORDS: Readonly<Record<string, string>> = {
  device_name: `${defaults}.device`,
  connector_name: `${defaults}.connector`,
  name: `${defaults}.item`,
  display_name: `${defaults}.item`,
  version: `${defaults}.latestVersion`,
};

function safeNumber(value: unknown): number | undefined {
  const number = typeof value === "string" && value.trim() !== "" ? Number(value) : value;
  return typeof number === "number" && Number.isFinite(number) ? number : undefined;
}

/** The time of a moment as the user writes it, without the day when it is today. */
export const timeText = (time: number, now = new Date()): string =>
  new Date(time).toDateString() === now.toDateString() ? dateText(time, { timeStyle: "short" }) : momentText(time);

/** Of what the cloud sent, only what a template knows and what may be shown to anybody. */
export function sanitizeParams(templateKey: string, raw: unknown, t: Translator): Parameters {
  const definition = getTemplateDefinition(templateKey);
  if (!definition) return {};
  const given = isRecord(raw) ? raw : {};
  const params: Record<string, string | number> = {};
  const put = (name: string, text: string) => {
    if (text) params[name] = text;
  };
  for (const name of definition.params) {
    const rule = NOTIFICATION_TEMPLATE_PARAM_CONTRACT[name];
    if (name === "summary" || !rule) continue;
    const value = Object.hasOwn(given, name) ? given[name] : undefined;
    if (rule.type === "number") {
      const number = safeNumber(value);
      if (number === undefined || (rule.integer && !Number.isInteger(number))) continue;
      if (number < (rule.min ?? -Infinity) || number > (rule.max ?? Infinity)) continue;
      params[name] = number;
      if (name === "offset_minutes") params["count"] = number;
      continue;
    }
    const text = notificationDisplayName(value, rule.maxLength);
    if (name === "source" && templateKey === CALENDAR) {
      const code = text.toLowerCase();
      const key = Object.hasOwn(CALENDAR_SOURCE_KEYS, code) ? CALENDAR_SOURCE_KEYS[code] : undefined;
      if (code) put(name, translated(t, key ?? "notifications.templates.calendarSources.fallback"));
    } else if (text) {
      const moment = name === "period_end" ? Date.parse(text) : NaN;
      params[name] = Number.isNaN(moment) ? text : momentText(moment);
    } else if (!definition.disableParamDefaults) {
      const key = name === "title" && templateKey === CALENDAR ? `${defaults}.calendarEvent` : DEFAULT_WORDS[name];
      if (key) put(name, translated(t, key));
    }
  }
  return params;
}
