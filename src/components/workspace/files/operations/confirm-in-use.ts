import type { Confirm } from "#src/components/ui/confirm/confirm.tsx";
import { t } from "#src/i18n/content.ts";
import { isInUse } from "#src/stores/task-center/in-use.ts";

/** Asks before a transfer loses its way. False when the user would rather wait. */
export async function confirmInUse(
  confirm: Confirm | null,
  deviceSn: string,
  paths: readonly string[],
  change: "rename" | "move",
): Promise<boolean> {
  if (!confirm || !isInUse(deviceSn, paths)) return true;
  return confirm({
    title: t(`content:inUse.${change}.title`),
    description: t("content:inUse.text"),
    confirmLabel: t(`content:inUse.${change}.action`),
    cancelLabel: t("content:inUse.wait"),
  });
}
