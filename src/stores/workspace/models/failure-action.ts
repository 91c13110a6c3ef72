import {
  ContractVersionMismatchError,
  httpStatusOf,
  isSessionDeadError,
  LocalServerError,
  LocalTransportError,
  ModelStateUnresolvedError,
} from "#src/services/local-server/index.ts";

/** What helps when the models couldn't be had. Only "retry" comes about by itself. */
export type ModelFailureAction = "none" | "retry" | "sign-in" | "upgrade" | "permissions" | "unsupported";

const BY_STATUS: Readonly<Record<number, ModelFailureAction>> = {
  400: "unsupported",
  401: "sign-in",
  403: "permissions",
  404: "unsupported",
  405: "unsupported",
  422: "unsupported",
  426: "upgrade",
};
const BY_VERDICT: Readonly<Record<string, ModelFailureAction>> = {
  no_retry: "unsupported",
  action_then_retry: "unsupported",
  retry_now: "retry",
};
const CATALOG_UNAVAILABLE = 91_011;

export function modelFailureAction(error: unknown): ModelFailureAction {
  if (error instanceof ModelStateUnresolvedError) return "retry";
  if (isSessionDeadError(error)) return "sign-in";
  if (error instanceof ContractVersionMismatchError) return "upgrade";
  const status = httpStatusOf(error) ?? 0;
  const answered =
    BY_STATUS[status] ??
    (error instanceof LocalServerError ? BY_VERDICT[error.failure?.lastErrorRetry ?? ""] : undefined);
  if (answered) return answered;
  if (status === 429 || status >= 500) return "retry";
  if (error instanceof LocalServerError) return error.code === CATALOG_UNAVAILABLE ? "retry" : "unsupported";
  if (error instanceof LocalTransportError)
    return ["invalid_response", "renderer_destroyed"].includes(error.transportCode) ? "unsupported" : "retry";
  return error instanceof Error && error.name === "AbortError" ? "retry" : "unsupported";
}
