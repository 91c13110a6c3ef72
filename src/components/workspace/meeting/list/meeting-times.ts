import { uiLocale } from "#src/i18n/index.ts";
import { dateText } from "#src/utils/formats.ts";
import { momentText } from "#src/utils/moment-text.ts";
import { unitText } from "#src/utils/unit-text.ts";

export const clockTime = (at: number): string => dateText(at, { timeStyle: "short" });

export const dateAndTime = (at: number): string => (Number.isNaN(at) ? "" : momentText(at));

/** A day as a heading; the year stands with it once it isn't this one. */
export function dayOf(at: number, now = Date.now()) {
  const isThisYear = new Date(at).getFullYear() === new Date(now).getFullYear();
  return {
    key: new Date(at).toDateString(),
    date: dateText(at, { month: "long", day: "numeric", ...(!isThisYear && { year: "numeric" }) }),
    weekday: dateText(at, { weekday: "short" }),
  };
}

/** In minutes, as one says how long a meeting was. */
export function lengthOf(ms: number): string {
  const minutes = Math.round(ms / 60_000);
  if (minutes < 1) return unitText(Math.max(1, Math.round(ms / 1000)), "second");
  const hours = Math.floor(minutes / 60);
  const rest = minutes % 60;
  const parts = [hours ? unitText(hours, "hour") : "", rest || !hours ? unitText(rest, "minute") : ""];
  return parts.filter(Boolean).join(/^(?:ja|zh-CN)/.test(uiLocale()) ? "" : " ");
}
