import { isProviderErrorCode, PROVIDER_ERROR_CODES, type ChatErrorCode } from "./catalogue.ts";

/** How much of a message is searched for signs of an error. */
export const MAX_ERROR_SCAN = 8192;

const CODE_OF_STATUS: Record<number, ChatErrorCode> = {
  400: "provider_bad_request",
  401: "provider_auth",
  402: "provider_billing",
  403: "provider_forbidden",
  404: "provider_endpoint_not_found",
  408: "provider_timeout",
  409: "provider_conflict",
  413: "payload_too_large",
  422: "provider_bad_request",
  423: "provider_unavailable",
  424: "provider_unavailable",
  425: "provider_unavailable",
  429: "provider_rate_limit",
  502: "provider_bad_gateway",
  503: "provider_overloaded",
  504: "provider_timeout",
  507: "provider_billing",
  529: "provider_overloaded",
};

export function providerErrorCodeForStatus(status: number): ChatErrorCode | undefined {
  if (!Number.isInteger(status) || status < 400 || status > 599) return undefined;
  return CODE_OF_STATUS[status] ?? (status < 500 ? "provider_client_error" : "provider_server_error");
}

/** The words by which model services name their errors; the first that occurs decides. */
const PROVIDER_TEXT_CODE_TO_CHAT_CODE: [RegExp, ChatErrorCode][] = [
  [/\b(insufficient_quota|insufficient_balance|billing_not_active|billing_hard_limit_reached)\b/, "provider_billing"],
  [/\b(context_length_exceeded|context_window_exceeded|prompt_too_long)\b/, "context_overflow"],
  [/\b(request_too_large|payload_too_large)\b/, "payload_too_large"],
  [/\b(rate_limit_exceeded|rate_limit_error|too_many_requests|resource_exhausted)\b/, "provider_rate_limit"],
  [/\b(invalid_api_key|incorrect_api_key|authentication_error|invalid_authentication)\b/, "provider_auth"],
  [/\b(content_policy_violation|content_filter|responsible_ai_policy_violation)\b/, "provider_policy_blocked"],
  [/\b(permission_denied|permission_error)\b/, "provider_forbidden"],
  [/\b(model_not_found|model_not_available|unknown_model)\b/, "provider_model_not_found"],
  [/\b(overloaded_error|engine_overloaded|server_overloaded|model_overloaded)\b/, "provider_overloaded"],
  [/\b(timeout_error|request_timeout|deadline_exceeded)\b/, "provider_timeout"],
  [/\b(api_connection_error|connection_error)\b/, "provider_network_error"],
  [/\b(invalid_request_error|invalid_argument)\b/, "provider_bad_request"],
  [/\b(internal_server_error|server_error)\b/, "provider_server_error"],
];

const FAILURE_WORD = /\b(error|fail|failed|failure|status|status_code|http|code)\b/;

/** Whether lower-case text reads as the report of an error rather than as talk about one. */
export function hasProviderErrorTextContext(text: string, strict = false): boolean {
  if (/^\s*error\s*[:：]/.test(text)) return true;
  if (!strict && /\berror code\b/.test(text)) return true;
  if (/error["']?\s*[:=]/.test(text)) return true;
  if (/\bstatus(_code)?[:=\s-]*[45]\d\d\b/.test(text)) return true;
  return text
    .split(/[\n\r\u2028\u2029]/)
    .some(
      (line) =>
        (/\bupstream\b/.test(line) && /\berror\b/.test(line)) ||
        (/\bprovider\b/.test(line) && FAILURE_WORD.test(line)) ||
        (/\bhttp\s*[45]\d\d/.test(line) && /\berror code\b/.test(line)),
    );
}

/** The chat error that free text reports. `strict` is for text that may as well be an ordinary answer. */
export function providerErrorCodeFromText(source: string | undefined, strict = false): ChatErrorCode | undefined {
  const text = source?.slice(0, MAX_ERROR_SCAN).toLowerCase() ?? "";
  const word = text.trim();
  if (word === "") return undefined;
  if (isProviderErrorCode(word)) return word;
  const reports = hasProviderErrorTextContext(text, strict);

  const known = PROVIDER_TEXT_CODE_TO_CHAT_CODE.find(([words]) => words.test(text));
  if (known && (!strict || reports || /^[a-z0-9_.-]+$/.test(word))) return known[1];
  if (!reports) return undefined;

  const status = /\b(?:http|status|status_code|error code)[:=\s-]*(\d{3})\b/.exec(text)?.[1];
  const ofStatus = status === undefined ? undefined : providerErrorCodeForStatus(Number(status));
  if (strict) return ofStatus;

  const named = text.match(/\bprovider_\w*/g)?.find((word) => word !== "provider_error_code");
  if (named && isProviderErrorCode(named)) return named;
  const words = new Set(text.match(/\w+/g));
  return PROVIDER_ERROR_CODES.find((code) => words.has(code)) ?? ofStatus;
}
