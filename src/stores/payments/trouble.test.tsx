import { expect, test } from "vitest";
import { randomFrom } from "#shared/random.ts";
import { rentPurchase } from "#src/components/cloud-host/rental-purchases.ts";
import { readUnfinishedRents } from "#src/components/cloud-host/unfinished-rents.ts";
import type { Purchase } from "#src/components/payments/purchase-dialog.tsx";
import type { AccountOrder } from "#src/components/profile/credits/account-orders.ts";
import { lookAtBegunOrders } from "#src/components/profile/credits/order-ends.ts";
import { readUnfinished } from "#src/components/profile/credits/unfinished-orders.tsx";
import { boosterPurchase, planPurchase } from "#src/components/profile/credits/wishes.ts";
import { clearAllAuthState } from "#src/services/account/index.ts";
import { fetchCurrentSubscription, fetchSubscriptionPlans, planChoice } from "#src/services/billing/index.ts";
import { fetchCloudHostProducts, recoverCloudProvision } from "#src/services/cloud-hosts/calls.ts";
import { begunOrders } from "#src/services/payments/begun-orders.ts";
import { fetchCreditBoosters } from "#src/services/payments/boosters.ts";
import { checkoutCompleted, isCheckoutOver } from "#src/services/payments/checkout.ts";
import { isQuoteOver } from "#src/services/payments/subscription-upgrades.ts";
import { payingPage } from "#test/support/paying-page.ts";
import { until } from "#test/support/until.ts";
import { isOtherAmount, PaymentCheckoutRun } from "./checkout-run.ts";
import { isAgreed, isOrderOver, ProviderRun } from "./provider-run.ts";
import { UpgradeRun } from "./upgrade-run.ts";

/** `npm run mixes -- purchases` plays many more, or one alone. */
const seeds = process.env["PURCHASES_MIX"]?.split(",").map(Number) ?? [1, 2, 3, 4, 5, 6];
const STEPS = 16;
const LATE = "late";
const BASE = "/api/vorn/v1/cloud";

/** What the dialog of a purchase shows, and what can be done in it. */
type Shown = {
  says: "nothing" | "trouble" | "price" | "payable" | "waits" | "over" | "choice" | "done";
  /** What a press on its main button does. */
  press: (() => unknown) | undefined;
  cancel?: () => unknown;
  /** The order that can be paid now. */
  order?: string | undefined;
};
type Dialog = {
  show: () => Shown;
  isBusy: () => boolean;
  close: () => void;
  /** The page is gone, and with it everything that it would have tidied up. */
  vanish: () => void;
};

function dialogOf(purchase: Purchase, terms: Awaited<ReturnType<typeof termsOf>>): Dialog {
  if (purchase.way === "scan") {
    const { request, amount, currency } = terms!;
    const { occasion, resumeCheckoutId } = purchase;
    const run = new PaymentCheckoutRun({ request, occasion, resumeCheckoutId, agreed: { amount, currency } });
    const end = run.start();
    const show = (): Shown => {
      const state = run.store.getState();
      const { checkout, cashier, pending, otherPending } = state;
      const [first] = [...pending, ...otherPending];
      if (!checkout && first) return { says: "choice", press: () => run.resume(first) };
      if (!checkout) return { says: state.error ? "trouble" : "nothing", press: run.retry };
      if (checkoutCompleted(checkout)) return { says: "done", press: run.leave };
      if (isCheckoutOver(checkout)) return { says: "over", press: request.quote_id ? undefined : run.startNew };
      if (isOtherAmount(state)) return { says: "price", press: run.agree, cancel: run.cancel };
      if (checkout.state !== "pending") return { says: "waits", press: run.retry };
      return { says: "payable", press: run.retry, cancel: run.cancel, order: cashier && checkout.checkout_id };
    };
    const close = () => {
      run.leave();
      end();
    };
    return { show, isBusy: () => run.store.getState().busy, close, vanish: end };
  }
  if (purchase.way === "upgrade") {
    const run = new UpgradeRun(purchase.selection, () => {}, purchase.quoteId);
    const end = run.start();
    const show = (): Shown => {
      const { quote, error } = run.store.getState();
      if (!quote) return { says: error ? "trouble" : "nothing", press: run.retry };
      if (quote.state === "paid") return { says: "done", press: () => {} };
      if (isOrderOver(quote) || isQuoteOver(quote)) return { says: "over", press: run.retry };
      if (quote.state !== "quoted") return { says: "waits", press: run.retry, order: quote.paymentUrl && quote.id };
      return { says: "price", press: () => run.pay(quote) };
    };
    return { show, isBusy: () => run.store.getState().busy, close: end, vanish: end };
  }
  if (purchase.way !== "provider") throw new Error("no plan is bought like this");
  const run = new ProviderRun(purchase.desk, purchase.agreed, () => {}, purchase.order);
  const end = run.start();
  const pay = () => run.pay("stripe");
  const show = (): Shown => {
    const { order, other, error, agreed, isOpened } = run.store.getState();
    if (!order && other) return { says: "choice", press: run.takeOther, cancel: run.cancel };
    if (!order) return { says: error ? "trouble" : "nothing", press: error ? run.retry : pay };
    if (order.state === "paid") return { says: "done", press: () => {} };
    if (isOrderOver(order)) return { says: "over", press: run.chooseAgain };
    if (order.confirming) return { says: "waits", press: run.retry };
    if (!isAgreed(order, agreed)) return { says: "price", press: run.agree, cancel: run.cancel };
    return {
      says: "payable",
      press: isOpened ? run.retry : pay,
      cancel: run.cancel,
      order: isOpened ? order.id : undefined,
    };
  };
  return { show, isBusy: () => run.store.getState().busy, close: end, vanish: end };
}

