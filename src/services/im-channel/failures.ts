import { isRecord } from "#shared/readers.ts";
import { t } from "#src/i18n/imChannel.ts";
import { httpStatusOf, LocalServerError, resolveDeviceErrorFeedback } from "#src/services/local-server/index.ts";
import { inOneText } from "#src/utils/sentences.ts";
import {
  channelCodeRetryAdvice,
  isKnownDataAccessRetryMode,
  verdictSentence,
} from "#src/utils/im-channel/failure-classes.ts";

/** Codes that have a sentence of their own, whatever the device says beside them. */
const SENTENCES = {
  95001: "error.channelNotFound",
  95002: "error.invalidFields",
  95003: "error.serverEncrypt",
  95004: "error.driverStart",
  95005: "error.credentialInvalid",
  95006: "error.rateLimited",
  95007: "errors.class.ownerUnverified",
  95008: "error.regionUnavailable",
  95009: "error.validationStale",
  95010: "hosted.slackAppLimit",
  95011: "hosted.relayUnavailable",
  95012: "errors.hostedDisconnectRequired",
  95013: "hosted.slackRefreshTokenRequired",
  95015: "error.botAlreadyBound",
  95016: "error.agentDeleting",
  95018: "error.cliAuthAttemptStale",
  95026: "error.validationStale",
  95034: "hosted.relayDisabled",
  95035: "hosted.disconnectOutcomeUnknown",
  95036: "error.validationStale",
  95038: "error.placeHeld",
  95039: "error.placeLost",
} as const;
const hasSentence = (code: unknown): code is keyof typeof SENTENCES => Object.hasOwn(SENTENCES, String(code));

const REFERENCE = /^[\da-f]{32}$/i;
/** Some devices write it into their own words. */
const writtenIn = (words: unknown) =>
  typeof words === "string" ? /\breference id:\s*([\da-f]{32})\b/i.exec(words)?.[1] : undefined;
/** The text with the number under which a failure can be found. It is the only word of the device that is ever shown. */
export function withReference(text: string, error: unknown): string {
  const data = error instanceof LocalServerError ? error.data : error;
  const told = isRecord(data) ? data : {};
  const verdict = error instanceof LocalServerError ? error.failure?.lastErrorReferenceId : undefined;
  const written = writtenIn(told["status_reason"]) ?? writtenIn(told["error_message"]);
  const id = [told["request_id"], written, verdict?.trim()].find(
    (one): one is string => typeof one === "string" && REFERENCE.test(one),
  );
  return inOneText(text, id && t("imChannel:dataAccess.reference", { id }));
}

const REFUSED_ACCOUNT: readonly unknown[] = [401, 403];

/** What the user reads when a request about a channel has failed. Never the device's own words. */
export function describeChannelError(error: unknown, fallback: string = t("imChannel:error.requestFailed")): string {
  const feedback = resolveDeviceErrorFeedback(error);
  if (feedback.kind === "upgrade") return feedback.message;
  const { code, failure } = error instanceof LocalServerError ? error : {};
  if (hasSentence(code)) return t(`imChannel:${SENTENCES[code]}`);
  if (REFUSED_ACCOUNT.includes(httpStatusOf(error))) return t("imChannel:error.forbidden");
  const advice = failure?.lastErrorRetry;
  const verdict = verdictSentence(failure, isKnownDataAccessRetryMode(advice) ? advice : channelCodeRetryAdvice(code));
  return withReference(verdict || fallback, error);
}

/** The device doesn't let this account change its channels. */
export const isChannelForbidden = (error: unknown): boolean =>
  httpStatusOf(error) === 403 || (error instanceof LocalServerError && error.code === 403);
