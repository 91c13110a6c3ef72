import { isRecord } from "#shared/readers.ts";
import "#src/i18n/error.ts";
import { t } from "#src/i18n/snapshot.ts";
import { deviceFailureText } from "#src/services/local-server/index.ts";
import { classifySnapshotError } from "#src/stores/snapshots/outcome.ts";

const FULL: ReadonlySet<unknown> = new Set(["62028", "ENOSPC"]);
const filled = (value: unknown) => (typeof value === "string" && value.trim() !== "" ? value.trim() : undefined);

const isFull = (error: unknown, reason: string): boolean =>
  (isRecord(error) && ["code", "errorCode", "errorType"].some((name) => FULL.has(String(error[name])))) ||
  /(?:^|[\s:(])ENOSPC(?:$|[\s:)])/i.test(reason) ||
  /no space left on device/i.test(reason);

/** Why a snapshot couldn't be taken. Only what certainly means a full disk is told as one. */
export function getSnapshotCreateErrorReason(error: unknown): string {
  const said = isRecord(error) || error instanceof Error ? (error as Record<string, unknown>) : {};
  const reason = filled(error) ?? filled(said["errorMessage"]) ?? filled(said["message"]) ?? "";
  if (isFull(error, reason)) return t("error:file.noSpace");
  return reason || t("device:failure.unexplained");
}

/** What explains a failure below the words that tell of it. */
export function snapshotErrorDescription(error: unknown): string | undefined {
  const { category } = classifySnapshotError(error);
  if (category === "locked") return t("snapshot:lockedError");
  if (category === "busy") return t("snapshot:operationBusy");
  const reason = error instanceof Error ? error.message : "";
  if (isFull(error, reason)) return t("error:file.noSpace");
  return deviceFailureText(error);
}
