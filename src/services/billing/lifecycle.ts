import type { Region } from "#shared/cloud-protocol.ts";
import { planPriceForCycle, type SubscriptionPlan } from "./plans.ts";
import type { CreditSubscription } from "./subscription.ts";
import { cloudClockAhead } from "#src/utils/qcap/index.ts";

const DAY_MS = 86_400_000;
const CHINA_OFFSET_MS = 8 * 3_600_000;

/** What a plan is at one moment, by the cloud's clock and in the calendar of whoever sells it. */
export type SubscriptionLifecycle = {
  /** "active", "renewal_pending", "ended", "expired" and whatever else the cloud says. */
  state: string;
  /** It belongs to the past. */
  historical: boolean;
  /** Calendar days since it expired. */
  days: number;
  timezone: string;
  /** The cloud's time, in milliseconds. */
  clock: number;
  /** Not a number when the cloud doesn't say. */
  deadline: number;
  canResubscribe: boolean;
  /** Why the user has to wait. */
  blockedReason: string | undefined;
};

/** Sold period by period. Others renew by themselves. */
export const isManualSubscription = ({ payment_provider: provider }: CreditSubscription): boolean =>
  provider === "alipay" || provider === "wechat";

/** Whether the user pays for it again without doing anything. */
export const renewsByItself = (subscription: CreditSubscription): boolean =>
  !subscriptionLifecycle(subscription).historical &&
  !isManualSubscription(subscription) &&
  subscription.cancel_at_period_end !== true;

const timeOf = (text: string | undefined): number => Date.parse(text ?? "");

export function subscriptionLifecycle(subscription: CreditSubscription, now = Date.now()): SubscriptionLifecycle {
  const { lifecycle: seen, pending_renew: next, status } = subscription;
  const clock = cloudTime(subscription, now);
  const deadline = timeOf(subscription.current_period_end);
  const isManual = isManualSubscription(subscription);
  const isOver = deadline <= clock;

  let state = seen?.state || status || "unknown";
  if (state === "ended" && isOver) state = "expired";
  else if (["active", "past_due", "trialing"].includes(state) && isOver)
    state = isManual ? "expired" : "renewal_pending";
  if (state === "expired" && isManual && next) state = "renewal_pending";

  const timezone = knownZone(seen?.timezone) ?? (isManual ? "Asia/Shanghai" : "UTC");
  const historical = state === "expired" || state === "ended";
  const mayAgain = seen ? seen.can_resubscribe === true : status === "ended" || status === "expired" || isManual;
  return {
    state,
    historical,
    days: state === "expired" && isOver ? Math.max(0, dayAt(clock, timezone) - dayAt(deadline, timezone)) : 0,
    timezone,
    clock,
    deadline,
    canResubscribe: historical && !next && mayAgain,
    blockedReason: seen?.blocked_reason || (state === "renewal_pending" ? "provider_confirmation" : undefined),
  };
}

/** The time at which the cloud saw the plan, moved on by what has passed here since. A wrong clock changes nothing. */
function cloudTime({ lifecycle, lifecycle_received_at: received = NaN }: CreditSubscription, now: number): number {
  const seen = timeOf(lifecycle?.evaluated_at) + now - received;
  return Number.isFinite(seen) ? seen : now + cloudClockAhead() * 1000;
}

function knownZone(timeZone: string | undefined): string | undefined {
  try {
    return timeZone && new Intl.DateTimeFormat("en", { timeZone }) ? timeZone : undefined;
  } catch {
    return undefined;
  }
}

/** The number of the calendar's day. */
function dayAt(time: number, timeZone: string): number {
  const format = new Intl.DateTimeFormat("en-CA-u-ca-gregory-nu-latn", {
    timeZone,
    year: "numeric",
    month: "2-digit",
    day: "2-digit",
  });
  return Date.parse(format.format(time)) / DAY_MS;
}

/** The deadline as its seller's calendar has it, so that it agrees with the count of days. */
export function formatSubscriptionDeadline(
  { deadline, timezone }: Pick<SubscriptionLifecycle, "deadline" | "timezone">,
  locale: string,
): string | null {
  if (!Number.isFinite(deadline)) return null;
  return new Intl.DateTimeFormat(locale, {
    timeZone: timezone,
    calendar: "gregory",
    numberingSystem: "latn",
    year: "numeric",
    month: "2-digit",
    day: "2-digit",
    hour: "2-digit",
    minute: "2-digit",
    hourCycle: "h23",
  }).format(deadline);
}

const windowDays = (cycle: string | undefined) => (cycle === "yearly" ? 30 : 14);

/** Whether the next period of a plan that is sold period by period can be bought now. */
export function withinSubscriptionRenewalWindow(subscription: CreditSubscription, now: number): boolean {
  const { billing_cycle: cycle, renewal_window: given } = subscription;
  const end = timeOf(subscription.current_period_end);
  if (!(now < end)) return false;
  const most = cycle === "yearly" ? 366 : 31;
  const days = given?.window_days;
  const isGiven = days !== undefined && Number.isInteger(days) && days >= 1 && days <= most;
  const opensAt = timeOf(given?.opens_at);
  if (isGiven && opensAt < end) return now >= opensAt;
  const lastDay = Math.floor((end + CHINA_OFFSET_MS) / DAY_MS);
  return now >= (lastDay - (isGiven ? days : windowDays(cycle))) * DAY_MS - CHINA_OFFSET_MS;
}

/** The plans above the current one that can be bought for the same cycle. */
export function filterUpgradeablePlans(
  subscription: CreditSubscription | null,
  plans: readonly SubscriptionPlan[],
  region: Region,
): SubscriptionPlan[] {
  const current = plans.find(({ code }) => code === subscription?.plan_code);
  if (!current) return [];
  return plans.filter(
    (plan) => plan.rank > current.rank && planPriceForCycle(plan, subscription?.billing_cycle, region) > 0,
  );
}
