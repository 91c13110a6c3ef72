import { i18n, uiLocale } from "#src/i18n/index.ts";
import { t } from "#src/i18n/content.ts";
import { type Day, partsOf } from "./capture-time.ts";

const formats = new Map<string, Intl.DateTimeFormat>();
function formatted({ y, m, d }: ReturnType<typeof partsOf>, options: Intl.DateTimeFormatOptions): string {
  const name = `${uiLocale()} ${Object.keys(options).join()} ${Object.values(options).join()}`;
  const format = formats.get(name) ?? new Intl.DateTimeFormat(uiLocale(), options);
  formats.set(name, format);
  return format.format(new Date(y, m - 1, d || 1));
}

const two = (value: number) => String(value).padStart(2, "0");

/** English has names for months, where other texts have their numbers. */
const withName = (parts: ReturnType<typeof partsOf>, style: "long" | "short") => ({
  ...parts,
  month: formatted(parts, { month: style }),
});

export const weekdayOf = (day: Day): string => formatted(partsOf(day), { weekday: "long" });
/** "August 17" or "August 2025"; what has no date has its own words. */
export function titleOf(day: Day): string {
  const parts = withName(partsOf(day), "long");
  if (day === 0) return t("content:photoAlbum.undated");
  return parts.d ? t("content:date.md", parts) : t("content:date.ym", parts);
}
/** "Aug 17, 2025", as it stands beside the track. */
export function fullDateOf(day: Day): string {
  const parts = withName(partsOf(day), "short");
  if (day === 0) return t("content:photoAlbum.undated");
  return parts.d
    ? t("content:date.ymd", { ...parts, m: two(parts.m), d: i18n.language === "en" ? parts.d : two(parts.d) })
    : t("content:date.ym", withName(partsOf(day), "long"));
}
export const yearOf = (day: Day): string => t("content:date.year", { y: partsOf(day).y });
