import { isOneOf } from "#shared/readers.ts";
import { t } from "#src/i18n/imChannel.ts";
import { inOneText } from "../sentences.ts";

/** Codes of a device after which waiting longer can't help. Whatever isn't here may still come right by itself. */
const CHANNEL_TERMINAL_ERROR_CODES: ReadonlySet<unknown> = new Set([
  95001, 95002, 95003, 95005, 95007, 95008, 95009, 95010, 95011, 95012, 95013, 95015, 95016, 95017, 95018, 95019, 95020,
  95021, 95022, 95024, 95025, 95026, 95028, 95029, 95030, 95031, 95032, 95033, 95034, 95035, 95036, 95037, 95039, 95040,
]);
export const channelCodeEndsAttempt = (code: unknown): boolean => CHANNEL_TERMINAL_ERROR_CODES.has(code);

const RETRY_ADVICES = ["retry_now", "action_then_retry", "no_retry"] as const;
export type RetryAdvice = (typeof RETRY_ADVICES)[number];
export const isKnownDataAccessRetryMode = (value: unknown): value is RetryAdvice => isOneOf(RETRY_ADVICES, value);

/** What helps after a code when the device itself gives no advice. */
const DEFAULT_ADVICE = new Map<unknown, RetryAdvice>([
  ...[95004, 95006, 95011, 95014, 95016, 95018, 95019, 95020, 95028, 95029, 95032, 95038, 95039].map(
    (code) => [code, "retry_now"] as const,
  ),
  ...[95005, 95007, 95012, 95013, 95015].map((code) => [code, "action_then_retry"] as const),
  [95008, "no_retry"],
  [95034, "no_retry"],
]);
export const channelCodeRetryAdvice = (code: unknown): RetryAdvice | undefined => DEFAULT_ADVICE.get(code);

/** What a device calls the kinds of failures, and our sentence for each. */
const CHANNEL_ERROR_SEMANTIC_KEYS = {
  cancelled_by_user: "cancelledByUser",
  auth: "auth",
  rate_limited: "rateLimited",
  network: "network",
  permission: "permission",
  start: "start",
  delivery: "delivery",
  config: "config",
  auth_attempt_stale: "authAttemptStale",
  local_fault: "localFault",
  unknown: "unknown",
  target_unreachable: "targetUnreachable",
  transient: "transient",
  operator_action: "operatorAction",
  outcome_unknown: "outcomeUnknown",
  upstream_fault: "upstreamFault",
  owner_unverified: "ownerUnverified",
  disconnect_required: "disconnectRequired",
  bot_already_bound: "botAlreadyBound",
  reply_window: "replyWindow",
  stale_baseline: "staleBaseline",
  region_unavailable: "regionUnavailable",
  not_found: "notFound",
  scan_expired: "scanExpired",
  discord_intent: "discordIntent",
  slack_app_token: "slackAppToken",
  slack_app_mismatch: "slackAppMismatch",
  telegram_webhook_mode: "telegramWebhookMode",
} as const;
type KnownChannelFailureClass = keyof typeof CHANNEL_ERROR_SEMANTIC_KEYS;
export const isKnownChannelFailureClass = (value: unknown): value is KnownChannelFailureClass =>
  typeof value === "string" && Object.hasOwn(CHANNEL_ERROR_SEMANTIC_KEYS, value);

const classWord = (failureClass: string) =>
  CHANNEL_ERROR_SEMANTIC_KEYS[isKnownChannelFailureClass(failureClass) ? failureClass : "unknown"];

/** The sentence that says what happened. Devices have words of their own for it, which nobody gets to see. */
export const verdictHappened = (failureClass: string | undefined): string =>
  failureClass ? t(`imChannel:errors.class.${classWord(failureClass)}`) : "";
/** The same in two or three words, for a list. */
export const failureInBrief = (failureClass: string): string => t(`imChannel:errors.brief.${classWord(failureClass)}`);

/** These sentences already say that it may come right, so nothing beside them may say the opposite. */
const FORBIDS_NO_RETRY: ReadonlySet<string | undefined> = new Set(["rate_limited", "transient", "outcome_unknown"]);

/** What the user can do. */
export const verdictTodo = (advice: unknown): string =>
  isKnownDataAccessRetryMode(advice) ? t(`imChannel:errors.advice.${advice}`) : "";

type Verdict = { lastErrorClass?: string | undefined; lastErrorRetry?: string | undefined };

/** What happened and what helps; empty when the device has said neither. */
export function verdictSentence(verdict: Verdict | undefined, advice: unknown = verdict?.lastErrorRetry): string {
  const failureClass = verdict?.lastErrorClass;
  const contradicts = advice === "no_retry" && FORBIDS_NO_RETRY.has(failureClass);
  return inOneText(verdictHappened(failureClass), !contradicts && verdictTodo(advice));
}

/** Failures that signing in anew, or a new key, can mend. */
const REAUTHORIZABLE_FAILURE_CLASSES: ReadonlySet<unknown> = new Set<KnownChannelFailureClass>([
  "auth",
  "permission",
  "config",
  "scan_expired",
  "slack_app_token",
  "slack_app_mismatch",
  "discord_intent",
]);
export const canReauthorize = (failureClass: unknown): boolean => REAUTHORIZABLE_FAILURE_CLASSES.has(failureClass);
