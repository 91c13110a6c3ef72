import { randomUUID } from "node:crypto";
import { BoundedMap } from "#shared/bounded-map.ts";
import { matching, oneOf, optional, record, text } from "#shared/readers.ts";
import { noBody, routesOf } from "../../http/routes.ts";
import { choicePage, simplePage } from "../choice-page.ts";
import type { Cloud } from "../cloud.ts";
import { type Envelope, gatewayEnvelope, Refusal } from "../envelopes.ts";
import { family, type Member, pages, signedAiBearer } from "../families.ts";
import type { CreditBook } from "../state.ts";
import { isManual, monthsLater, type Plan, renewalDays } from "./billing.ts";
import { FREE, money, PACKS, planOf, PLANS, yearly } from "./plans.ts";

const BASE = "/api/vorn/v1/cloud";
const MOST_IN_A_PAGE = 1000;
const DAY = 86_400;

export const isBilling = (path: string): boolean =>
  new RegExp(`^${BASE}/(ledger|subscriptions|credits|balances|plans)(/|$)`).test(path);

const iso = (seconds: number) => new Date(seconds * 1000).toISOString();

/** Answers are the records themselves. */
export const billingEnvelope: Envelope = {
  success: (data) => data,
  failure: ({ code, reason, message, meta }) => ({
    success: false,
    code,
    reason,
    error: message,
    request_id: `req_${randomUUID()}`,
    ...(meta && { meta }),
  }),
};

/** An amount as whole credits, and exactly beside it. */
const amountsOf =
  ({ billing }: Cloud) =>
  (amounts: Record<string, number>): Record<string, unknown> =>
    Object.fromEntries(
      Object.entries(amounts).flatMap(([name, milli]): [string, unknown][] => [
        [name, Math.trunc(milli / 1000)],
        ...(billing.trouble.hasNoExactAmounts ? [] : ([[`${name}_milli`, String(milli)]] as [string, unknown][])),
      ]),
    );

const stateOf = (plan: Plan, now: number): string => {
  if (plan.endsAt > now) return "active";
  return isManual(plan) || plan.isCancelled ? "expired" : "renewal_pending";
};

function subscriptionOf({ billing, now }: Cloud, book: CreditBook, withExpired: boolean) {
  const { plan } = book;
  const state = plan && stateOf(plan, now());
  if (!plan || !state || (state === "expired" && !withExpired))
    throw new Refusal("not_found", "NO_ACTIVE_SUBSCRIPTION");
  const manual = isManual(plan);
  const windowDays = renewalDays(plan);
  const { renewalChange: change } = plan;
  if (change && change.heldAt <= now()) {
    plan.isCancelled = change.stops;
    delete plan.renewalChange;
  }
  return {
    id: plan.id ?? plan.startsAt,
    plan_code: plan.code,
    plan_name: planOf(plan.code).name,
    status: state === "renewal_pending" ? "past_due" : state,
    billing_cycle: plan.cycle,
    payment_provider: plan.provider,
    current_period_end: iso(plan.endsAt),
    cancel_at_period_end: plan.isCancelled ?? false,
    ...(plan.renewalChange && { renewal_control: { state: plan.renewalChange.stops ? "disabling" : "enabling" } }),
    ...(plan.hasNext && {
      pending_renew: {
        intent_period_start: iso(plan.endsAt),
        intent_period_end: iso(monthsLater(plan.endsAt, plan.cycle === "yearly" ? 12 : 1)),
      },
    }),
    ...(manual && { renewal_window: { window_days: windowDays, opens_at: iso(plan.endsAt - windowDays * DAY) } }),
    ...(!billing.trouble.hasNoLifecycle && {
      lifecycle: {
        state,
        evaluated_at: iso(now()),
        timezone: manual ? "Asia/Shanghai" : "UTC",
        can_resubscribe: state === "expired" && !plan.blockedBy && !plan.hasNext,
        ...(plan.blockedBy && { blocked_reason: plan.blockedBy }),
      },
    }),
  };
}

