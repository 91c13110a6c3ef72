import { createHash, randomUUID } from "node:crypto";
import { count, filledText, flag, oneOf, optional, plainRecord, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import type { Cloud } from "../cloud.ts";
import { type Envelope, Refusal } from "../envelopes.ts";
import { family, type Member, signedAiBearer } from "../families.ts";
import type { PaymentOrder } from "../state.ts";
import { billingEnvelope } from "./endpoints.ts";
import { hostProduct, PACKS, planOf, PLANS } from "./plans.ts";
import { pageOf } from "./provider-page-address.ts";
import { type Wish, wishOf } from "./purchases.ts";

const BASE = "/api/vorn/v1/cloud";

const iso = (seconds: number) => new Date(seconds * 1000).toISOString();

/** Refusals say in their code what is wrong with the purchase. */
export const paymentEnvelope: Envelope = {
  success: (data) => data,
  failure: (refusal) => ({
    ...(billingEnvelope.failure(refusal) as object),
    ...refusal.meta,
    code: refusal.reason,
  }),
};

export const isPayment = (path: string): boolean =>
  new RegExp(
    `^${BASE}/(payment-capabilities|checkouts|orders|boosters|booster-orders|cloud-host|subscriptions$|subscriptions/(pending|credit-quotes|upgrade-quotes|current/upgrade))`,
  ).test(path);

const titleOf = ({ plan_code: plan, booster_code: booster, product_code: host }: Wish) =>
  host
    ? hostProduct(host)?.name
    : plan
      ? planOf(plan).name
      : `${(PACKS.find(({ code }) => code === booster)?.milli ?? 0) / 1000}`;

function checkoutOf({ purchases, now }: Cloud, order: PaymentOrder) {
  const wish = { ...order.bought, ...wishOf(order) } as Wish;
  return {
    checkout_id: order.id,
    business_order_no: order.no,
    product_type: wish.product_type,
    intent: wish.intent,
    state: order.state,
    fulfillment_state: order.delivery,
    amount_minor: order.amount,
    currency: order.currency,
    product: { title: titleOf(wish), billing_cycle: wish.billing_cycle },
    expires_at: iso(order.expiresAt),
    server_time: iso(now()),
    available_providers: ["wechat", "alipay"],
    ...(order.state === "pending" && { cashier_url: purchases.cashierOf(order) }),
    poll_after_ms: 1500,
    refunds: order.refunds.map(({ amount }) => ({
      status: "succeeded",
      amount_minor: amount,
      currency: order.currency,
    })),
    request: wishOf(order),
    ...(wish.product_type === "cloud_host" && { domain_result: { order_no: order.no } }),
  };
}

const checkoutRequest = record({
  product_type: oneOf("credit_subscription", "credit_booster", "cloud_host"),
  intent: filledText(40),
  plan_code: optional(text(100)),
  billing_cycle: optional(oneOf("monthly", "yearly")),
  booster_code: optional(text(100)),
  product_code: optional(text(100)),
  subscription_id: optional(text(100)),
  quote_id: optional(text(100)),
  replace_checkout_id: optional(text(100)),
});

const needsRegion = ({ cloud }: Member, region: Cloud["region"]) => {
  if (cloud.region !== region) throw new Refusal("forbidden", "region_unavailable");
};
const cardReference = (card: object) => createHash("sha256").update(JSON.stringify(card)).digest("hex");

/** Providers' orders count as paid only when what they were for is there. */
const statusOf = ({ state, delivery }: PaymentOrder) => {
  if (delivery === "processing") return "pending";
  return delivery === "failed" ? "failed" : state;
};
const isOpen = (order: PaymentOrder) => order.state === "pending";
/** What the provider's own page says. */
const sessionOf = (order: PaymentOrder) => (isOpen(order) ? "open" : order.charges.length ? "complete" : "expired");

const orderOf = (order: PaymentOrder) => ({
  order_type: "subscribe",
  order_no: order.id,
  subscription_id: order.createdAt,
  amount: order.amount,
  currency: order.currency,
  payment_provider: order.provider,
  billing_cycle: wishOf(order).billing_cycle,
  plan_code: wishOf(order).plan_code,
  status: statusOf(order),
  expires_at: iso(order.expiresAt),
  provider_session_status: sessionOf(order),
  payment_recheck_available: order.provider === "paypal" && isOpen(order),
  payment_confirmation_pending: order.delivery === "processing",
});

function quoteOf(cloud: Cloud, order: PaymentOrder) {
  const { card } = cloud.billing.bookOf(order.owner);
  const isMissing = cloud.purchases.trouble.cardMissing && !card;
  const shown = card ?? { brand: "visa", last4: "4242" };
  const wish = wishOf(order);
  return {
    quote_id: order.id,
    state: statusOf(order) === "paid" ? "applied" : statusOf(order),
    expires_at: iso(order.expiresAt),
    ...(order.state === "pending" && { payment_url: pageOf(order) }),
    payment_method_status: isMissing ? "missing" : "ready",
    ...(!isMissing && {
      payment_method: {
        reference: cardReference(shown),
        brand: shown.brand,
        last4: shown.last4,
        renewal_enabled: true,
      },
    }),
    terms: {
      currency: order.currency,
      payment_provider: order.provider,
      target_plan_code: wish.plan_code,
      subscription_id: Number(wish.subscription_id),
      billing_cycle: wish.billing_cycle,
      target_price: order.price,
      credit_amount: order.credit,
      amount_due: order.amount,
      renewal_enabled: true,
    },
  };
}

const packOf = (code: string) => PACKS.find((pack) => pack.code === code);
const boosterOf = (order: PaymentOrder) => {
  const code = wishOf(order).booster_code ?? "";
  const milli = packOf(code)?.milli ?? 0;
  return {
    order_no: order.id,
    booster_code: code,
    name: `${milli / 1000}`,
    payment_provider: order.provider,
    status: statusOf(order),
    amount: order.amount,
    currency: order.currency,
    credit_amount: Math.trunc(milli / 1000),
    credit_amount_milli: String(milli),
    expires_at: iso(order.expiresAt),
    provider_session_status: sessionOf(order),
    ...(order.state === "pending" && { payment_url: pageOf(order) }),
  };
};

const pendingOrder = ({ cloud, account }: Member) => {
  const order = cloud.purchases
    .ofAccount(account.id)
    .find((one) => one.way === "page" && cloud.purchases.isUnfinished(one) && wishOf(one).intent === "subscribe");
  if (!order) throw new Refusal("not_found", "no pending order");
  return order;
};

export const payments = family(signedAiBearer, paymentEnvelope, (route) => [
  route("GET", `${BASE}/payment-capabilities`, noBody, (_asked, { cloud }) => {
    const pairs = PLANS.slice(1).flatMap(({ code }) => [`${code}:monthly`, `${code}:yearly`]);
    const operations = [
      ...["subscribe", "renew", "upgrade"].map((intent) => ["credit_subscription", intent]),
      ["credit_booster", "purchase"],
      ...["create", "renew", "change"].map((intent) => ["cloud_host", intent]),
    ];
    return cloud.region === "CN"
      ? {
          region: "CN",
          unified_checkout: {
            enabled: true,
            zero_cash_enabled: true,
            cashier_origin: cloud.purchases.cashierOrigin,
            credit_upgrade_replacement: true,
            subscription_credit_transfer: !cloud.purchases.trouble.noCreditTransfer,
            providers: ["wechat", "alipay"],
            operations: operations.map(([type, intent]) => ({
              product_type: type,
              intent,
              enabled: true,
              zero_cash_enabled: true,
            })),
          },
        }
      : {
          region: "US",
          vorn_subscription_checkout_enabled: true,
          vorn_booster_checkout_enabled: true,
          paypal_checkout_enabled: true,
          paypal_subscription_upgrade_enabled: true,
          paypal_cloud_host_convert_enabled: true,
          paypal_recurring_enabled: true,
          paypal_recurring_plans: pairs,
        };
  }),

  // Paid by a code.
  route("GET", `${BASE}/checkouts`, noBody, (_asked, { cloud, account }) => ({
    items: cloud.purchases
      .ofAccount(account.id)
      .filter((order) => order.way === "code" && cloud.purchases.isUnfinished(order))
      .map((order) => checkoutOf(cloud, order)),
  })),
  route(
    "POST",
    `${BASE}/checkouts`,
    record({ idempotency_key: filledText(100), request: checkoutRequest }),
    ({ body }, member) => {
      needsRegion(member, "CN");
      const { cloud, account } = member;
      const order = cloud.purchases.order(account.id, body.request, { way: "code", key: body.idempotency_key });
      return checkoutOf(cloud, order);
    },
  ),
  route("GET", `${BASE}/checkouts/:id`, noBody, ({ params }, { cloud, account }) =>
    checkoutOf(cloud, cloud.purchases.find(account.id, params.id)),
  ),
  route("POST", `${BASE}/checkouts/:id/cancel`, noBody, ({ params }, { cloud, account }) =>
    checkoutOf(cloud, cloud.purchases.cancel(cloud.purchases.find(account.id, params.id))),
  ),
  route("POST", `${BASE}/checkouts/:id/cashier-access`, noBody, ({ params }, { cloud, account }) =>
    checkoutOf(cloud, cloud.purchases.find(account.id, params.id)),
  ),
  route(
    "POST",
    `${BASE}/subscriptions/credit-quotes`,
    record({
      plan_code: filledText(100),
      allow_replacement: optional(flag),
      billing_cycle: optional(oneOf("monthly", "yearly")),
      operation: optional(oneOf("upgrade", "renew")),
    }),
    ({ body }, { cloud, account }) => {
      const { purchases } = cloud;
      const plan = purchases.runningPlan(account.id);
      if (purchases.ofAccount(account.id).some((one) => purchases.isUnfinished(one) && wishOf(one).intent === "renew"))
        throw new Refusal("conflict", "you have already purchased the next period; upgrade after it activates");
      const operation = body.operation ?? "upgrade";
      const wish: Wish = {
        intent: operation,
        plan_code: body.plan_code,
        billing_cycle: body.billing_cycle ?? plan.cycle,
        subscription_id: String(plan.id ?? plan.startsAt),
      };
      const unpaid = purchases
        .ofAccount(account.id)
        .find((one) => one.way === "code" && one.state === "pending" && wishOf(one).intent === "upgrade");
      const quote = purchases.quote(account.id, wish, { way: "code" });
      return {
        id: quote.id,
        subscription_id: Number(wish.subscription_id),
        target_plan_code: wish.plan_code,
        billing_cycle: wish.billing_cycle,
        operation,
        amount_due: quote.amount,
        target_price: quote.price,
        credit: quote.credit,
        ...purchases.basisOf(plan),
        currency: quote.currency,
        state: unpaid && body.allow_replacement ? "preview" : quote.state,
        ...(unpaid && body.allow_replacement && { replacement: { checkout_id: unpaid.id } }),
        expires_at: iso(quote.expiresAt),
      };
    },
  ),

  // Paid on a provider's page.
  route(
    "POST",
    `${BASE}/subscriptions`,
    record({
      plan_code: filledText(100),
      billing_cycle: oneOf("monthly", "yearly"),
      payment_provider: oneOf("stripe", "paypal"),
      checkout_client: text(40),
    }),
    ({ body }, member) => {
      needsRegion(member, "Global");
      const { cloud, account } = member;
      const wish: Wish = {
        product_type: "credit_subscription",
        intent: "subscribe",
        plan_code: body.plan_code,
        billing_cycle: body.billing_cycle,
      };
      const order = cloud.purchases.order(account.id, wish, { way: "page", provider: body.payment_provider });
      return { order_no: order.id, redirect_url: pageOf(order) };
    },
  ),
  route("GET", `${BASE}/subscriptions/pending`, noBody, (_asked, member) => ({ order_no: pendingOrder(member).id })),
  route("POST", `${BASE}/subscriptions/pending/recheck`, record({ order_no: filledText(100) }), () => ({
    success: true,
  })),
  route(
    "POST",
    `${BASE}/subscriptions/pending/cancel`,
    record({ subscription_id: count }),
    ({ body }, { cloud, account }) => {
      const order = cloud.purchases
        .ofAccount(account.id)
        .findLast((one) => one.way === "page" && one.createdAt === body.subscription_id);
      if (order) cloud.purchases.cancel(order);
      return { success: true };
    },
  ),
  route("GET", `${BASE}/orders/:no/status`, noBody, ({ params }, { cloud, account }) =>
    orderOf(cloud.purchases.find(account.id, params.no)),
  ),
  route("POST", `${BASE}/orders/:no/resume-checkout`, plainRecord, ({ params }, { cloud, account }) => {
    const order = cloud.purchases.find(account.id, params.no);
    if (order.state !== "pending") throw new Refusal("conflict", "order_closed");
    return { redirect_url: pageOf(order) };
  }),

  // Moving to another plan with the saved card.
  route(
    "POST",
    `${BASE}/subscriptions/current/upgrade-quote`,
    record({ plan_code: filledText(100), payment_provider: oneOf("stripe", "paypal") }),
    ({ body }, member) => {
      needsRegion(member, "Global");
      const { cloud, account } = member;
      const plan = cloud.purchases.runningPlan(account.id);
      const unfinished = cloud.purchases
        .ofAccount(account.id)
        .find((one) => one.way === "card" && cloud.purchases.isUnfinished(one));
      if (unfinished) return quoteOf(cloud, unfinished);
      const wish: Wish = {
        product_type: "credit_subscription",
        intent: "upgrade",
        plan_code: body.plan_code,
        billing_cycle: plan.cycle,
        subscription_id: String(plan.id ?? plan.startsAt),
      };
      return quoteOf(cloud, cloud.purchases.quote(account.id, wish, { way: "card", provider: body.payment_provider }));
    },
  ),
  route("GET", `${BASE}/subscriptions/upgrade-quotes/:id`, noBody, ({ params }, { cloud, account }) =>
    quoteOf(cloud, cloud.purchases.find(account.id, params.id)),
  ),
  route("POST", `${BASE}/subscriptions/upgrade-quotes/:id/recheck`, plainRecord, ({ params }, { cloud, account }) =>
    quoteOf(cloud, cloud.purchases.find(account.id, params.id)),
  ),
  route("POST", `${BASE}/subscriptions/upgrade-quotes/:id/cancel`, plainRecord, ({ params }, { cloud, account }) =>
    quoteOf(cloud, cloud.purchases.cancel(cloud.purchases.find(account.id, params.id))),
  ),
  route(
    "POST",
    `${BASE}/subscriptions/upgrade-quotes/:id/payment-method`,
    record({ session_id: optional(text(100)) }),
    ({ body }, { cloud, account }) => {
      const session = body.session_id;
      if (session)
        return { completed: cloud.billing.bookOf(account.id).card?.session === session, session_id: session };
      const fresh = randomUUID();
      return {
        completed: false,
        session_id: fresh,
        redirect_url: `https://checkout.stripe.com/c/setup/${account.id}/${fresh}`,
      };
    },
  ),
  route(
    "POST",
    `${BASE}/subscriptions/current/upgrade`,
    record({
      quote_id: filledText(100),
      payment_provider: oneOf("stripe", "paypal"),
      checkout_client: text(40),
      payment_method_reference: optional(text(100)),
    }),
    ({ body }, { cloud, account }) => {
      const { purchases } = cloud;
      const order = purchases.find(account.id, body.quote_id);
      if (order.state === "expired" || order.state === "canceled") throw new Refusal("conflict", "quote_expired");
      if (order.amount > 0 && body.payment_provider === "stripe") {
        const { payment_method: card } = quoteOf(cloud, order);
        if (!card || card.reference !== body.payment_method_reference)
          throw new Refusal("conflict", "payment_method_changed");
      }
      // Whoever submits twice pays twice: nothing here keeps a client from it.
      if (order.amount === 0) purchases.pay(order);
      else if (body.payment_provider === "paypal" || purchases.trouble.cardAsks) order.state = "pending";
      else purchases.pay(order);
      return quoteOf(cloud, order);
    },
  ),

  route("GET", `${BASE}/boosters`, noBody, (_asked, { cloud, account }) => ({
    packs: PACKS.map(({ code, milli }) => ({
      code,
      name: `${milli / 1000}`,
      credit_amount: milli / 1000,
      credit_amount_milli: String(milli),
      price: cloud.purchases.priceOf(code, undefined),
      currency: cloud.region === "CN" ? "CNY" : "USD",
      expire_days: 0,
    })),
    plan_eligible: !cloud.billing.trouble.sellsNoBoosters,
    balance_booster: cloud.billing.bookOf(account.id).bought.reduce((sum, { milli }) => sum + milli, 0) / 1000,
  })),
  route(
    "POST",
    `${BASE}/booster-orders`,
    record({
      booster_code: filledText(100),
      payment_provider: oneOf("stripe", "paypal"),
      idempotency_key: filledText(100),
    }),
    ({ body }, member) => {
      needsRegion(member, "Global");
      const { cloud, account } = member;
      const wish: Wish = { product_type: "credit_booster", intent: "purchase", booster_code: body.booster_code };
      const made = { way: "page", provider: body.payment_provider, key: body.idempotency_key } as const;
      return boosterOf(cloud.purchases.order(account.id, wish, made));
    },
  ),
  route("GET", `${BASE}/booster-orders`, noBody, (_asked, { cloud, account }) => ({
    items: cloud.purchases
      .ofAccount(account.id)
      .filter((order) => order.way === "page" && wishOf(order).booster_code && cloud.purchases.isUnfinished(order))
      .map(boosterOf),
  })),
  route("GET", `${BASE}/booster-orders/:no`, noBody, ({ params }, { cloud, account }) =>
    boosterOf(cloud.purchases.find(account.id, params.no)),
  ),
  ...(["cancel", "resume", "recheck"] as const).map((action) =>
    route("POST", `${BASE}/booster-orders/:no/${action}`, plainRecord, ({ params }, { cloud, account }) => {
      const order = cloud.purchases.find(account.id, params.no);
      return boosterOf(action === "cancel" ? cloud.purchases.cancel(order) : order);
    }),
  ),
]);
