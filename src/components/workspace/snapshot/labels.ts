import { t } from "#src/i18n/snapshot.ts";
import { dateText } from "#src/utils/formats.ts";
import { sizeText } from "#src/utils/size-text.ts";
import { startOfDay } from "#src/utils/start-of-day.ts";

const MINUTE = 60_000;
const UNITS = ["B", "KB", "MB", "GB", "TB", "PB"] as const;
const TYPES = ["auto", "manual", "first", "pre-restore"] as const;

const clockOf = (date: Date) =>
  [date.getHours(), date.getMinutes()].map((part) => String(part).padStart(2, "0")).join(":");

/** When it was, as told now. `takenAt` is in seconds. */
export function formatSnapshotTime(takenAt: number, now = Date.now()): string {
  if (!Number.isFinite(takenAt) || takenAt <= 0) return "-";
  const at = takenAt * 1000;
  const minutes = Math.floor((now - at) / MINUTE);
  const date = new Date(at);
  const time = clockOf(date);
  if (now >= at && minutes < 1) return t("snapshot:fmt.justNow");
  if (now >= at && minutes < 60) return t("snapshot:fmt.minutesAgo", { n: minutes });
  if (at >= startOfDay(now)) return t("snapshot:fmt.today", { time });
  if (at >= startOfDay(now, -1)) return t("snapshot:fmt.yesterday", { time });
  const isThisYear = date.getFullYear() === new Date(now).getFullYear();
  const day = dateText(date, { day: "numeric", month: "short", ...(!isThisYear && { year: "numeric" }) });
  return t("snapshot:fmt.monthDay", { date: day, time });
}

/** Under which heading it stands in a list, and what is left to say below that. */
export function snapshotDay(takenAt: number, now = Date.now()): { heading: string; label: string } {
  const date = new Date(takenAt * 1000);
  const today = startOfDay(now);
  if (date.getTime() >= today) return { heading: t("snapshot:card.today"), label: clockOf(date) };
  if (date.getTime() >= startOfDay(today, -1)) return { heading: t("snapshot:card.yesterday"), label: clockOf(date) };
  const isThisYear = date.getFullYear() === new Date(now).getFullYear();
  const words = (options: Intl.DateTimeFormatOptions) => dateText(date, options);
  return {
    heading: words({ month: "long", ...(!isThisYear && { year: "numeric" }) }),
    label: words({ day: "numeric", month: "short", hour: "2-digit", minute: "2-digit", hourCycle: "h23" }),
  };
}

export function formatSnapshotBytes(bytes: number): string {
  if (bytes === -1) return t("snapshot:fmt.calculating");
  if (!Number.isFinite(bytes) || bytes < 0) return "-";
  if (bytes === 0) return sizeText(0, 0, "B");
  const unit = Math.min(Math.floor(Math.log(bytes) / Math.log(1024)), UNITS.length - 1);
  const value = bytes / 1024 ** unit;
  return sizeText(value, unit === 0 || value >= 100 ? 0 : 1, UNITS[unit]!);
}

export const snapshotTypeLabel = (type: string): string =>
  t(`snapshot:type.${TYPES.find((one) => one === type) ?? "auto"}`);
