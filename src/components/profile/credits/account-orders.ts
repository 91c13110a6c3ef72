import type { Purchase } from "#src/components/payments/purchase-dialog.tsx";
import { t } from "#src/i18n/payments.ts";
import { t as rent } from "#src/i18n/rental.ts";
import { subscriptionPlanName } from "#src/services/billing/index.ts";
import { fetchCloudHostOrder } from "#src/services/cloud-hosts/calls.ts";
import { cloudHostDesk, type CloudProviderOrder, providerOrder } from "#src/services/cloud-hosts/order-desk.ts";
import type { BegunOrder, OrderKind } from "#src/services/payments/begun-orders.ts";
import { readBooster } from "#src/services/payments/boosters.ts";
import {
  checkoutCompleted,
  isCheckoutOver,
  isCheckoutPaid,
  type PaymentCheckout,
} from "#src/services/payments/checkout.ts";
import { fetchPaymentCheckout } from "#src/services/payments/checkout-calls.ts";
import { paymentMoney } from "#src/services/payments/money.ts";
import type { ProviderOrder } from "#src/services/payments/provider-order.ts";
import { fetchSubscriptionPayment } from "#src/services/payments/subscription-orders.ts";
import {
  fetchSubscriptionUpgrade,
  isQuoteOver,
  type SubscriptionUpgrade,
} from "#src/services/payments/subscription-upgrades.ts";
import { isOrderOver } from "#src/stores/payments/provider-run.ts";
import { checkoutAgain, paymentAgain, upgradeAgain } from "./wishes.ts";

/** An order of the account, however it is paid. */
export type AccountOrder = BegunOrder & {
  /** "owed": it was paid and couldn't be set up. "refunded": the money goes back for that. "closed": nothing was paid. */
  state: "unpaid" | "settingUp" | "owed" | "ready" | "refunded" | "closed";
  isRent: boolean;
  /** The page with the rented devices tells how far it is. */
  isFollowed: boolean;
  money: string;
  /** What the cloud's own notices may call it. */
  numbers: string[];
  /** Goes on with this very order. */
  again: (nameOf: (code: string) => string) => Purchase;
};

const FOLLOWED = ["create", "renew"];

export const isUnfinished = ({ state }: AccountOrder): boolean =>
  state === "unpaid" || state === "settingUp" || state === "owed";

export const ofCheckout = (checkout: PaymentCheckout): AccountOrder => ({
  kind: "checkout",
  id: checkout.checkout_id,
  numbers: [checkout.checkout_id, checkout.business_order_no],
  isRent: checkout.product_type === "cloud_host",
  isFollowed: checkout.product_type === "cloud_host" && FOLLOWED.includes(checkout.intent),
  state: stateOf(checkout),
  money: paymentMoney(checkout.amount_minor, checkout.currency),
  again: () => checkoutAgain(checkout),
});

function stateOf(checkout: PaymentCheckout): AccountOrder["state"] {
  if (!isCheckoutPaid(checkout)) return isCheckoutOver(checkout) ? "closed" : "unpaid";
  if (checkoutCompleted(checkout)) return "ready";
  if (checkout.fulfillment_state !== "failed") return "settingUp";
  return isCheckoutOver(checkout) ? "refunded" : "owed";
}

const ofProvider = (kind: OrderKind, order: ProviderOrder): Omit<AccountOrder, "again"> => {
  const { id, state, confirming, isRefunded, amount, currency } = order;
  const open = confirming ? "settingUp" : "unpaid";
  const over = isRefunded ? "refunded" : "closed";
  return {
    kind,
    id,
    numbers: [id],
    isRent: kind === "device",
    isFollowed: false,
    money: paymentMoney(amount, currency),
    // What nobody understands isn't over.
    state: state === "paid" ? "ready" : isOrderOver(order) ? over : open,
  };
};

export const ofPayment = (order: Parameters<typeof paymentAgain>[0]): AccountOrder => ({
  ...ofProvider("credits" in order ? "booster" : "plan", order),
  again: (nameOf) => paymentAgain(order, nameOf),
});

export const ofRent = (order: CloudProviderOrder): AccountOrder => {
  const { amount, currency, cloud } = order;
  const { productCode, subscriptionId, quoteId } = cloud;
  const operation = cloud.operation as Parameters<typeof cloudHostDesk>[0]["operation"];
  const titles = { create: "rentTitle", renew: "renewTitle", upgrade: "changeTitle", convert: "convertTitle" } as const;
  return {
    ...ofProvider("device", order),
    isFollowed: FOLLOWED.includes(operation),
    again: (nameOf) => ({
      way: "provider",
      title: rent(`rental:${titles[operation] ?? "rentTitle"}`, { device: nameOf(productCode) }),
      agreed: { amount, currency },
      desk: cloudHostDesk({ productCode, operation, subscriptionId, quoteId }, order.provider === "paypal"),
      order,
    }),
  };
};

function ofUpgrade(quote: SubscriptionUpgrade): AccountOrder {
  const { id, state, amount, currency, paymentUrl } = quote;
  const open = state === "pending" && !paymentUrl ? "settingUp" : "unpaid";
  return {
    kind: "upgrade",
    id,
    numbers: [id],
    isRent: false,
    isFollowed: false,
    money: paymentMoney(amount, currency),
    state: state === "paid" ? "ready" : isOrderOver(quote) || isQuoteOver(quote) ? "closed" : open,
    again: (nameOf) => upgradeAgain(quote, nameOf),
  };
}

/** A provider may know more of a payment than the cloud has heard. */
async function newest<Order extends { canRecheck: boolean }>(
  read: (recheck: boolean) => Promise<Order>,
): Promise<Order> {
  const order = await read(false);
  return order.canRecheck ? read(true) : order;
}

const readers: Record<OrderKind, (id: string) => Promise<AccountOrder>> = {
  checkout: async (id) => ofCheckout(await fetchPaymentCheckout(id)),
  plan: async (id) => ofPayment(await newest((recheck) => fetchSubscriptionPayment(id, recheck))),
  booster: async (id) => ofPayment(await newest((recheck) => readBooster(id, recheck ? "recheck" : undefined))),
  upgrade: async (id) => ofUpgrade(await fetchSubscriptionUpgrade(id)),
  device: async (id) => ofRent(providerOrder(await fetchCloudHostOrder(id))),
};
/** How it stands now, also when no list of the cloud has it any more. */
export const readOrder = ({ kind, id }: BegunOrder): Promise<AccountOrder> => readers[kind](id);

/** What it is about, where no catalogue has been read. */
export const orderTitle = ({ isRent, again }: AccountOrder): string =>
  isRent ? t("payments:device") : again((code) => subscriptionPlanName(code)).title;
