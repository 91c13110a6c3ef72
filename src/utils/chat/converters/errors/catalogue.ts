import type { RecoveryAction } from "../../timeline/records.ts";

type ErrorRule = {
  /** Worth another try as it is. */
  recoverable: boolean;
  /** The one action that the error card offers. */
  action?: RecoveryAction;
  /** Another try of the same message would be refused again, or would be held against the user. */
  neverRetry?: true;
};

const passing: ErrorRule = { recoverable: true };
const lasting: ErrorRule = { recoverable: false };
const barred: ErrorRule = { recoverable: false, neverRetry: true };
const needs = (action: RecoveryAction): ErrorRule => ({ recoverable: false, action });

/** Every error code that a device, its models or the cloud may answer a turn with. */
export const ERROR_CATALOG = {
  session_expired: needs("relogin"),
  device_not_bound: lasting,
  feature_forbidden: barred,
  account_deactivated: barred,
  platform_rate_limited: passing,
  security_check_failed: passing,
  service_unavailable: passing,
  cloud_model_not_authorized: needs("consent_cloud_ai"),
  subscription_suspended: lasting,
  account_closed: barred,
  account_abnormal: barred,
  provider_billing: lasting,
  user_credits_insufficient: needs("top_up"),
  provider_rate_limit: passing,
  provider_auth: needs("reconfigure_provider"),
  provider_forbidden: lasting,
  provider_policy_blocked: { ...needs("edit_input"), neverRetry: true },
  provider_model_not_found: needs("switch_model"),
  provider_endpoint_not_found: lasting,
  provider_bad_request: lasting,
  provider_client_error: lasting,
  provider_network_error: passing,
  provider_timeout: passing,
  provider_overloaded: passing,
  provider_bad_gateway: passing,
  provider_server_error: passing,
  provider_unavailable: passing,
  provider_conflict: passing,
  provider_error: lasting,
  context_overflow: needs("edit_input"),
  payload_too_large: needs("edit_input"),
  content_blocked: { ...needs("edit_input"), neverRetry: true },
  risk_restricted: barred,
  risk_rate_limited: barred,
  model_not_configured: needs("configure_model"),
  not_connected: lasting,
  empty_response: passing,
  backend_disconnect: passing,
  stream_read: passing,
  backend_unavailable: passing,
  profile_unloading: passing,
  document_processing_failed: passing,
  bad_request: needs("edit_input"),
  idempotency_key_reused: barred,
  idempotency_capacity: lasting,
  turn_admission_failed: lasting,
  agent_unavailable: lasting,
  auth_failed: lasting,
  turn_in_flight: lasting,
  steer_unavailable: lasting,
  mirror_attachment_overflow: passing,
} satisfies Record<string, ErrorRule>;
export type ChatErrorCode = keyof typeof ERROR_CATALOG;

export const USER_CREDITS_INSUFFICIENT_CODE = "user_credits_insufficient";

const ruleOf = (code: string): ErrorRule | undefined => (isKnownErrorCode(code) ? ERROR_CATALOG[code] : undefined);

export function normalizeErrorCode(code: unknown): string {
  return typeof code === "string" && code.length <= 128 ? code.trim().toLowerCase() : "";
}

export function isKnownErrorCode(code: string): code is ChatErrorCode {
  return Object.hasOwn(ERROR_CATALOG, code);
}

export function ctaKindForCode(code: string): RecoveryAction | undefined {
  return ruleOf(code)?.action;
}

/** "C": may be tried again as it is. "A": the user can mend it. "B": neither. The error's own word counts first. */
export function classifyErrorChannel(code: string, recoverable?: boolean): "A" | "B" | "C" {
  const rule = ruleOf(code);
  if (recoverable ?? rule?.recoverable) return "C";
  return rule?.action ? "A" : "B";
}

/** While the device tries again by itself, no advice to do so is shown. */
export function errorCopyCode(code: string, willRetry: boolean): ChatErrorCode | "retrying" {
  if (willRetry) return "retrying";
  return isKnownErrorCode(code) ? code : "provider_error";
}

/** Only errors that the catalogue knows have something to say on a card. */
export function rendersAsProviderError(code: string): boolean {
  return isKnownErrorCode(code);
}

const OTHER_MODEL_FAILURES: ReadonlySet<string> = new Set(["context_overflow", "empty_response", "stream_read"]);

/** The failure lies between the device and the model, not with account, device or message. */
export function isModelLayerCode(code: string): boolean {
  return isProviderErrorCode(code) || OTHER_MODEL_FAILURES.has(code);
}

export function deniesRetryEntry(code: string): boolean {
  return ruleOf(code)?.neverRetry ?? false;
}

export const PROVIDER_ERROR_CODES = Object.keys(ERROR_CATALOG).filter((code): code is ChatErrorCode =>
  code.startsWith("provider_"),
);

export function isProviderErrorCode(code: string): code is ChatErrorCode {
  return isKnownErrorCode(code) && code.startsWith("provider_");
}
