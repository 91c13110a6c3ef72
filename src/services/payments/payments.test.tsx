import { expect, onTestFinished, test, vi } from "vitest";
import { fetchCurrentSubscription, getAnnualDiscountSummary } from "#src/services/billing/index.ts";
import { normalizeSubscriptionPlan } from "#src/services/billing/plans.ts";
import { hostForTest } from "#test/support/host.ts";
import { payingPage } from "#test/support/paying-page.ts";
import { fetchPendingCheckouts } from "./checkout-calls.ts";
import { checkoutMatchesRequest, isCheckoutOver, parsePaymentCheckout, trustedCashierUrl } from "./checkout.ts";
import { paymentMoney } from "./money.ts";
import { internationalPaymentUrl, reserveInternationalPaymentWindow } from "./provider-pages.ts";
import {
  createSubscriptionUpgrade,
  parseSubscriptionUpgrade,
  submitSubscriptionUpgrade,
} from "./subscription-upgrades.ts";
import { closeUnpaidCheckoutForSwitch } from "./switching.ts";

test.each([
  ["https://checkout.stripe.com/c/pay/1", "stripe", false, true],
  ["https://www.paypal.com/checkoutnow/1", "paypal", false, true],
  ["https://www.sandbox.paypal.com/1", "paypal", false, true],
  ["https://invoice.stripe.com/i/1", "stripe", true, true],
  ["https://invoice.stripe.com/i/1", "stripe", false, false],
  ["https://invoice.stripe.com/i/1", "paypal", true, false],
  ["https://www.paypal.com/1", "stripe", false, false],
  ["http://checkout.stripe.com/1", "stripe", false, false],
  ["https://checkout.stripe.com:443/1", "stripe", false, false],
  ["https://checkout.stripe.com:8443/1", "stripe", false, false],
  ["https://me@checkout.stripe.com/1", "stripe", false, false],
  ["https://checkout.stripe.com.example/1", "stripe", false, false],
  ["javascript:alert(1)", "stripe", false, false],
] as const)("of the pages to pay on only the providers' own open: %s for %s", (address, provider, invoice, opens) => {
  expect(internationalPaymentUrl(address, provider, invoice)).toBe(opens ? address : undefined);
});

test.each(["main", "detached-chat"] as const)(
  "a page to pay on opens in the browser from a %s window",
  async (role) => {
    const { asked, open } = hostForTest();
    globalThis.desktop = await open(role);
    onTestFinished(() => void (globalThis.desktop = undefined));
    const address = "https://checkout.stripe.com/c/pay/1";
    await reserveInternationalPaymentWindow().open(address, "stripe");
    await expect.poll(() => asked.filter(({ value }) => value === address).length).toBe(1);
  },
);

const ORIGIN = "https://pay.example.com";
const token = `#token=${"a".repeat(16)}`;
test.each([
  [`${ORIGIN}/payment/checkout${token}`, ORIGIN, true],
  [`${ORIGIN}/payment/checkout${token}`, `${ORIGIN}/`, false],
  [`${ORIGIN}/payment/checkout?a=1${token}`, ORIGIN, false],
  [`${ORIGIN}/payment/checkout?${token}`, ORIGIN, false],
  [`${ORIGIN}:8443/payment/checkout${token}`, ORIGIN, false],
  [`https://me@pay.example.com/payment/checkout${token}`, ORIGIN, false],
  [`${ORIGIN}/payment/checkout${token.slice(0, -1)}`, ORIGIN, false],
  [`${ORIGIN}/payment/checkout#token=${"a".repeat(8192)}`, ORIGIN, false],
  [`http://pay.example.com/payment/checkout${token}`, "http://pay.example.com", false],
])("a code leads to the cashier alone: %s", (address, origin, isTrusted) => {
  expect(trustedCashierUrl(address, origin)).toBe(isTrusted ? address : undefined);
});

test.each([
  [1999, "USD", "$19.99"],
  [2000, "USD", "$20"],
  [500, "JPY", "¥500"],
  [1234, "KWD", "KWD 1.234"],
  [500, "¤", "¤ 500"],
])("%i of the smallest units of %s are %s", (amount, currency, text) => {
  expect(paymentMoney(amount, currency).replace("\u00a0", " ")).toBe(text);
});

const plan = (monthly: number, yearly: number, code = "home") =>
  normalizeSubscriptionPlan({ code, rank: 1, price_intl_monthly: monthly, price_intl_yearly: yearly });
