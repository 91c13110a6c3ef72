import { expect, onTestFinished, test } from "vitest";
import { boosterDesk, fetchCreditBoosters } from "#src/services/payments/boosters.ts";
import { begunOrders } from "#src/services/payments/begun-orders.ts";
import { fetchCurrentSubscription } from "#src/services/billing/index.ts";
import { PaymentCheckoutRun } from "#src/stores/payments/checkout-run.ts";
import { ProviderRun } from "#src/stores/payments/provider-run.ts";
import { UpgradeRun } from "#src/stores/payments/upgrade-run.ts";
import { showNoticesWith } from "#src/utils/notices.ts";
import { payingPage } from "#test/support/paying-page.ts";
import { until } from "#test/support/until.ts";
import { lookAtBegunOrders } from "./order-ends.ts";
import { readUnfinished } from "./unfinished-orders.tsx";

/** Orders more credits, and closes the dialog before anything is paid. */
async function orderedAndLeft(region: "CN" | "Global") {
  const opened = await payingPage(region);
  const told: string[] = [];
  const tell = (text: string) => told.push(text);
  onTestFinished(showNoticesWith({ info: tell, warning: tell, error: tell, success: tell }));
  const { code, price, currency } = (await fetchCreditBoosters()).packs[0]!;
  const agreed = { amount: price, currency };
  const run =
    region === "CN"
      ? new PaymentCheckoutRun({
          request: { product_type: "credit_booster", intent: "purchase", booster_code: code },
          agreed,
        })
      : new ProviderRun(boosterDesk(code), agreed, () => {});
  const leave = run.start();
  await until(() => !run.store.getState().busy);
  if (run instanceof ProviderRun) await run.pay("stripe");
  leave();
  await until(() => begunOrders().length === 1);
  return { ...opened, told, order: opened.orders()[0]! };
}

test.each([
  ["CN", "now", ["Your order is ready: 300 more credits"]],
  ["Global", "now", ["Your order is ready: 300 more credits"]],
  ["CN", "never", [expect.stringMatching(/^Your order couldn’t be set up: 300 more credits. You’ll get .+ back.$/)]],
  [
    "Global",
    "never",
    [expect.stringMatching(/^Your order couldn’t be set up: 300 more credits. You’ll get .+ back.$/)],
  ],
  ["Global", "nothing", []],
] as const)("%s: what is paid (%s) after its dialog has closed is told once", async (region, how, expected) => {
  const { home, cloud, told, order } = await orderedAndLeft(region);
  expect(await lookAtBegunOrders()).toMatchObject([{ state: "unpaid" }]);
  cloud.purchases.pay(order, how);
  // Nobody pays any more after an hour.
  await home.world.putForward(3_600_000);
  for (const _ of [1, 2]) await lookAtBegunOrders();
  expect([told, begunOrders()]).toEqual([expected, []]);
});

test("a refund that the cloud has told of isn't told again", async () => {
  const { home, cloud, told, order } = await orderedAndLeft("Global");
  cloud.purchases.pay(order, "never");
  await home.world.putForward(10_000);
  const target = { type: "account.order", params: { object_id: order.id } };
  cloud.notify("demo@example.com", { kind: "tolv.payment.refunded", template_key: "tolv.payment.refunded", target });
  await lookAtBegunOrders();
  expect([told, begunOrders()]).toEqual([[], []]);
});

test("an order whose way a gateway doesn't find isn't forgotten", async () => {
  const { cloud, order } = await orderedAndLeft("Global");
  cloud.fail("GET /api/vorn/v1/cloud/booster-orders/:id", { code: "not_found", reason: "" });
  expect([await lookAtBegunOrders(), begunOrders()]).toEqual([[], [{ kind: "booster", id: order.id }]]);
  expect(await lookAtBegunOrders()).toHaveLength(1);
});

test("whoever goes on with an order that was paid meanwhile buys nothing again", async () => {
  const { home, cloud, orders, order } = await orderedAndLeft("Global");
  const [listed] = await lookAtBegunOrders();
  cloud.purchases.pay(order);
  await home.world.putForward(2000);
  const purchase = listed!.again((code) => code);
  if (purchase.way !== "provider") throw new Error("it is paid on a provider's page");
  const run = new ProviderRun(purchase.desk, purchase.agreed, () => {}, purchase.order);
  onTestFinished(run.start());
  await until(() => !run.store.getState().busy);
  await run.pay("stripe");
  expect([run.store.getState().order?.state, orders().length]).toEqual(["paid", 1]);
});

test("an upgrade that waits at PayPal stands among the unfinished orders, and goes on from there", async () => {
  const { cloud, orders } = await payingPage("Global");
  const { id } = (await fetchCurrentSubscription())!;
  const selection = {
    planCode: "family",
    billingCycle: "monthly",
    expectedAmount: 2500,
    expectedCurrency: "USD",
  } as const;
  const upgrade = { ...selection, subscriptionId: String(id), provider: "paypal" } as const;
  const run = new UpgradeRun(upgrade, () => {});
  const leave = run.start();
  await until(() => run.store.getState().quote);
  await until(() => !run.store.getState().busy);
  await run.pay(run.store.getState().quote!);
  leave();
  await until(() => begunOrders().length === 1);
  const [row] = await readUnfinished();
  const again = row!.again((code) => code);
  if (again.way !== "upgrade") throw new Error("it is an upgrade");
  cloud.purchases.pay(orders()[0]!);
  const next = new UpgradeRun(again.selection, () => {}, again.quoteId);
  onTestFinished(next.start());
  await until(() => next.store.getState().quote);
  expect([row!.state, orders().length, next.store.getState().quote?.id]).toEqual(["unpaid", 1, orders()[0]!.id]);
});
