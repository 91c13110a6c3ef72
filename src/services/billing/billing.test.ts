import { describe, expect, onTestFinished, test, vi } from "vitest";
import { displayCredits, normalizeCreditAmounts, sumCredits } from "./amounts.ts";
import { subscriptionLifecycle, withinSubscriptionRenewalWindow } from "./lifecycle.ts";
import { planChoice } from "./plan-choice.ts";
import { planStateOf } from "./plan-state.ts";
import { normalizeSubscriptionPlan } from "./plans.ts";
import { buildPoolCards, creditPoolProgress } from "./pool-cards.ts";
import type { CreditSubscription } from "./subscription.ts";
import { boundsOf, buildUsageInterval, monthsOf, niceTicks, yearBefore, yearUntil } from "./usage-calendar.ts";

const at = (time: string) => Date.parse(time);

describe("amounts", () => {
  test("the thousandths beside an amount are what counts, except in the records of others", () => {
    const detail = { amount: 1, amount_milli: "5" };
    expect(
      normalizeCreditAmounts({
        amount: -1,
        amount_milli: "-1500",
        lonely_milli: "7",
        list: [{ a: 0, a_milli: "1" }],
        detail,
      }),
    ).toEqual({ amount: -1.5, amount_milli: "-1500", lonely_milli: "7", list: [{ a: 0.001, a_milli: "1" }], detail });
  });

  test.each(["1500.0", "1e3", "", 1500, null])("%j isn't a number of thousandths", (milli) => {
    expect(() => normalizeCreditAmounts({ a: 1, a_milli: milli })).toThrow("Invalid milli-credit amount");
  });

  test("no amount is nearly right", () => {
    expect(displayCredits(2 ** 42 * 1000 - 1)).toBe(2 ** 42 - 0.001);
    expect(() => displayCredits(2 ** 42 * 1000 + 21)).toThrow("exact display range");
    expect(() => normalizeCreditAmounts({ a: 1, a_milli: String(2 ** 53) })).toThrow("supported display range");
    expect(() => normalizeCreditAmounts({ a: 1, a_milli: String(2 ** 53 - 1) })).toThrow("exact display range");
    expect(0.1 + 0.2).not.toBe(0.3);
    expect(sumCredits([0.1, 0.2])).toBe(0.3);
    expect(sumCredits(Array.from({ length: 1000 }, () => 0.001))).toBe(1);
  });
});

const plan = (changes: Partial<CreditSubscription> = {}): CreditSubscription => ({
  id: 1,
  plan_code: "home",
  plan_name: "Home",
  status: "active",
  billing_cycle: "monthly",
  payment_provider: "stripe",
  current_period_end: "2025-04-10T12:00:00Z",
  ...changes,
});

