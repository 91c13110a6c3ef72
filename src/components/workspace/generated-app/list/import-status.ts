import { isOneOf } from "#shared/readers.ts";
import { t } from "#src/i18n/apps.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import { formatRelativeTime } from "#src/utils/chat/converters/relative-time.ts";

type AppImportStatus = { successText?: string; failureText?: string };
type Imports = Pick<
  DeviceApp,
  "import_contract" | "last_import_success_at" | "last_import_result" | "last_import_error"
>;

const REASONS = ["source_unavailable", "auth_required", "invalid_data", "timeout"] as const;
const GOOD = new Set(["", "ok", "success", "succeeded", "unchanged"]);

/** How an app that brings in data by itself has fared. */
export function deriveAppImportStatus(app: Imports, now = Date.now()): AppImportStatus {
  if (app.import_contract !== true) return {};
  const succeeded = Date.parse(app.last_import_success_at);
  const result = app.last_import_result;
  const reason = t(`apps:import.reason.${isOneOf(REASONS, result) ? result : "unknown"}`);
  const detail = app.last_import_error;
  return {
    ...(succeeded > 0 && {
      successText: t("apps:import.lastSuccess", { time: formatRelativeTime(succeeded, now) }),
    }),
    ...(!GOOD.has(result) && {
      failureText: detail
        ? t("apps:import.lastFailureWithDetail", { reason, detail })
        : t("apps:import.lastFailure", { reason }),
    }),
  };
}
