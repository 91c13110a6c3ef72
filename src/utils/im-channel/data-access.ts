import { t } from "#src/i18n/imChannel.ts";
import type { IMChannel } from "./channel.ts";
import { isKnownChannelFailureClass, isKnownDataAccessRetryMode, verdictSentence } from "./failure-classes.ts";

const IN_FLIGHT: readonly unknown[] = ["binding", "preparing", "pending", "pending_result"];
export const isDataAccessInFlight = (status: unknown): boolean => IN_FLIGHT.includes(status);

const UNIFIED: Readonly<Record<string, string>> = {
  active: "on",
  expired: "expired",
  not_connected: "none",
  error: "error",
  revoked: "error",
  external_blocked: "error",
};

/** How far an agent is with reading what its owner has there. */
export function dataAccessFlowStatus(channel: IMChannel | undefined, fallback = "none"): string {
  const status = channel?.data_access_status;
  const unified = channel?.kind === "feishu" ? channel.unified_state : undefined;
  if (!unified) return status || fallback || "none";
  if (Object.hasOwn(UNIFIED, unified)) return UNIFIED[unified] ?? "none";
  return isDataAccessInFlight(status) ? String(status) : "pending";
}

const STEPS = {
  install_node: "node",
  install_cli: "cli",
  install_skills: "skills",
  verify: "verify",
  bind: "bind",
  oauth: "oauth",
} as const;
export const prepareStepKey = (step: string | undefined): (typeof STEPS)[keyof typeof STEPS] | "detect" =>
  step !== undefined && Object.hasOwn(STEPS, step) ? STEPS[step as keyof typeof STEPS] : "detect";

const CODES = {
  login_denied: "denied",
  login_invalidated: "expired",
  login_timeout: "expired",
  credentials_unreachable: "expired",
  disconnected: "expired",
  approval_state_changed: "expired",
  network_timeout: "network",
  oauth_network_timeout: "network",
  missing_scope: "scope",
  app_scope_missing: "scope",
  app_scope_not_granted: "scope",
  user_token_scope_missing: "scope",
  authorization_state_unavailable: "state",
  profile_env_failed: "environment",
  bind_failed: "environment",
  app_config_update_failed: "environment",
  login_start_failed: "check",
  login_complete_failed: "check",
  status_verify_failed: "check",
  app_scope_status_check_failed: "check",
  cli_contract_error: "check",
} as const;

export type DataAccessFailure = {
  message: string;
  /** Whether trying again is the thing to do, a possibility, or of no use. */
  retry: "primary" | "secondary" | "hidden";
  referenceId?: string | undefined;
};

type FailureRow = {
  errorCode?: string | undefined;
  errorClass?: string | undefined;
  errorRetry?: string | undefined;
  errorReferenceId?: string | undefined;
};

const warned = new Set<string>();

/** A sentence of ours for every failure, known or not. The device's own words can hold paths and output. */
export function presentDataAccessError(service: string, row: FailureRow): DataAccessFailure {
  const code = row.errorCode?.trim() ?? "";
  const failureClass = row.errorClass?.trim() ?? "";
  const mode = isKnownDataAccessRetryMode(row.errorRetry) ? row.errorRetry : undefined;
  const isKnown = isKnownChannelFailureClass(failureClass);
  const referenceId = row.errorReferenceId?.trim() || undefined;
  if (failureClass && !(isKnown && mode)) warnOnce(failureClass, row.errorRetry);
  const ownWords = Object.hasOwn(CODES, code) ? CODES[code as keyof typeof CODES] : undefined;
  const byClass = failureClass && !ownWords ? verdictSentence({ lastErrorClass: failureClass }, mode) : "";
  const message = byClass || t(`imChannel:dataAccess.failure.${ownWords ?? "unrecognized"}`, { service });
  if (mode === "no_retry") return { message, retry: "hidden", referenceId };
  return { message, retry: failureClass && !isKnown ? "secondary" : "primary", referenceId };
}

function warnOnce(failureClass: string, mode: string | undefined): void {
  const key = `${failureClass} ${mode ?? ""}`;
  if (warned.has(key)) return;
  warned.add(key);
  console.warn("[im-channel] a data access failure has unknown words", { failureClass, mode });
}