describe("the plan", () => {
  test("days are counted in the seller's calendar", () => {
    const sold = plan({ payment_provider: "wechat", current_period_end: "2025-04-10T15:30:00Z" });
    expect(subscriptionLifecycle(sold, at("2025-04-10T15:45:00Z"))).toMatchObject({ state: "expired", days: 0 });
    expect(subscriptionLifecycle(sold, at("2025-04-10T16:30:00Z"))).toMatchObject({ state: "expired", days: 1 });
    const next = { ...sold, pending_renew: {} };
    expect(subscriptionLifecycle(next, at("2025-04-10T16:30:00Z"))).toMatchObject({ state: "renewal_pending" });
  });

  test("a computer whose clock is a day off sees the same state", () => {
    const seen = {
      lifecycle: { state: "active", evaluated_at: "2025-04-10T11:00:00Z" },
      lifecycle_received_at: at("2025-04-11T11:00:00Z"),
    };
    expect(subscriptionLifecycle(plan(seen), at("2025-04-11T11:30:00Z")).state).toBe("active");
    expect(subscriptionLifecycle(plan(seen), at("2025-04-11T12:00:00Z")).state).toBe("renewal_pending");
  });

  test("a time zone that nobody knows gives way to the seller's", () => {
    const odd = { lifecycle: { timezone: "Mars/Olympus" } };
    expect(subscriptionLifecycle(plan(odd)).timezone).toBe("UTC");
    expect(subscriptionLifecycle(plan({ ...odd, payment_provider: "alipay" })).timezone).toBe("Asia/Shanghai");
  });

  test.each([
    ["monthly", "2025-04-10T16:00:00Z", {}, "2025-03-27T16:00:00Z"],
    ["monthly", "2025-04-10T12:00:00Z", {}, "2025-03-26T16:00:00Z"],
    ["yearly", "2025-04-10T12:00:00Z", {}, "2025-03-10T16:00:00Z"],
    ["monthly", "2025-04-10T12:00:00Z", { window_days: 14, opens_at: "2025-04-01T00:00:00Z" }, "2025-04-01T00:00:00Z"],
    ["monthly", "2025-04-10T12:00:00Z", { window_days: 45, opens_at: "2025-03-01T00:00:00Z" }, "2025-03-26T16:00:00Z"],
  ])("a %s plan until %s with the window %j can be renewed from %s", (cycle, end, given, opens) => {
    const sold = plan({ billing_cycle: cycle, current_period_end: end, renewal_window: given });
    expect(withinSubscriptionRenewalWindow(sold, at(opens) - 1)).toBe(false);
    expect(withinSubscriptionRenewalWindow(sold, at(opens))).toBe(true);
    expect(withinSubscriptionRenewalWindow(sold, at(end) - 1)).toBe(true);
    expect(withinSubscriptionRenewalWindow(sold, at(end))).toBe(false);
  });

  const manual = { payment_provider: "wechat" };
  const over = { state: "expired", can_resubscribe: true };
  test.each<[string, Partial<CreditSubscription>, string, string | undefined, string | undefined]>([
    ["2025-04-01T00:00:00Z", {}, "renews", "cancel", undefined],
    ["2025-04-01T00:00:00Z", { cancel_at_period_end: true }, "stops", "resume", undefined],
    ["2025-03-20T00:00:00Z", manual, "runs", undefined, undefined],
    ["2025-04-01T00:00:00Z", manual, "endsSoon", "renew", undefined],
    ["2025-04-01T00:00:00Z", { ...manual, pending_renew: {} }, "nextBought", undefined, undefined],
    ["2025-04-10T13:00:00Z", { ...manual, lifecycle: over }, "expiredToday", "choose", undefined],
    ["2025-04-19T13:00:00Z", { ...manual, lifecycle: over }, "expiredDays", "choose", undefined],
    ["2025-04-10T12:10:00Z", {}, "waits", "look", undefined],
    [
      "2025-04-19T13:00:00Z",
      { ...manual, lifecycle: { state: "expired", blocked_reason: "payment_pending" } },
      "expiredDays",
      "look",
      "paymentPending",
    ],
    ["2025-04-01T00:00:00Z", { lifecycle: { state: "ended", can_resubscribe: false } }, "ended", "look", "mustConfirm"],
  ])("at %s, with %j: %s", (now, changes, text, action, blocked) => {
    expect(planStateOf(plan(changes), at(now), "en")).toMatchObject({ text, action, blocked, plan: "Home" });
  });

  test.each([
    ["2025-04-10T12:00:00Z", "2025-05-10T12:00:00Z", "Asia/Singapore", "05/10/2025, 20:00"],
    ["2025-04-10T12:00:00Z", "2025-05-10T12:00:00Z", "Europe/Berlin", "05/10/2025, 20:00 (UTC+8)"],
    ["2025-04-10T12:00:00Z", "2025-04-10T12:00:00Z", "Europe/Berlin", undefined],
    ["", "2025-05-10T12:00:00Z", "Europe/Berlin", undefined],
  ])("a next period from %s until %s, read in %s, is paid until %s", (start, end, timeZone, until) => {
    const [intent_period_start, intent_period_end] = [start, end];
    const options = { ...new Intl.DateTimeFormat("en").resolvedOptions(), timeZone };
    const zone = vi.spyOn(Intl.DateTimeFormat.prototype, "resolvedOptions").mockReturnValue(options);
    onTestFinished(() => zone.mockRestore());
    const bought = plan({ ...manual, pending_renew: { intent_period_start, intent_period_end } });
    const days = ["2025-04-01T00:00:00Z", "2025-04-10T12:10:00Z"];
    expect(days.map((now) => planStateOf(bought, at(now), "en").nextUntil)).toEqual([until, until]);
  });
});