const termsOf = (purchase: Purchase) =>
  purchase.way === "scan" && typeof purchase.terms === "function"
    ? purchase.terms(new AbortController().signal)
    : Promise.resolve(purchase.way === "scan" && typeof purchase.terms !== "function" ? purchase.terms : undefined);

test.each(seeds)("whatever goes wrong, one wish is paid once and delivered once: mix %i", async (seed) => {
  const random = randomFrom(seed);
  const pick = <T,>(from: readonly T[]): T => from[random(from.length)]!;
  const tell = (what: string) => process.env["PURCHASES_TOLD"] && console.info(what);
  const region = pick(["CN", "Global"] as const);
  const { home, cloud, book, orders, signIn } = await payingPage(region);

  const wish = pick(
    region === "CN"
      ? (["subscribe", "renew", "upgrade", "booster", "rent"] as const)
      : (["subscribe", "upgrade", "booster", "rent"] as const),
  );
  if (wish === "subscribe") delete book.plan;
  tell(`${region} ${wish}`);

  /** As the page offers it at this moment; undefined when it offers nothing. */
  const choose = async (): Promise<Purchase | undefined> => {
    if (wish === "rent") {
      const products = await fetchCloudHostProducts();
      return rentPurchase(products[0]!, products);
    }
    if (wish === "booster") return boosterPurchase((await fetchCreditBoosters()).packs[0]!);
    const [plans, subscription] = await Promise.all([fetchSubscriptionPlans(), fetchCurrentSubscription()]);
    const plan = plans.find(({ code }) => code === (wish === "renew" ? "home" : "family"))!;
    const choice = planChoice(plan, "monthly", { subscription, plans, region, mayChangeCycle: region === "CN" });
    return choice && planPurchase({ plan, cycle: "monthly", choice, subscription, nameOf: (code) => code });
  };

  const kept = () => orders().reduce((sum, { charges, refunds }) => sum + charges.length - refunds.length, 0);
  const isThere = () => orders().some(({ delivery }) => delivery === "succeeded");

  /** Two windows, each with a storage of its own. */
  const windows = [0, 1].map(() => ({
    stored: [] as [string, string][],
    dialog: undefined as Dialog | undefined,
    purchase: undefined as Purchase | undefined,
    terms: undefined as Awaited<ReturnType<typeof termsOf>>,
  }));
  let here = windows[0]!;
  const goTo = (next: typeof here) => {
    here.stored = Array.from({ length: sessionStorage.length }, (_, at) => {
      const name = sessionStorage.key(at) ?? "";
      return [name, sessionStorage.getItem(name) ?? ""];
    });
    sessionStorage.clear();
    for (const [name, value] of next.stored) sessionStorage.setItem(name, value);
    here = next;
  };
  /** Also those of pages that have died since. */
  const opened: Dialog[] = [];
  const open = (...of: Parameters<typeof dialogOf>) => {
    here.dialog = dialogOf(...of);
    opened.push(here.dialog);
  };
  const settled = () => until(() => !here.dialog?.isBusy());
  const begin = async (chosen: () => Promise<Purchase | undefined> = choose) => {
    here.purchase = await chosen().catch(() => undefined);
    here.terms = here.purchase && (await termsOf(here.purchase).catch(() => undefined));
    if (!here.purchase || (here.purchase.way === "scan" && !here.terms)) return;
    open(here.purchase, here.terms);
    await settled();
  };
  const pay = (how: "now" | "late" | "twice" | "never" | "stuck") => {
    const id = here.dialog?.show().order;
    const order = orders().find((one) => one.id === id || one.no === id);
    // A phone says so when there is nothing to pay any more.
    if (order?.state === "pending") cloud.purchases.pay(order, how);
  };

  /** The unfinished orders that the page shows. They may be old by the time somebody goes on with one. */
  let rows: AccountOrder[] = [];

  const hows = ["now", "late", "twice", "never"] as const;
  const steps = {
    press: async () => {
      const { press } = here.dialog?.show() ?? {};
      if (press) await press();
      // The price has to be asked for again.
      else if (here.dialog) steps.close();
      else if (!isThere()) await begin();
    },
    pay: () => pay(pick(wish === "rent" ? [...hows, "stuck" as const] : hows)),
    /** The user asks for the device that was paid and didn't come. */
    recover: async () => {
      const owed = orders().find(({ state, delivery }) => state === "paid" && delivery === "failed");
      if (owed && wish === "rent") await recoverCloudProvision(owed.no, pick(["first", "second"])).catch(() => {});
    },
    list: async () => {
      rows = await (wish === "rent" ? readUnfinishedRents() : readUnfinished()).catch(() => rows);
    },
    goOn: async () => {
      const [row] = rows;
      if (row && !here.dialog) await begin(() => Promise.resolve(row.again((code) => code)));
    },
    cancel: () => here.dialog?.show().cancel?.(),
    reload: async () => {
      const { dialog, purchase, terms } = here;
      if (!dialog || !purchase) return;
      dialog.vanish();
      open(purchase, terms);
      await settled();
    },
    close: () => {
      here.dialog?.close();
      here.dialog = undefined;
    },
    restart: () => {
      for (const one of windows) {
        one.dialog?.close();
        Object.assign(one, { stored: [], dialog: undefined });
      }
      sessionStorage.clear();
    },
    /** The application dies with a request on its way, which the cloud gets much later. */
    dieAsking: async () => {
      const takeBack = cloud.fail(`POST ${BASE}/*`, { hold: LATE });
      const { dialog } = here;
      const asking = dialog ? dialog.show().press?.() : begin();
      void Promise.resolve(asking);
      await until(() => home.world.holds.names.includes(LATE) || !here.dialog?.isBusy());
      takeBack();
      steps.restart();
    },
    release: () => home.world.holds.release(LATE),
    signOut: () => {
      clearAllAuthState();
      expect(sessionStorage).toHaveLength(0);
      for (const one of windows) Object.assign(one, { stored: [], dialog: undefined });
      signIn();
    },
    otherWindow: () => goTo(windows[here === windows[0] ? 1 : 0]!),
    dearer: () => void (cloud.purchases.trouble.dearer += 100),
    later: () => home.world.putForward(pick([1, 60, 600]) * 1000),
  };
  const names = ["press", "press", "press", "press", "pay", ...(Object.keys(steps) as (keyof typeof steps)[])] as const;

  for (let step = 0; step < STEPS; step++) {
    const fault = pick(["none", "none", "reset", "lost-answer", "lost-answer"] as const);
    const asked = `${pick(["GET", "POST", "POST"])} ${BASE}/*`;
    const takeBack = fault === "none" ? undefined : cloud.fail(asked, fault);
    const name = pick(names);
    await steps[name]();
    await settled();
    takeBack?.();
    tell(
      `${name.padEnd(12)} ${fault === "none" ? "" : `${fault} ${asked}`} → ${here.dialog?.show().says ?? "closed"}; ${orders()
        .map(({ state, delivery }) => `${state}/${delivery}`)
        .join(" ")}`,
    );
    expect(kept(), `step ${step}, ${name}: more than one payment was kept`).toBeLessThanOrEqual(1);
  }

  steps.release();
  // Whoever goes on gets there.
  for (let more = 0; !isThere(); more++) {
    expect(more, "it never comes to an end").toBeLessThan(40);
    await steps.press();
    await settled();
    pay("now");
    await steps.recover();
    await home.world.putForward(61_000);
    tell(`end: ${here.dialog?.show().says ?? "closed"}`);
    if (here.dialog?.show().says === "trouble" && more % 5 === 4) steps.close();
  }
  expect([kept(), orders().filter(({ delivery }) => delivery === "succeeded").length]).toEqual([1, 1]);
  // It shows as it is, or the dialog says that nothing is left to buy. A further order can be paid, too.
  const isTold = () => {
    const { says, order } = here.dialog?.show() ?? { says: "done" };
    const isFurther = orders().some((one) => (one.id === order || one.no === order) && one.state === "pending");
    return says === "done" || says === "trouble" || (says === "payable" && isFurther);
  };
  for (let more = 0; !isTold(); more++) {
    expect(more, `it goes on saying "${here.dialog?.show().says}"`).toBeLessThan(40);
    await steps.press();
    await settled();
  }

  // However each order has ended, nothing of it is left to tell once it was looked at and no dialog tells it.
  for (const dialog of opened) dialog.vanish();
  await home.world.putForward(3_600_000);
  const isOwed = orders().some(
    ({ delivery, charges, refunds }) => delivery === "failed" && charges.length > refunds.length,
  );
  await lookAtBegunOrders();
  if (!isOwed) expect(begunOrders()).toEqual([]);
});
