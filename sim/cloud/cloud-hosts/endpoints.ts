import { filledText, oneOf, optional, plainRecord, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { paymentEnvelope } from "../billing/payments.ts";
import { hostProduct, HOSTS } from "../billing/plans.ts";
import { pageOf } from "../billing/provider-page-address.ts";
import { type Wish, wishOf } from "../billing/purchases.ts";
import type { Cloud } from "../cloud.ts";
import { cloudApiEnvelope, Refusal } from "../envelopes.ts";
import { bearerOfAnyFamily, family, signedAiBearer } from "../families.ts";
import type { PaymentOrder, RentedHost } from "../state.ts";

const BILLING = "/api/vorn/v1/cloud/cloud-host";
const HOSTS_API = "/v1/api/cloudhost";
const NOTICES = "/v1/api/notifications";
const DAY = 86_400;
const CLAIMED_FOR = 60;
/** So long before a device's data goes its owner is told once more. */
const WARNED_BEFORE = 2 * DAY;

const iso = (seconds: number) => new Date(seconds * 1000).toISOString();

const pageIn = <T>(items: T[], query: URLSearchParams) => {
  const [page, limit] = [Number(query.get("page") ?? 1), Number(query.get("limit") ?? 20)];
  return { items: items.slice((page - 1) * limit, page * limit), has_more: items.length > page * limit };
};

const productOf = ({ region, purchases }: Cloud, code: string, provider?: string) => {
  const product = hostProduct(code);
  return (
    product && {
      product_code: code,
      display_name: product.name,
      description: "",
      spec_code: code,
      billing_cycle: "monthly",
      storage_gb: product.storageGb,
      cpu_cores: product.cpu,
      memory_gb: product.memoryGb,
      currency: purchases.currency,
      amount: purchases.priceOf(code, undefined),
      ...(region === "Global" && { provider: provider ?? "stripe" }),
    }
  );
};

const managedOf = ({ hosts, now, region }: Cloud, host: RentedHost) => {
  const status = hosts.statusOf(host);
  return {
    instance_id: host.id,
    subscription_id: host.subscription,
    device_sn: host.sn,
    source: host.source,
    status: host.expiresAt > now() ? "active" : "expired",
    resource_status: status,
    provision_step: hosts.stepOf(host),
    display_name: hostProduct(host.product)?.name,
    spec_code: host.product,
    product_code: host.product,
    provider: host.provider ?? "stripe",
    storage_gb: hostProduct(host.product)?.storageGb,
    expires_at: iso(host.expiresAt),
    grace_until: iso(hosts.keptUntil(host)),
    can_renew: status !== "destroyed" && host.expiresAt - now() < 31 * DAY,
    ...(host.renewedBy && host.expiresAt - now() >= 31 * DAY && { renewal_window: hosts.windowOf(host) }),
    can_upgrade: status === "ready" && host.product !== HOSTS.at(-1)?.code,
    can_convert: region === "Global" && status === "ready" && host.source === "paid" && !host.provider,
    auto_renew: false,
    refund_pending: false,
    order_no: host.orderNo,
  };
};

function orderOf({ hosts, purchases }: Cloud, order: PaymentOrder) {
  const wish = { ...order.bought, ...wishOf(order) } as Wish;
  const host = hosts
    .ofAccount(order.owner)
    .find(({ orderNo, subscription }) => orderNo === order.no || subscription === wish.subscription_id);
  return {
    order_no: order.no,
    status: order.state === "no_payment_required" ? "paid" : order.state,
    fulfillment_status: order.delivery === "not_started" ? "pending" : order.delivery,
    instance_id: host?.id,
    resource_status: host && hosts.statusOf(host),
    subscription_id: host?.subscription ?? wish.subscription_id,
    binding_status: "pending",
    product_code: wish.product_code,
    payment_provider: order.provider,
    billing_cycle: "monthly",
    operation: wish.intent === "change" ? "upgrade" : wish.intent,
    quote_id: wish.quote_id,
    amount: order.amount,
    currency: order.currency,
    ...(order.state === "pending" && order.way === "page" && { payment_url: pageOf(order) }),
    expires_at: iso(order.expiresAt),
    provider_session_status: order.state === "pending" ? "open" : "complete",
    refund_pending: false,
    ...(order.refunds.length > 0 && {
      refund: {
        amount: purchases.refunded(order),
        status: purchases.refunded(order) < order.amount ? "partial" : "full",
      },
    }),
  };
}

function recoveryOf(cloud: Cloud, order: PaymentOrder) {
  const { order_no, subscription_id, instance_id, fulfillment_status } = orderOf(cloud, order);
  const attempt = order.recoveries?.length ?? 0;
  return {
    recovery_id: `${order_no}:${attempt}`,
    order_no,
    event_id: "",
    subscription_id,
    instance_id,
    state: fulfillment_status,
    reason_code: "",
    attempt,
    updated_at: iso(cloud.now()),
  };
}

const ordersOf = ({ purchases }: Cloud, owner: string) =>
  purchases
    .ofAccount(owner)
    .filter((order) => wishOf(order).product_type === "cloud_host" && order.state !== "quoted")
    .toReversed();

/** What is rented, what it costs, and its orders. */
export const rentals = family(signedAiBearer, paymentEnvelope, (route) => [
  route("GET", `${BILLING}/products`, noBody, (_asked, { cloud }) => ({
    items: HOSTS.flatMap(({ code }) =>
      cloud.region === "CN"
        ? [productOf(cloud, code)]
        : [productOf(cloud, code, "paypal"), productOf(cloud, code, "stripe")],
    ),
  })),
  route("GET", `${BILLING}/managed-hosts`, noBody, ({ query }, { cloud, account }) =>
    pageIn(
      cloud.hosts.ofAccount(account.id).map((host) => managedOf(cloud, host)),
      query,
    ),
  ),
  route("GET", `${BILLING}/managed-hosts/:id`, noBody, ({ params }, { cloud, account }) =>
    managedOf(cloud, cloud.hosts.require(account.id, params.id)),
  ),
  route(
    "POST",
    `${BILLING}/change-quotes`,
    record({
      instance_id: filledText(100),
      product_code: filledText(100),
      operation: oneOf("upgrade", "convert"),
      checkout_mode: optional(text(40)),
      provider: optional(oneOf("stripe", "paypal")),
    }),
    ({ body }, { cloud, account }) => {
      if (body.operation === "upgrade" && body.provider === "paypal")
        throw new Refusal("unprocessable", "product_unavailable");
      const host = cloud.hosts.require(account.id, body.instance_id);
      const wish: Wish = {
        product_type: "cloud_host",
        intent: body.operation === "convert" ? "convert" : "change",
        product_code: body.product_code,
        subscription_id: host.subscription,
      };
      const quote = cloud.purchases.quote(account.id, wish, { way: cloud.region === "CN" ? "code" : "page" });
      return {
        quote_id: quote.id,
        expires_at: iso(quote.expiresAt),
        operation: body.operation,
        instance_id: host.id,
        subscription_id: host.subscription,
        product: productOf(cloud, body.product_code, body.provider),
        price: { list_amount: quote.price, credit_applied: quote.credit, amount_due: quote.amount },
      };
    },
  ),
  route("GET", `${BILLING}/orders`, noBody, ({ query }, { cloud, account }) =>
    pageIn(
      ordersOf(cloud, account.id).map((order) => orderOf(cloud, order)),
      query,
    ),
  ),
  route(
    "POST",
    `${BILLING}/orders`,
    record({
      product_code: filledText(100),
      billing_cycle: oneOf("monthly"),
      operation: oneOf("create", "renew", "upgrade", "convert"),
      provider: oneOf("stripe", "paypal"),
      subscription_id: optional(text(100)),
      quote_id: optional(text(100)),
    }),
    ({ body }, { cloud, account }) => {
      if (cloud.region !== "Global") throw new Refusal("forbidden", "region_unavailable");
      const wish: Wish = {
        product_type: "cloud_host",
        intent: body.operation === "upgrade" ? "change" : body.operation,
        product_code: body.product_code,
        ...(body.subscription_id && { subscription_id: body.subscription_id }),
        ...(body.quote_id && { quote_id: body.quote_id }),
      };
      return { order_no: cloud.purchases.order(account.id, wish, { way: "page", provider: body.provider }).no };
    },
  ),
  route("GET", `${BILLING}/orders/:no`, noBody, ({ params }, { cloud, account }) =>
    orderOf(cloud, cloud.purchases.find(account.id, params.no)),
  ),
  route("GET", `${BILLING}/orders/:no/recover-provision`, noBody, ({ params }, { cloud, account }) =>
    recoveryOf(cloud, cloud.purchases.find(account.id, params.no)),
  ),
  route(
    "POST",
    `${BILLING}/orders/:no/recover-provision`,
    record({ idempotency_key: filledText(200) }),
    ({ body, params }, { cloud, account }) => {
      const order = cloud.purchases.find(account.id, params.no);
      cloud.purchases.recover(order, body.idempotency_key);
      return recoveryOf(cloud, order);
    },
  ),
  route("POST", `${BILLING}/orders/:no/cancel`, plainRecord, ({ params }, { cloud, account }) =>
    orderOf(cloud, cloud.purchases.cancel(cloud.purchases.find(account.id, params.no))),
  ),
]);

/** A device as those see it that want to reach it. */
const reachedOf = ({ hosts }: Cloud, host: RentedHost) => ({
  id: host.id,
  device_sn: host.sn,
  // What isn't paid for stands still.
  ...(hosts.statusOf(host) !== "expired" && { cloud_host: hosts.addressOf(host) }),
  cloud_port: 9090,
  status: hosts.statusOf(host),
  provision_step: hosts.stepOf(host),
  expires_at: iso(host.expiresAt),
  grace_until: iso(hosts.keptUntil(host)),
  spec: { storage_gb: hostProduct(host.product)?.storageGb },
});

/** The same by what is paid for it: `status` is the subscription's. */
const subscribedOf = (cloud: Cloud, host: RentedHost) => ({
  ...reachedOf(cloud, host),
  status: host.expiresAt > cloud.now() ? "active" : "expired",
  resource_status: cloud.hosts.statusOf(host),
  fulfillment_status: cloud.hosts.statusOf(host) === "provisioning" ? "pending" : "active",
});

const code = record({ code: filledText(40) });

/** What there is to say of a device now, and whether a window of its own is worth it. */
function noticeOf({ now, hosts }: Cloud, host: RentedHost) {
  const left = host.expiresAt - now();
  const status = hosts.statusOf(host);
  const stage = left < DAY ? "expiry_day1" : left < 3 * DAY ? "expiry_day3" : undefined;
  if (status === "destroyed") return { kind: "cloud_host.cleared", stage: "cleared" };
  if (status === "expired") {
    const isLast = hosts.keptUntil(host) - now() < WARNED_BEFORE;
    return isLast
      ? { kind: "cloud_host.deletion_warning", stage: "deletion" }
      : { kind: "cloud_host.expired", stage: "expired" };
  }
  if (host.trouble) return { kind: `cloud_host.${host.trouble}`, stage: host.trouble };
  return status === "ready" && stage ? { kind: "cloud_host.expiring_strong", stage } : undefined;
}
const noticeId = ({ id, expiresAt }: RentedHost, stage: string) => `${id}:${stage}:${expiresAt}`;

const dueNotice = (cloud: Cloud, owner: string) => {
  for (const host of cloud.hosts.ofAccount(owner)) {
    const notice = noticeOf(cloud, host);
    const id = notice && noticeId(host, notice.stage);
    if (id && !host.shown.includes(id) && (cloud.hosts.claims.get(id) ?? 0) <= cloud.now()) return { id, host, notice };
  }
  return undefined;
};

/** The notice of this id among all that the account has; undefined where it is about something else. */
export function rentNotice(cloud: Cloud, owner: string, noticeId: string): Record<string, unknown> | undefined {
  const host = cloud.hosts.ofAccount(owner).find(({ id }) => noticeId.startsWith(id));
  const notice = host && noticeOf(cloud, host);
  if (!host || !notice) return undefined;
  return {
    id: noticeId,
    kind: notice.kind,
    payload: { popup: true, stage: notice.stage, source: host.source },
    target: { params: { instance_id: host.id, subscription_id: host.subscription, order_no: host.orderNo } },
    template_params: {
      device_sn: host.sn,
      expires_at: iso(host.expiresAt),
      retention_until: iso(cloud.hosts.keptUntil(host)),
    },
  };
}

export const cloudHostApi = family(bearerOfAnyFamily, cloudApiEnvelope, (route) => [
  route("GET", `${HOSTS_API}/my-hosts`, noBody, (_asked, { cloud, account }) => ({
    hosts: cloud.hosts.ofAccount(account.id).map((host) => reachedOf(cloud, host)),
  })),
  route("GET", `${HOSTS_API}/subscriptions`, noBody, ({ query }, { cloud, account }) => {
    const hosts = cloud.hosts.ofAccount(account.id);
    const [page, size] = [Number(query.get("page") ?? 1), Number(query.get("page_size") ?? 20)];
    return {
      subscriptions: hosts.slice((page - 1) * size, page * size).map((host) => subscribedOf(cloud, host)),
      total: hosts.length,
    };
  }),
  route("GET", `${HOSTS_API}/subscriptions/:id`, noBody, ({ params }, { cloud, account }) => {
    const host = cloud.hosts.ofAccount(account.id).find(({ subscription }) => subscription === params.id);
    if (!host) throw new Refusal("not_found", "SUBSCRIPTION_NOT_FOUND");
    return subscribedOf(cloud, host);
  }),
  route("GET", `${HOSTS_API}/hosts/:id`, noBody, ({ params }, { cloud, account }) => {
    const host = cloud.hosts.require(account.id, params.id);
    if (host.source === "paid") throw new Refusal("not_found", "HOST_NOT_FOUND");
    return reachedOf(cloud, host);
  }),
  route("POST", `${HOSTS_API}/hosts/:id/retry`, noBody, ({ params }, { cloud, account }) => {
    const host = cloud.hosts.require(account.id, params.id);
    if (host.failed) {
      delete host.failed;
      host.readyAt = cloud.now() + cloud.hosts.setUpSeconds;
    }
    return reachedOf(cloud, host);
  }),
  route("POST", `${HOSTS_API}/codes/verify`, code, ({ body }, { cloud, account }) => {
    cloud.hosts.usedCode(account.id, body.code);
    const [product] = HOSTS;
    return {
      code: product.code,
      display_name: product.name,
      description: "",
      cpu_cores: product.cpu,
      memory_gb: product.memoryGb,
      storage_gb: product.storageGb,
      in_stock: true,
    };
  }),
  route("POST", `${HOSTS_API}/codes/redeem`, code, ({ body }, { cloud, account }) =>
    reachedOf(cloud, cloud.hosts.redeem(account.id, body.code)),
  ),

  // One window gets the right to show a warning.
  route("POST", `${NOTICES}/cloud-host-popup/claim`, noBody, (_asked, { cloud, account }) => {
    const due = dueNotice(cloud, account.id);
    if (!due) return null;
    cloud.hosts.claims.set(due.id, cloud.now() + CLAIMED_FOR);
    return { notification_id: due.id, claim_id: due.id };
  }),
  route(
    "POST",
    `${NOTICES}/cloud-host-popup/shown`,
    record({ claim_id: text(300) }),
    ({ body }, { cloud, account }) => {
      const host = cloud.hosts.ofAccount(account.id).find(({ id }) => body.claim_id.startsWith(id));
      if (host && !host.shown.includes(body.claim_id)) host.shown.push(body.claim_id);
      return {};
    },
  ),
  route("GET", `${NOTICES}/cloud-host`, noBody, ({ query }, { cloud, account }) => {
    const [limit, offset] = [Number(query.get("limit") ?? 20), Number(query.get("offset") ?? 0)];
    const all = cloud.hosts.ofAccount(account.id).flatMap((host) => {
      const notice = noticeOf(cloud, host);
      if (!notice) return [];
      const id = noticeId(host, notice.stage);
      const isShown = host.shown.includes(id);
      return [
        {
          id,
          generation: 1,
          active: true,
          popup_eligible: !isShown,
          shown_at: isShown ? iso(cloud.now()) : null,
          read_at: null,
          notice: {
            event_id: id,
            instance_id: host.id,
            subscription_id: host.subscription,
            order_no: host.orderNo,
            device_sn: host.sn,
            source: host.source,
            kind: notice.kind,
            stage: notice.stage,
            expires_at: iso(host.expiresAt),
            retention_until: iso(cloud.hosts.keptUntil(host)),
          },
        },
      ];
    });
    return { items: all.slice(offset, offset + limit), total: all.length, limit, offset };
  }),
]);
