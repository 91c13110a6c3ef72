import type { SyncResult } from "#shared/memory/sync.ts";

const WORDS = {
  "dav-disabled-by-user": "stopped",
  "cloud-dav-unavailable": "cloud",
  "dav-credential-unavailable": "unsupported",
  "daily-trace-conditions-required": "unsupported",
  "waiting-for-backup-device": "unreachable",
  "network-unavailable": "unreachable",
  "dav-credential-timeout": "unreachable",
  "peer-id-unavailable": "unreachable",
} as const;
const STATUSES: Record<number, "full" | "refused" | "unsupported"> = {
  401: "refused",
  403: "refused",
  404: "unsupported",
  405: "unsupported",
  423: "refused",
  501: "unsupported",
  507: "full",
};

/** Why the days aren't on the device, as the name of the text that says so. */
export function copyTrouble({ ok, error = "", stage, httpStatus }: SyncResult) {
  if (ok || error === "sync-cancelled") return undefined;
  if (Object.hasOwn(WORDS, error)) return WORDS[error as keyof typeof WORDS];
  const byStatus = httpStatus && STATUSES[httpStatus];
  if (byStatus) return byStatus;
  if (stage === "authorization") return "refused";
  return stage === "local" || stage === "export" || stage === "manifest" ? "local" : "other";
}
