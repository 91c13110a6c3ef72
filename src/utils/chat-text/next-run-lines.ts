import { deviceTimezone, formatInstantInZone } from "../schedule/zones.ts";
import { mapOutsideFences } from "./code-ranges.ts";

const NEXT_RUN =
  /((?:下次执行(?:时间)?|next run(?: at)?)[*_]{0,2}\s{0,3}[:：]?[*_]{0,2}\s{0,3})(\d{4}-\d\d-\d\d)[ T](\d\d:\d\d:\d\d)(?:\.\d+)?\s?(?:UTC|Z)\b/gi;

/** Older agents name the next run of a task in UTC. Here it turns into the zone that people live in. */
export function localizeLegacyCronUtcText(content: string, timezone?: string): string {
  if (!/下次执行|next run/i.test(content) || !/(?:UTC|Z)\b/.test(content)) return content;
  const zone = timezone ?? deviceTimezone();
  return mapOutsideFences(content, (text) =>
    text.replace(NEXT_RUN, (line, label: string, date: string, time: string) => {
      const instant = Date.parse(`${date}T${time}Z`);
      const options = { seconds: true, withZone: true };
      return Number.isNaN(instant) ? line : label + formatInstantInZone(instant, zone, options);
    }),
  );
}