function runningPlan({ cloud, account }: Member): Plan {
  const { plan } = cloud.billing.bookOf(account.id);
  if (!plan || plan.endsAt <= cloud.now()) throw new Refusal("not_found", "NO_ACTIVE_SUBSCRIPTION");
  if (isManual(plan)) throw new Refusal("bad_request", "RENEWS_BY_HAND");
  return plan;
}

const CONFIRMED_AFTER = 8;

/** PayPal takes its time to confirm it, others do it at once. */
function changeRenewal(member: Member, stops: boolean): void {
  const plan = runningPlan(member);
  if (plan.provider === "paypal") plan.renewalChange = { stops, heldAt: member.cloud.now() + CONFIRMED_AFTER };
  else plan.isCancelled = stops;
}

/** Who comes to the portal or to the cashier with which address. */
const handoffs = new BoundedMap<string, string>(200);
const PORTAL = "/sim/billing";
const CASHIER = "/sim/cashier";

const renewal = record({
  plan_code: text(100),
  billing_cycle: oneOf("monthly", "yearly"),
  channel: oneOf("wap", "pc"),
});

export const billing = family(signedAiBearer, billingEnvelope, (route) => [
  route("GET", `${BASE}/subscriptions/current`, noBody, ({ query }, { cloud, account }) =>
    subscriptionOf(cloud, cloud.billing.bookOf(account.id), query.get("include_expired") === "true"),
  ),
  route("POST", `${BASE}/subscriptions/current/cancel`, noBody, (_asked, member) => {
    changeRenewal(member, true);
    return { success: true };
  }),
  route("POST", `${BASE}/subscriptions/current/resume`, noBody, (_asked, member) => {
    changeRenewal(member, false);
    return { success: true };
  }),
  route("POST", `${BASE}/subscriptions/current/renew`, renewal, ({ body }, { cloud, account }) => {
    const { plan } = cloud.billing.bookOf(account.id);
    const left = plan ? plan.endsAt - cloud.now() : 0;
    if (!plan || left <= 0) throw new Refusal("not_found", "NO_ACTIVE_SUBSCRIPTION");
    const isOther = body.plan_code !== plan.code || body.billing_cycle !== plan.cycle;
    if (isOther || !isManual(plan) || plan.hasNext || left > renewalDays(plan) * DAY) {
      throw new Refusal("unprocessable", "RENEWAL_NOT_OPEN");
    }
    const ticket = randomUUID();
    handoffs.set(ticket, account.id);
    const query = new URLSearchParams({ ticket, plan: plan.code, cycle: plan.cycle, channel: body.channel });
    return { success: true, redirect_url: `${cloud.url()}${CASHIER}?${query.toString()}` };
  }),
  route("GET", `${BASE}/balances`, noBody, (_asked, { cloud, account }) => {
    const book = cloud.billing.bookOf(account.id);
    const month = cloud.billing.month(book);
    const amounts = amountsOf(cloud);
    const left = cloud.billing.pools(book).reduce((sum, { remaining }) => sum + remaining, 0);
    return {
      ...amounts({ available_balance: left, held_credits: 0 }),
      tolv: {
        free_monthly: month.code === FREE.code,
        registration_pending: false,
        period_start: iso(month.startsAt),
        period_end: iso(month.endsAt),
        rule: amounts({ free_monthly_amount: FREE.monthlyMilli }),
      },
    };
  }),
  route("GET", `${BASE}/credits/pools`, noBody, (_asked, { cloud, account }) => {
    if (cloud.billing.trouble.hasNoPools) throw new Refusal("not_found", "NOT_FOUND");
    const pools = cloud.billing.pools(cloud.billing.bookOf(account.id));
    return {
      pools: pools.map(({ type, source, initial, remaining, expiresAt }) => ({
        type,
        source,
        ...amountsOf(cloud)({ amount_initial: initial, amount_remaining: remaining }),
        expire_at: expiresAt === undefined ? null : iso(expiresAt),
      })),
    };
  }),
  route("GET", `${BASE}/ledger`, noBody, ({ query }, { cloud, account }) => {
    const [from, to] = [query.get("start_time"), query.get("end_time")].map((time) => Date.parse(time ?? "") / 1000);
    const direction = query.get("direction") ?? "all";
    const after = Number(query.get("after_id") ?? Infinity);
    const limit = Math.min(Math.max(Math.trunc(Number(query.get("limit") ?? 20)) || 20, 1), MOST_IN_A_PAGE);
    const found = cloud.billing
      .ledger(cloud.billing.bookOf(account.id))
      .filter(({ id, at, milli }) => id < after && !(at < from!) && !(at >= to!) && isToward(direction, milli));
    const items = found.slice(0, limit).map(({ id, kind, at, milli, balanceMilli }) => ({
      id,
      kind,
      ...amountsOf(cloud)({ amount: milli, balance_after: balanceMilli }),
      created_at: iso(at),
    }));
    const last = items.at(-1);
    const hasMore = found.length > limit;
    return {
      items,
      has_more: hasMore,
      next_cursor: hasMore && last ? { id: last.id, created_at: last.created_at } : null,
    };
  }),
  route("GET", `${BASE}/ledger/summary`, noBody, ({ query }, { cloud, account }) => {
    if (query.get("scope") !== "usage" || query.get("bucket") !== "day")
      throw new Refusal("bad_request", "REQUEST_VALIDATION_FAILED");
    const [from, to] = [query.get("start_time"), query.get("end_time")].map((time) => Date.parse(time ?? "") / 1000);
    const days = new Map<string, number>();
    const dateAt = dates(query.get("tz") ?? "UTC");
    let total = 0;
    for (const { at, milli } of cloud.billing.uses(cloud.billing.bookOf(account.id))) {
      if (at < from! || at >= to!) continue;
      const date = dateAt(at);
      days.set(date, (days.get(date) ?? 0) + milli);
      total += milli;
    }
    const amounts = amountsOf(cloud);
    return {
      ...amounts({ total }),
      buckets: [...days].map(([date, milli]) => ({ date, ...amounts({ total: milli }) })),
    };
  }),
  route("GET", `${BASE}/plans`, noBody, (_asked, { cloud }) => ({
    items: PLANS.map(({ code, name, monthlyMilli, intl, cn }, rank) => {
      const now = (price: number) => price && price + cloud.purchases.trouble.dearer;
      return {
        code,
        name,
        rank,
        ...amountsOf(cloud)({ monthly_credits: monthlyMilli }),
        price_cn_monthly: now(cn),
        price_cn_yearly: now(yearly(cn)),
        price_intl_monthly: now(intl),
        price_intl_yearly: now(yearly(intl)),
        recommended: code === "family",
      };
    }),
  })),
]);

