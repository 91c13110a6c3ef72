import type { TFunction } from "i18next";

/** Days of the week as a list of numbers and ranges; Sunday is 0 and 7. Undefined for all other forms. */
function weekdaysOf(field: string): number[] | undefined {
  const days = new Set<number>();
  for (const part of field.split(",")) {
    const [, from, to = from] = /^\s*([0-7])(?:-([0-7]))?\s*$/.exec(part) ?? [];
    if (from === undefined || Number(to) < Number(from)) return undefined;
    for (let day = Number(from); day <= Number(to); day++) days.add(day % 7);
  }
  return [...days].toSorted((one, other) => one - other);
}

const EVERY = /^every\s+(\d+(?:\.\d+)?)\s*([mh])$/i;
const dayName = (locale: string, day: number) =>
  // The fourth of January 1970 was a Sunday.
  new Intl.DateTimeFormat(locale, { weekday: "long", timeZone: "UTC" }).format((3 + day) * 86_400_000);

/** How often something happens, in a few words; empty for what happens once and for rules that need more words. */
export function formatScheduleFrequency(schedule: string, t: TFunction<"schedule">, locale: string): string {
  const [, amount = "0", unit = "m"] = EVERY.exec(schedule.trim()) ?? [];
  const minutes = Number(amount) * (/h/i.test(unit) ? 60 : 1);
  if (minutes === 1) return t("frequency.minute");
  if (minutes === 60) return t("frequency.hour");
  if (minutes > 0 && minutes % 60 === 0) return t("frequency.hours", { number: minutes / 60 });
  if (minutes > 0) return t("frequency.minutes", { number: minutes });

  const [minute = "", hour = "", date, month, weekdays = "", ...rest] = schedule.trim().split(/\s+/);
  if (rest.length > 0 || date !== "*" || month !== "*" || ![minute, hour].every((part) => /^\d+$/.test(part)))
    return "";
  const days = weekdays === "*" ? [0, 1, 2, 3, 4, 5, 6] : weekdaysOf(weekdays);
  if (!days) return "";
  if (days.length === 7) return t("frequency.daily");
  if (days.join("") === "12345") return t("frequency.weekdays");
  if (days.join("") === "06") return t("frequency.weekends");
  return t("frequency.weekly", { days: new Intl.ListFormat(locale).format(days.map((day) => dayName(locale, day))) });
}
