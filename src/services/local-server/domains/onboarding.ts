import {
  anything,
  constant,
  filledText,
  isRecord,
  list,
  oneOf,
  openRecord,
  optional,
  or,
  text,
  type ReadBy,
  type Reader,
} from "#shared/readers.ts";
import { call, domain, path } from "../device-call.ts";
import { RECORD_ANSWER } from "../answer-limits.ts";
import { isMissingRouteError, whenMissing } from "../missing-route.ts";
import { cutText, recordOrEmpty } from "./readers.ts";

/** The device is too old for the guide. */
export class OnboardingNotSupportedError extends Error {
  override readonly name = "OnboardingNotSupportedError";
}
export const isOnboardingApiUnsupportedError = (error: unknown): boolean =>
  error instanceof OnboardingNotSupportedError || isMissingRouteError(error);

const words = or(list(text(4096), 64), []);
/** What the guide has learnt about the user so far, in the words that the guide itself keeps it in. */
const context = openRecord({
  confirmedFacts: words,
  connectorEvidence: words,
  inferences: words,
  openQuestions: words,
});

const turn = openRecord({
  session_id: filledText(512),
  step: oneOf("occupation", "workData", "connector", "workFocus", "done"),
  display: or(text(), ""),
  extracted: recordOrEmpty,
  options: or(list(anything), []),
  options_multi_select: () => false,
  context: (value) => context(recordOrEmpty(value)),
  connector_recommendations: (): unknown[] => [],
});
/** Where the spoken guide stands. */
export type OnboardingTurn = ReadBy<typeof turn>;

const completion = openRecord({ status: constant("completed") });

export type OnboardingDailyTrace = { result: "enabled" | "skipped" | "unknown" | null; updated_at?: string };
const updatedAt = openRecord({ updated_at: optional(cutText(64)) });

/** An answer of a newer device counts as an answer: the question isn't asked again. */
const dailyTrace: Reader<OnboardingDailyTrace> = (value) => {
  if (!isRecord(value)) return undefined;
  const { result } = value;
  const isAnswer = typeof result === "string" && result.trim() !== "";
  if (result !== null && !isAnswer) return undefined;
  const { updated_at } = updatedAt(value) ?? {};
  const known = result === null || result === "enabled" || result === "skipped" ? result : "unknown";
  return { result: known, ...(updated_at !== undefined && { updated_at }) };
};

const SESSIONS = "/api/v1/onboarding/sessions";
const TRACE = "/api/v1/onboarding/daily-trace";

const within = (timeoutMs: number) => ({
  timeoutMs,
  maxBytes: RECORD_ANSWER,
  failure: whenMissing(OnboardingNotSupportedError),
});
const answersTurn = (timeoutMs: number) => ({
  ...within(timeoutMs),
  reads: turn,
  unreadable: "invalid onboarding session response",
});
const answersTrace = { ...within(10_000), reads: dailyTrace, unreadable: "invalid onboarding daily trace response" };

type Input = Record<string, unknown>;

export const createOnboardingDomain = domain({
  startOnboardingSession: (input: Input) => call("POST", SESSIONS, { ...answersTurn(20_000), body: input }),
  getOnboardingSession: (sessionId: string) => call("GET", SESSIONS + path`/${sessionId}`, answersTurn(20_000)),
  updateOnboardingSessionState: (sessionId: string, input: Input) =>
    call("PATCH", SESSIONS + path`/${sessionId}/state`, { ...answersTurn(20_000), body: input }),
  submitOnboardingTurn: (sessionId: string, input: Input) =>
    call("POST", SESSIONS + path`/${sessionId}/turns`, { ...answersTurn(60_000), body: input }),
  submitOnboardingRealtimeUpdate: (sessionId: string, input: Input) =>
    call("POST", SESSIONS + path`/${sessionId}/realtime-updates`, { ...answersTurn(15_000), body: input }),
  completeOnboardingSession: (sessionId: string, input: Input) =>
    call("POST", SESSIONS + path`/${sessionId}/complete`, {
      ...within(60_000),
      body: input,
      reads: completion,
      unreadable: "onboarding completion was not acknowledged",
    }),
  deleteOnboardingSession: (sessionId: string) => call("DELETE", SESSIONS + path`/${sessionId}`, within(20_000)),

  getOnboardingDailyTrace: () => call("GET", TRACE, answersTrace),
  putOnboardingDailyTrace: (result: "enabled" | "skipped") => call("PUT", TRACE, { ...answersTrace, body: { result } }),
});