const isToward = (direction: string, milli: number) =>
  direction === "all" || (direction === "in" ? milli > 0 : milli < 0);

/** The calendar's day at a moment, as people of the time zone have it. */
function dates(timeZone: string): (seconds: number) => string {
  try {
    const format = new Intl.DateTimeFormat("en-CA", { timeZone, year: "numeric", month: "2-digit", day: "2-digit" });
    return (seconds) => format.format(seconds * 1000);
  } catch {
    throw new Refusal("bad_request", "INVALID_TIME_ZONE");
  }
}

export const billingPortal = family(signedAiBearer, gatewayEnvelope, (route) => [
  route(
    "POST",
    "/api/vorn/v1/auth/portal-handoff",
    record({ return_to: matching(/^\/\w/), plan_code: optional(text(100)), billing_cycle: optional(text(100)) }),
    ({ body }, { cloud, account }) => {
      const ticket = randomUUID();
      handoffs.set(ticket, account.id);
      const query = new URLSearchParams({ ticket, cycle: body.billing_cycle === "yearly" ? "yearly" : "monthly" });
      return { handoff_url: `${cloud.url()}${PORTAL}?${query.toString()}` };
    },
  ),
]);

const route = routesOf<Cloud>();

/** Where plans and credits are bought. Whoever chooses something has paid for it. */
export const billingPages = pages([
  route("GET", "/payment-terms/:language", noBody, ({ params }) =>
    params.language === "zh-cn"
      ? simplePage({ lang: "zh-CN", title: "支付条款", text: "此页面代替服务的支付条款。这里的一切都不产生费用。" })
      : simplePage({
          lang: "en",
          title: "Payment terms",
          text: "This page stands in for the service’s payment terms. Nothing costs anything here.",
        }),
  ),
  route("GET", PORTAL, noBody, ({ query }, { region }) => {
    const isYearly = query.get("cycle") === "yearly";
    const price = ({ intl, cn }: { intl: number; cn: number }) => (region === "CN" ? cn : intl);
    return choicePage({
      lang: "en",
      title: "Plans and credits",
      text: "This page stands in for the billing portal. Nothing costs anything.",
      choices: [
        ...PLANS.slice(1).map((plan) => ({
          label: `${plan.name}: ${money(isYearly ? yearly(price(plan)) : price(plan), region)} a ${isYearly ? "year" : "month"}`,
          as: plan.code,
        })),
        ...PACKS.map((pack) => ({
          label: `${pack.milli / 1000} credits: ${money(price(pack), region)}`,
          as: pack.code,
        })),
      ],
      cancel: "Buy nothing",
      action: `${PORTAL}/answer`,
      query,
    });
  }),
  route("GET", CASHIER, noBody, ({ query }, { region }) => {
    const plan = planOf(query.get("plan") ?? "");
    const price = region === "CN" ? plan.cn : plan.intl;
    const amount = money(query.get("cycle") === "yearly" ? yearly(price) : price, region);
    return choicePage({
      lang: "en",
      title: `${plan.name}, the next period`,
      text: "This page stands in for the payment service. Nothing costs anything.",
      choices: [{ label: `Pay ${amount}`, as: plan.code }],
      cancel: "Don’t pay",
      action: `${PORTAL}/answer`,
      query,
    });
  }),
  route("GET", `${PORTAL}/answer`, noBody, ({ query }, cloud) => {
    const ticket = query.get("ticket") ?? "";
    const owner = handoffs.get(ticket);
    if (!owner || !cloud.accounts.byId(owner)) {
      return simplePage({ lang: "en", title: "This page is over", text: "Open it again from the app.", status: 410 });
    }
    handoffs.delete(ticket);
    const chosen = query.get("as") ?? "";
    const isBought = buy(cloud, cloud.billing.bookOf(owner), chosen, query.get("cycle") === "yearly");
    return simplePage({
      lang: "en",
      title: isBought ? "Thank you" : "Nothing was bought",
      text: "You can close this page.",
    });
  }),
]);

function buy({ region, now }: Cloud, book: CreditBook, code: string, isYearly: boolean): boolean {
  const pack = PACKS.find((one) => one.code === code);
  if (pack) book.bought.push({ at: now(), milli: pack.milli });
  const plan = PLANS.slice(1).find((one) => one.code === code);
  if (plan) {
    const current = book.plan;
    // Another period of a plan that is paid period by period follows on the one that runs.
    if (current?.code === code && isManual(current) && current.endsAt > now()) current.hasNext = true;
    else {
      book.plan = {
        code,
        cycle: isYearly ? "yearly" : "monthly",
        provider: region === "CN" ? "wechat" : "stripe",
        startsAt: now(),
        endsAt: monthsLater(now(), isYearly ? 12 : 1),
      };
    }
  }
  return Boolean(pack ?? plan);
}
