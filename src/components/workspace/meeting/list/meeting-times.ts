import { dateText, numberText } from "#src/utils/formats.ts";
import { momentText } from "#src/utils/moment-text.ts";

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
  const unit = (value: number, name: string) => numberText(value, { style: "unit", unit: name, unitDisplay: "short" });
  if (minutes < 1) return unit(Math.max(1, Math.round(ms / 1000)), "second");
  const hours = Math.floor(minutes / 60);
  const rest = minutes % 60;
  return [hours ? unit(hours, "hour") : "", rest || !hours ? unit(rest, "minute") : ""].filter(Boolean).join(" ");
}
