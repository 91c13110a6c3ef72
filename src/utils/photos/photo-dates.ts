import { getCurrentResolvedLanguage } from "#src/i18n/index.ts";
import { t } from "#src/i18n/content.ts";
import { dateText } from "../formats.ts";
import { type Day, partsOf } from "./capture-time.ts";

const formatted = ({ y, m, d }: ReturnType<typeof partsOf>, options: Intl.DateTimeFormatOptions): string =>
  dateText(new Date(y, m - 1, d || 1), options);

const two = (value: number) => String(value).padStart(2, "0");

/** Chinese, Japanese and Korean texts take the number of a month, others its name. */
const hasNumbers = () => /^(zh|ja|ko)/.test(getCurrentResolvedLanguage());
const withMonth = (parts: ReturnType<typeof partsOf>, style: "long" | "short") => ({
  ...parts,
  month: hasNumbers() ? String(parts.m) : formatted(parts, { month: style }),
});

/** "Monday", or "Monday · 2011" where the year isn't this one. */
export function weekdayOf(day: Day, now = new Date()): string {
  const parts = partsOf(day);
  const weekday = formatted(parts, { weekday: "long" });
  return parts.y === now.getFullYear() ? weekday : `${weekday} · ${formatted(parts, { year: "numeric" })}`;
}
/** "August 17" or "August 2025"; what has no date has its own words. */
export function titleOf(day: Day): string {
  const parts = withMonth(partsOf(day), "long");
  if (day === 0) return t("content:photoAlbum.undated");
  return parts.d ? t("content:date.md", parts) : t("content:date.ym", parts);
}
/** "Aug 17, 2025", as it stands beside the track. */
export function fullDateOf(day: Day): string {
  const parts = partsOf(day);
  if (day === 0) return t("content:photoAlbum.undated");
  if (!parts.d) return t("content:date.ym", withMonth(parts, "long"));
  const exact = hasNumbers() ? { ...parts, month: two(parts.m), d: two(parts.d) } : withMonth(parts, "short");
  return t("content:date.ymd", exact);
}
