import type { TFunction } from "i18next";
import { dateText } from "#src/utils/formats.ts";

const DAY = 86_400_000;
// Digits in the same order in every language of the interface.
const LOCALE = "zh-CN";
const inDigits = (time: number, ...parts: ("hour" | "minute" | "month" | "day")[]) =>
  dateText(time, { hourCycle: "h23", ...Object.fromEntries(parts.map((part) => [part, "2-digit"])) }, LOCALE);

/** When an artifact was made, as short as a column of a list allows. */
export function formatArtifactTime(createdAt: string, now: number, t: TFunction): string {
  const time = Date.parse(createdAt);
  if (Number.isNaN(time)) return "";
  if (new Date(time).toDateString() === new Date(now).toDateString()) return inDigits(time, "hour", "minute");
  const days = Math.floor((now - time) / DAY);
  // Yesterday evening is yesterday, also when it is less than a day ago.
  if (days === 0 || days === 1) return t("time.yesterday");
  return days > 1 && days < 7 ? t("time.daysAgo", { n: days }) : inDigits(time, "month", "day");
}
