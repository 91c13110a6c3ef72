import type { TFunction } from "i18next";

const DAY_MS = 86_400_000;

/** When a template was changed, in days. */
export function editedAt(value: string, now: number, t: TFunction<"community">): string {
  const time = Date.parse(value);
  if (Number.isNaN(time)) return t("site.editedRecently");
  const days = Math.max(0, Math.floor((now - time) / DAY_MS));
  return days === 0 ? t("site.editedToday") : t("site.editedDaysAgo", { count: days });
}
