import { dateText } from "#src/utils/formats.ts";
import { dayText, momentText } from "#src/utils/moment-text.ts";
import { cloudNow } from "#src/utils/qcap/index.ts";
import { startOfDay } from "#src/utils/start-of-day.ts";

/** What isn't a time stands as it came. */
export const formatSecurityDateTime = (value: string): string =>
  Number.isNaN(Date.parse(value)) ? value : momentText(value);

/** Of today the time, else the day: nobody needs to know it more exactly. */
export function formatAccountSessionTime(value: string, now = Date.now()): string {
  const time = Date.parse(value);
  if (Number.isNaN(time)) return value;
  const isToday = startOfDay(time) === startOfDay(now);
  return isToday ? dateText(time, { timeStyle: "short" }) : dayText(time, now);
}

/** Devices tell the cloud now and then that they are in use. */
const NOW_MS = 5 * 60_000;
export const isActiveNow = (lastActiveAt = ""): boolean => cloudNow() - Date.parse(lastActiveAt) < NOW_MS;
