import { finite, isRecord, openRecord, optional, record, text, flag, type ReadBy } from "#shared/readers.ts";
import { getAiAccessToken, getAiAccessTokenOptional } from "#src/services/account/index.ts";
import { askBilling, BILLING, type BillingAnswer, BillingError, refusedAt, type TokenGetter } from "./requests.ts";

export const CURRENT = `${BILLING}/subscriptions/current`;

const creditSubscription = openRecord({
  id: finite,
  plan_code: text(200),
  plan_name: optional(text(200)),
  status: optional(text(100)),
  billing_cycle: optional(text(100)),
  payment_provider: optional(text(100)),
  /** When the paid period ends. */
  current_period_end: optional(text(100)),
  /** It ends then, although it would renew itself otherwise. */
  cancel_at_period_end: optional(flag),
  /** The next period, already bought. */
  pending_renew: optional(record({ intent_period_start: optional(text(100)), intent_period_end: optional(text(100)) })),
  renewal_window: optional(record({ window_days: optional(finite), opens_at: optional(text(100)) })),
  /** A change of PayPal's automatic renewal that is still being confirmed. */
  renewal_control: optional(record({ state: optional(text(100)) })),
  /** How the cloud sees it, by its own clock. */
  lifecycle: optional(
    record({
      state: optional(text(100)),
      evaluated_at: optional(text(100)),
      timezone: optional(text(100)),
      can_resubscribe: optional(flag),
      blocked_reason: optional(text(200)),
    }),
  ),
});
export type CreditSubscription = ReadBy<typeof creditSubscription> & {
  /** This computer's time when the answer came, in milliseconds. */
  lifecycle_received_at?: number;
};

/** PayPal hasn't confirmed yet that the plan renews itself, or doesn't any more. */
export const subscriptionRenewalPending = ({
  payment_provider: provider,
  renewal_control: control,
}: CreditSubscription) => provider === "paypal" && (control?.state === "disabling" || control?.state === "enabling");

/** The account's plan; null when it has none. One that is over counts only where it is asked for. */
export async function fetchCurrentSubscriptionWithToken(
  getAccessToken: TokenGetter,
  includeExpired = false,
  signal?: AbortSignal,
): Promise<CreditSubscription | null> {
  const query = includeExpired ? { include_expired: "true" } : {};
  return subscriptionIn(await askBilling("GET", CURRENT, { query, getAccessToken, signal }));
}

function subscriptionIn(answer: BillingAnswer): CreditSubscription | null {
  const { status, ok, json } = answer;
  if (status === 404 && isRecord(json) && json["error"] === "no active subscription") return null;
  const subscription = ok || status === 404 ? creditSubscription(json) : undefined;
  if (subscription) return { ...subscription, lifecycle_received_at: Date.now() };
  if (!ok && status !== 404) throw refusedAt(CURRENT, answer);
  throw new BillingError("subscription response missing required fields", answer);
}

export const fetchCurrentSubscription = (signal?: AbortSignal): Promise<CreditSubscription | null> =>
  fetchCurrentSubscriptionWithToken(getAiAccessToken, true, signal);

/** For what goes on without an answer: it never ends the sign-in. */
export const fetchCurrentSubscriptionOptional = (signal?: AbortSignal): Promise<CreditSubscription | null> =>
  fetchCurrentSubscriptionWithToken(getAiAccessTokenOptional, false, signal);

type Change = { success: boolean; message?: string };

/** The plan ends with the period that is paid. */
export const cancelCurrentSubscription = (): Promise<Change> => change(`${CURRENT}/cancel`);
/** It renews itself again. */
export const resumeCurrentSubscription = (): Promise<Change> => change(`${CURRENT}/resume`);

async function change(path: string): Promise<Change> {
  const answer = await askBilling("POST", path);
  if (!answer.ok) throw refusedAt(path, answer);
  // A page of the network in between says nothing about the plan.
  if (answer.body.trim() && !isRecord(answer.json)) throw refusedAt(path, answer, "not an answer of the cloud");
  const { success, message } = isRecord(answer.json) ? answer.json : {};
  return { success: success !== false, ...(typeof message === "string" && { message }) };
}
