import type { t } from "#src/i18n/chat.ts";

const FAILED: ReadonlySet<string | undefined> = new Set(["failed", "error", "timeout"]);
const CANCELLED: ReadonlySet<string | undefined> = new Set(["interrupted", "cancelled", "aborted"]);

export type TaskOutcome = "completed" | "cancelled" | "failed";
export const outcomeOf = (status: string | undefined): TaskOutcome =>
  FAILED.has(status) ? "failed" : CANCELLED.has(status) ? "cancelled" : "completed";

export type DelegationOutcomes = Record<TaskOutcome, number>;

/** How the tasks of an ended batch went. What isn't known to have failed was done. */
export function countDelegationOutcomes(statuses: readonly (string | undefined)[]): DelegationOutcomes {
  const counts = { completed: 0, cancelled: 0, failed: 0 };
  for (const status of statuses) counts[outcomeOf(status)]++;
  return counts;
}

export function delegationOutcomeLabel(
  { completed, cancelled, failed }: DelegationOutcomes,
  translate: typeof t,
): string {
  if (cancelled + failed === 0) return translate("chat:delegation.allCompleted", { count: completed });
  return [
    completed > 0 && translate("chat:delegation.partCompleted", { count: completed }),
    cancelled > 0 && translate("chat:delegation.partCancelled", { count: cancelled }),
    failed > 0 && translate("chat:delegation.partFailed", { count: failed }),
  ]
    .filter(Boolean)
    .join(" · ");
}
