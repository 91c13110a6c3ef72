import { computerTimezone, formatUtcOffset, tzOffsetMinutesAt } from "#src/utils/schedule/zones.ts";
import {
  formatSubscriptionDeadline,
  isManualSubscription,
  subscriptionLifecycle,
  withinSubscriptionRenewalWindow,
} from "./lifecycle.ts";
import { subscriptionPlanName } from "./plans.ts";
import { type CreditSubscription, subscriptionRenewalPending } from "./subscription.ts";

/** The one thing that can be done about a plan in its state. */
export type PlanAction = "cancel" | "resume" | "renew" | "choose" | "look";
export type PlanState = {
  /** The name of the sentence. */
  text:
    | "renews"
    | "stops"
    | "runs"
    | "endsSoon"
    | "nextBought"
    | "ended"
    | "expiredToday"
    | "expiredDays"
    | "waits"
    | "stopping"
    | "resuming"
    | "unknown";
  plan: string;
  date: string;
  /** Until when the next period runs, once it is bought. */
  nextUntil: string | undefined;
  days: number;
  action: PlanAction | undefined;
  /** Why nothing can be bought. */
  blocked: "paymentPending" | "mustConfirm" | "appStore" | undefined;
};

/** What there is to say of a plan at this moment. */
export function planStateOf(subscription: CreditSubscription, now: number, locale: string): PlanState {
  const view = subscriptionLifecycle(subscription, now);
  const isWaiting = view.state === "renewal_pending";
  const isBlocked = view.blockedReason !== undefined || (view.historical && !view.canResubscribe);
  // Only the store that has sold the plan can change it.
  const isOfStore = subscription.payment_provider === "apple" && !view.historical;
  const text = sentenceOf();
  return {
    text,
    plan: subscriptionPlanName(subscription.plan_code, subscription.plan_name),
    date: sellersTime(view, locale) ?? "",
    nextUntil: sellersTime({ ...view, deadline: endOfNext(subscription) }, locale),
    days: view.days,
    action: isBlocked ? "look" : isOfStore ? undefined : actions[text],
    blocked: blockedBy(),
  };

  function blockedBy() {
    if (isOfStore) return "appStore";
    if (!isBlocked || (isWaiting && view.blockedReason !== "payment_pending")) return undefined;
    return view.blockedReason === "payment_pending" ? "paymentPending" : "mustConfirm";
  }
  function sentenceOf(): PlanState["text"] {
    if (view.state === "expired") return view.days === 0 ? "expiredToday" : "expiredDays";
    if (isWaiting) return "waits";
    if (view.state === "ended") return "ended";
    if (!Number.isFinite(view.deadline)) return "unknown";
    if (subscription.pending_renew) return "nextBought";
    if (subscriptionRenewalPending(subscription))
      return subscription.renewal_control?.state === "disabling" ? "stopping" : "resuming";
    if (!isManualSubscription(subscription)) return subscription.cancel_at_period_end ? "stops" : "renews";
    return withinSubscriptionRenewalWindow(subscription, view.clock) ? "endsSoon" : "runs";
  }
}

/** It says whose time it is where this computer's clocks show another. */
function sellersTime(view: Parameters<typeof formatSubscriptionDeadline>[0], locale: string): string | undefined {
  const text = formatSubscriptionDeadline(view, locale) ?? undefined;
  const [there, here] = [view.timezone, computerTimezone()].map((zone) => tzOffsetMinutesAt(zone, view.deadline));
  return text === undefined || typeof there !== "number" || there === here
    ? text
    : `${text} (${formatUtcOffset(there)})`;
}

/** Not a number when no next period is bought, or when its times can't be right. */
function endOfNext({ pending_renew: next }: CreditSubscription): number {
  const [start, end] = [next?.intent_period_start, next?.intent_period_end].map((time) => Date.parse(time ?? ""));
  return end! > start! ? end! : NaN;
}

/** What waits for PayPal can only be looked at again. */
const actions: Partial<Record<PlanState["text"], PlanAction>> = {
  renews: "cancel",
  stops: "resume",
  stopping: "look",
  resuming: "look",
  endsSoon: "renew",
  ended: "choose",
  expiredToday: "choose",
  expiredDays: "choose",
};