test.each([
  [[plan(2000, 20_000)], { savingsRate: 1 / 6, varies: false }],
  [[plan(2000, 20_000), plan(1000, 12_000)], { savingsRate: 1 / 6, varies: true }],
  [[plan(2000, 24_000), plan(2000, 1, "free"), plan(0, 100)], undefined],
])("a year is compared with twelve months at today's price", (plans, summary) => {
  expect(getAnnualDiscountSummary(plans, "Global")).toEqual(summary);
});

const checkout = {
  checkout_id: "c",
  business_order_no: "n",
  product_type: "credit_subscription",
  amount_minor: 100,
  currency: "CNY",
};

test("a checkout is read as it came, and an unsound one isn't taken for anything", () => {
  const read = parsePaymentCheckout({
    ...checkout,
    poll_after_ms: 500,
    refunds: [{ amount_minor: 5, currency: "no" }, 7],
    request: { product_type: "credit_subscription", intent: "renew", subscription_id: 7 },
  });
  expect(read).toMatchObject({ state: "unknown", poll_after_ms: 1500, refunds: [{ status: "unknown" }] });
  const renewal = { product_type: "credit_subscription", intent: "renew" } as const;
  // A number isn't the text that was sent.
  expect(checkoutMatchesRequest(read, { ...renewal, subscription_id: "7" })).toBe(false);
  expect(checkoutMatchesRequest({ request: renewal }, { ...renewal, quote_id: "" })).toBe(true);
  for (const wrong of [{ amount_minor: 1.5 }, { amount_minor: -1 }, { currency: "" }, { checkout_id: "" }])
    expect(() => parsePaymentCheckout({ ...checkout, ...wrong })).toThrow("INVALID_CHECKOUT_RESPONSE");
});

test.each([
  [40, false],
  [100, true],
])("who never got what they paid 100 for, and %i of it back, can order the same again: %s", (back, isOver) => {
  const refunds = [{ status: "succeeded", amount_minor: back, currency: "CNY" }];
  const failed = { ...checkout, state: "paid", fulfillment_state: "failed", refunds };
  expect(isCheckoutOver(parsePaymentCheckout(failed))).toBe(isOver);
});

test("an order that the cloud still calls open after its cancellation isn't taken for closed", async () => {
  const { cloud, owner } = await payingPage("CN");
  cloud.purchases.orderElsewhere(owner, { product_type: "cloud_host", intent: "create", product_code: "cloud-s" });
  const [open = expect.fail()] = await fetchPendingCheckouts();
  const cancel = vi.spyOn(cloud.purchases, "cancel").mockImplementation((order) => order);
  onTestFinished(() => cancel.mockRestore());
  await expect(closeUnpaidCheckoutForSwitch(open)).rejects.toThrow("checkout_switch_unconfirmed");
});

test("a card that was charged another amount than the one shown is no success", async () => {
  const { cloud } = await payingPage("Global");
  const { id } = (await fetchCurrentSubscription()) ?? expect.fail();
  const selection = { subscriptionId: String(id), planCode: "family" };
  const quote = await createSubscriptionUpgrade(selection as Parameters<typeof createSubscriptionUpgrade>[0]);
  const order = cloud.purchases.all.find(({ state }) => state === "quoted") ?? expect.fail();
  order.amount += 500;
  order.price += 500;
  await expect(submitSubscriptionUpgrade(quote)).rejects.toThrow("SUBSCRIPTION_QUOTE_CHANGED");
});

test("an upgrade whose sums don't fit is refused, and a card without a sound reference isn't one", () => {
  const terms = {
    currency: "USD",
    payment_provider: "stripe",
    target_plan_code: "family",
    subscription_id: 7,
    billing_cycle: "monthly",
    target_price: 2500,
    credit_amount: 500,
    amount_due: 2000,
  };
  const card = { reference: "a".repeat(63), brand: "visa", last4: "4242" };
  const answer = { quote_id: "q", state: "applied", payment_method_status: "ready", payment_method: card, terms };
  expect(parseSubscriptionUpgrade(answer)).toMatchObject({ state: "paid", paymentMethodStatus: "unavailable" });
  expect(() => parseSubscriptionUpgrade({ ...answer, terms: { ...terms, amount_due: 2001 } })).toThrow();
});
