import { t } from "#src/i18n/index.ts";

const MINUTE = 60_000;

export function formatRelativeTime(ms: number | undefined, now = Date.now()): string {
  if (!ms || !Number.isFinite(ms)) return "";
  const minutes = Math.floor((now - ms) / MINUTE);
  if (minutes < 1) return t("chat:relativeTime.justNow");
  if (minutes < 60) return t("chat:relativeTime.minutesAgo", { n: minutes });
  const hours = Math.floor(minutes / 60);
  if (hours < 24) return t("chat:relativeTime.hoursAgo", { n: hours });
  return t("chat:relativeTime.daysAgo", { n: Math.floor(hours / 24) });
}