test("only what a card or PayPal pays can become a larger plan there", () => {
  const sold = (code: string, rank: number) =>
    normalizeSubscriptionPlan({ code, rank, price_cn_monthly: 100, price_intl_monthly: 100 });
  const plans = [sold("home", 1), sold("family", 2)];
  const choiceFor = (payment_provider: string, region: "CN" | "Global") => {
    const subscription = plan({ payment_provider, current_period_end: "2999-01-01T00:00:00Z" });
    return planChoice(plans[1]!, "monthly", { subscription, plans, region, mayChangeCycle: false });
  };
  const providers = ["stripe", "paypal", "google", "apple", "wechat"];
  expect(providers.map((provider) => choiceFor(provider, "Global"))).toEqual([
    "upgrade",
    "upgrade",
    undefined,
    undefined,
    undefined,
  ]);
  expect(choiceFor("wechat", "CN")).toBe("upgrade");
});

describe("pools", () => {
  const pool = (type: string, left: number, expire_at?: string | null) => ({
    type,
    amount_initial: 100,
    amount_remaining: left,
    ...(expire_at !== undefined && { expire_at }),
  });

  test("credits of one kind stand together, those that end first before the others", () => {
    const cards = buildPoolCards([
      pool("permanent", 0.1, null),
      pool("permanent", 0.2, "2025-05-01T02:00:00+02:00"),
      pool("permanent", 0.1, "2025-05-01T00:00:00Z"),
      pool("daily", 0),
      pool("gift", 3),
      pool("promise", 4),
    ]);
    expect(cards.map(({ type, remaining }) => [type, remaining])).toEqual([
      ["monthly", 0],
      ["permanent", 0.4],
      ["other", 7],
    ]);
    expect(cards[1]?.batches).toEqual([
      { expireAt: "2025-05-01T00:00:00.000Z", noExpiry: false, remaining: 0.3, initial: 200 },
      { expireAt: undefined, noExpiry: true, remaining: 0.1, initial: 100 },
    ]);
  });

  test.each([
    [20, 0.2, "warning"],
    [20.001, 0.20001, "brand"],
    [0, 0, "exhausted"],
    [150, 1, "brand"],
  ])("%s of 100", (remaining, ratio, tone) => {
    expect(creditPoolProgress({ initial: 100, remaining })).toEqual({ ratio, tone });
    expect(creditPoolProgress({ initial: 0, remaining })).toBeUndefined();
  });
});

describe("usage", () => {
  test("the year is whole weeks that end today", () => {
    const year = yearUntil("2025-03-19");
    expect(year).toEqual({ start: "2024-03-28", end: "2025-03-19" });
    expect(buildUsageInterval([], year)).toHaveLength(357);
    expect(yearBefore(year)).toEqual({ start: "2023-04-01", end: "2024-03-27" });
  });

  test("days follow each other over leap days, changes of the clock and the new year", () => {
    const days = buildUsageInterval(
      [
        { date: "2024-02-29", total: 0.1 },
        { date: "2024-02-29", total: 0.2 },
      ],
      { start: "2023-12-30", end: "2024-11-05" },
    );
    expect(new Set(days.map(({ date }) => date)).size).toBe(312);
    expect(days.filter(({ total }) => total)).toEqual([{ date: "2024-02-29", total: 0.3 }]);
    expect(monthsOf(days).map(({ date }) => date)[0]).toBe("2024-01-01");
    expect(monthsOf(days, true).map(({ date }) => date)[0]).toBe("2023-12-01");
  });

  test("the cloud is asked up to this moment", () => {
    const now = new Date(2025, 2, 19, 9);
    expect(boundsOf({ start: "2025-03-01", end: "2025-03-19" }, now)).toEqual({
      startTime: new Date(2025, 2, 1).toISOString(),
      endTime: now.toISOString(),
    });
    expect(boundsOf({ start: "2025-03-01", end: "2025-03-10" }, now).endTime).toBe(new Date(2025, 2, 11).toISOString());
  });

  test.each([
    [7, [0, 2, 4, 6, 8]],
    [100, [0, 25, 50, 75, 100]],
    [130, [0, 50, 100, 150]],
    [41, [0, 20, 40, 60]],
    [1, [0, 0.25, 0.5, 0.75, 1]],
    [0, [0]],
  ])("an axis for %s", (max, ticks) => expect(niceTicks(max)).toEqual(ticks));
});
