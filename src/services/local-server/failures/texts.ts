import { t } from "#src/i18n/index.ts";
import { SessionBoundaryError } from "#src/utils/session/index.ts";
import {
  CloudForwardAuthError,
  CloudUnreachableError,
  ContractVersionMismatchError,
  DeviceUnboundError,
  LocalHttpError,
  LocalServerError,
  LocalTransportError,
} from "../errors.ts";
import { ACCESS_DENIED } from "../auth/exchange.ts";
import { isMissingRouteError } from "../missing-route.ts";
import { hasChangedNothing, isUnclear } from "../settled.ts";
import { isSessionDeadError, localTransportFailureKind } from "./kinds.ts";

/**
 * What the user reads when a call of the device has failed and the screen has no better word for it. Undefined for what
 * was given up on purpose: nothing is shown then.
 */
export function deviceFailureText(error: unknown, otherwise: "failed" | "unexplained" = "failed"): string | undefined {
  if (error instanceof SessionBoundaryError || (error instanceof Error && error.name === "AbortError"))
    return undefined;
  if (error instanceof CloudUnreachableError) return t("auth:errors.cloudUnreachable");
  return t(`device:failure.${failureWord(error) ?? otherwise}`);
}

/** How the device itself explains a refusal. Some of them have only a code. */
export const refusalWords = (error: unknown): string | undefined =>
  error instanceof LocalServerError && !error.message.startsWith("code=") ? error.message : undefined;

/** Why it didn't work, to stand behind what didn't. What goes wrong on the way to the device has no words of its own. */
export const failureReason = (error: unknown): string =>
  (refusalWords(error) ?? deviceFailureText(error, "unexplained")) || t("device:failure.unexplained");

/** Why no device could be connected. Whoever answers with something else is none, such as the page of a hotel's network. */
export const connectFailureText = (error: unknown): string | undefined =>
  error instanceof LocalTransportError && error.transportCode === "invalid_response"
    ? t("device:failure.offline")
    : deviceFailureText(error);

/**
 * What the user reads when a change has failed, on a device or in the cloud. `text` says that nothing has changed: that
 * holds only for what surely wasn't done, and another try helps only where the device can do it.
 */
export function changeFailureText(error: unknown, text: string): string {
  const isOfDevice = error instanceof LocalServerError || error instanceof LocalHttpError;
  if (isOfDevice && isMissingRouteError(error)) return t("device:failure.tooOld");
  return isUnclear(error) ? t("device:failure.unclear") : text;
}

/** Undefined when nothing more is known than that it failed. */
function failureWord(error: unknown) {
  if (isSessionDeadError(error) || error instanceof CloudForwardAuthError) return "signIn";
  if (error instanceof DeviceUnboundError) return "unbound";
  if (error instanceof ContractVersionMismatchError) return "otherVersion";
  if (isMissingRouteError(error)) return "tooOld";
  if (error instanceof LocalTransportError) {
    if (error.transportCode === "response_too_large") return "tooLarge";
    return isUnclear(error) ? "unclear" : localTransportFailureKind(error);
  }
  if (!(error instanceof LocalServerError || error instanceof LocalHttpError)) return undefined;
  if (error instanceof LocalServerError && error.code === ACCESS_DENIED) return "denied";
  // A question was asked once more with a fresh token. A change has its next try for that.
  if (error.httpStatus === 401) return hasChangedNothing(error) ? "denied" : undefined;
  return STATUS_WORDS[error.httpStatus ?? 0] ?? (isUnclear(error) ? "unclear" : undefined);
}

const STATUS_WORDS: Record<number, "denied" | "busy" | "starting"> = {
  403: "denied",
  429: "busy",
  503: "starting",
};

const CREATION_WORDS = {
  connection_refused: "createConnectionRefused",
  host_not_found: "createNetworkUnreachable",
  network_unreachable: "createNetworkUnreachable",
  renderer_destroyed: "createPageClosed",
  connection_reset: "createConnectionReset",
  invalid_response: "createInvalidResponse",
  browser_blocked_or_offline: "createBrowserBlockedOrOffline",
  response_too_large: "createTransportUnknown",
  unknown: "createTransportUnknown",
} as const;

/** Why the device couldn't be asked to make an agent, or didn't answer. */
export function describeAgentCreateTransportFailure(error: unknown): string {
  // A gateway has given up waiting for it.
  if (!(error instanceof LocalTransportError)) return t("agent:onboarding.createResponseTimeout");
  const { transportCode, stage } = error;
  if (transportCode !== "timeout") return t(`agent:onboarding.${CREATION_WORDS[transportCode]}`);
  if (stage === "connect") return t("agent:onboarding.createConnectTimeout");
  return t(
    stage === "unknown" ? "agent:onboarding.createRequestTimeoutUnknown" : "agent:onboarding.createResponseTimeout",
  );
}

/** The agent may have been made. Look before asking again. */
export class AgentCreationOutcomeUnknownError extends Error {
  override readonly name = "AgentCreationOutcomeUnknownError";
  readonly operationId: string;

  constructor(cause: unknown, operationId = "") {
    const detail = describeAgentCreateTransportFailure(cause);
    super(t("agent:onboarding.createOutcomeUnknownMessage", { detail }), { cause });
    this.operationId = operationId;
  }
}
