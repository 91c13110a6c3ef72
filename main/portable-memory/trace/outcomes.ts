import type { SyncStage } from "#shared/memory/sync.ts";
import type { ShareResponse } from "./device-share.ts";

/** How one step of a run ended. */
export type Outcome = {
  op: string;
  status?: number;
  error?: string;
  /** Something that is there already, or gone already, is fine. */
  existsOk?: boolean;
  stage?: SyncStage;
};
export type Verdict = {
  kind: "ok" | "credential" | "fatal" | "retryable";
  failedOp?: string;
  detail?: string;
  stage?: SyncStage;
};

export const outcomeOf = (op: string, { status, error }: ShareResponse, more: Partial<Outcome> = {}): Outcome => ({
  op,
  ...(status !== undefined && { status }),
  ...(error !== undefined && { error }),
  ...more,
});

function verdictOf({ op, status, error, existsOk, stage }: Outcome): Verdict | undefined {
  const told = { failedOp: op, detail: error ?? `HTTP ${status}`, ...(stage && { stage }) };
  if (error !== undefined && status === undefined) {
    const isLost = error === "network-unavailable";
    return { kind: isLost ? "retryable" : "fatal", ...told };
  }
  if (status === undefined) return { kind: "retryable", ...told, detail: "network error" };
  if (status === 401 || status === 403) return { kind: "credential", ...told };
  if (existsOk && (status === 404 || status === 405)) return undefined;
  if (status === 423 || status === 507) return { kind: "fatal", ...told };
  if (status >= 500) return { kind: "retryable", ...told };
  return status >= 400 ? { kind: "fatal", ...told } : undefined;
}

/** The first step that failed decides. */
export function reduceOutcomes(outcomes: readonly Outcome[]): Verdict {
  for (const outcome of outcomes) {
    const verdict = verdictOf(outcome);
    if (verdict) return verdict;
  }
  return { kind: "ok" };
}
