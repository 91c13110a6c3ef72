import { t } from "#src/i18n/apps.ts";
import type { AppVersionRestore } from "#src/services/local-server/domains/app-records.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";

const GROUPS = {
  out_of_memory: "retryLater",
  disk_full: "retryLater",
  queue_full: "retryLater",
  build_timeout: "retryLater",
  compile_failed: "notRestorable",
  contract_violation: "notRestorable",
  source_missing: "notRestorable",
  app_changed: "refresh",
  app_gone: "refresh",
  start_failed: "startFailed",
  health_check_failed: "startFailed",
  publish_failed: "other",
} as const;
const REASONS: Readonly<Partial<Record<string, "memory" | "disk" | "busy" | "time" | "publish">>> = {
  out_of_memory: "memory",
  disk_full: "disk",
  queue_full: "busy",
  build_timeout: "time",
  publish_failed: "publish",
};

export const restoreFailureGroup = (kind: string): (typeof GROUPS)[keyof typeof GROUPS] | undefined =>
  Object.hasOwn(GROUPS, kind) ? GROUPS[kind as keyof typeof GROUPS] : undefined;

/** What the device does just now. */
export function restoreProgressText(restore: AppVersionRestore): string {
  const { state, build_state, queue_position: ahead, mem_available_bytes, mem_need_bytes } = restore;
  const { attempt, max_attempts: max } = restore;
  const queued = () =>
    ahead > 0 ? t("apps:versions.restore.progress.queuedAhead", { ahead }) : t("apps:versions.restore.progress.queued");
  if (state === "queued") return queued();
  if (state === "preparing") return t("apps:versions.restore.progress.preparing");
  if (state === "publishing") return t("apps:versions.restore.progress.publishing");
  if (state !== "building") return t("apps:versions.restore.progress.building");
  if (build_state === "queued") return queued();
  if (build_state === "waiting_memory")
    return mem_available_bytes > 0 && mem_need_bytes > 0
      ? t("apps:versions.restore.progress.waitingMemoryDetailed", {
          available: formatBytes(mem_available_bytes),
          need: formatBytes(mem_need_bytes),
        })
      : t("apps:versions.restore.progress.waitingMemory");
  if (build_state === "probing") return t("apps:versions.restore.progress.probing");
  if (build_state === "retry_wait")
    return attempt > 0 && max > 0
      ? t("apps:versions.restore.progress.retryWaitAttempt", { attempt, max })
      : t("apps:versions.restore.progress.retryWait");
  return max > 1 && attempt > 1
    ? t("apps:versions.restore.progress.buildingAttempt", { attempt, max })
    : t("apps:versions.restore.progress.building");
}

/** How it ended. What isn't known is told as unknown. */
export function restoreOutcomeText(restore: AppVersionRestore, { time, name }: { time: string; name: string }): string {
  const { state, failure_kind: kind, cleanup_failed } = restore;
  const unknown = () => t("apps:versions.restore.outcomeUnknown", { name });
  if (state === "outcome_unknown" || kind === "outcome_unknown" || cleanup_failed) return unknown();
  if (state === "succeeded") return t("apps:versions.restore.done", { time, name });
  if (state === "interrupted" || kind === "interrupted") return t("apps:versions.restore.interrupted");
  const word = REASONS[kind];
  const reason = word && t(`apps:versions.restore.reason.${word}`);
  switch (restoreFailureGroup(kind)) {
    case "retryLater":
      return reason ? t("apps:versions.restore.fail.retryLater", { reason }) : unknown();
    case "notRestorable":
      return kind === "compile_failed"
        ? t("apps:versions.restore.fail.compileFailed")
        : t("apps:versions.restore.fail.contractViolation");
    case "refresh":
      return t("apps:versions.restore.fail.refresh", { name });
    case "startFailed":
      return t("apps:versions.restore.startFailed", { name });
    case "other":
      return reason ? t("apps:versions.restore.fail.other", { reason }) : unknown();
    default:
      return unknown();
  }
}

/** All that helps somebody who looks into it, to be copied whole. */
export function restoreDetailsText(restore: AppVersionRestore, summary: string): string {
  const { diagnostic, log, failure_kind, restored_version_id, restored_commit } = restore;
  const within = (id: string) => (id ? ` (${id})` : "");
  return [
    summary,
    "",
    `restore_id: ${restore.restore_id}`,
    `app: ${restore.app_name}`,
    `target: ${restore.target_commit}${within(restore.target_version_id)}`,
    `state: ${restore.state}${failure_kind && ` / ${failure_kind}`}`,
    ...(restored_version_id || restored_commit ? [`restored: ${restored_commit}${within(restored_version_id)}`] : []),
    ...(restore.cleanup_failed ? ["cleanup_failed: true"] : []),
    ...(diagnostic.trim() ? ["", `diagnostic: ${diagnostic.trim()}`] : []),
    ...(log.trim() ? ["", "--- log ---", log.trimEnd()] : []),
  ].join("\n");
}
