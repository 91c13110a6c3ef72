import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/apps.ts";
import { failureReason } from "#src/services/local-server/index.ts";
import type { DeleteResult } from "#src/stores/device-apps/change-app.ts";

/** Nobody hears of an app whose device has been left. */
export function tellDeleted(result: DeleteResult, name: string, isInBin = false): void {
  if (result.result === "deleted") notify.success(t(`apps:delete.${isInBin ? "recycled" : "deleted"}`, { name }));
  else if (result.result === "unknown") notify.info(t("apps:delete.unknown"));
  else if (result.result === "failed") notify.error(t("apps:delete.failed", { message: failureReason(result.error) }));
}
