import { isRecord } from "#shared/readers.ts";
import { cloudNow } from "#src/utils/qcap/index.ts";
import type { OrderDesk, ProviderOrder } from "../payments/provider-order.ts";
import { isProvider } from "../payments/provider-pages.ts";
import { CloudPaymentError, cloudPaymentRequest } from "../payments/request.ts";
import { assertGlobal } from "../payments/subscription-orders.ts";
import { fetchCloudHostOrder, fetchCloudHostOrders } from "./calls.ts";
import type { CloudHostOrder } from "./records.ts";

export type InternationalCloudOrderRequest = {
  productCode: string;
  operation: "create" | "renew" | "upgrade" | "convert";
  subscriptionId?: string;
  /** Terms that the order has to keep. */
  quoteId?: string;
};

/** Whether the order's page still takes money, by the cloud's clock. */
const isPayable = ({ status, expiresAt, providerSessionStatus }: CloudHostOrder): boolean =>
  status === "pending" &&
  !["complete", "expired", "closed"].includes(providerSessionStatus) &&
  Date.parse(expiresAt) > cloudNow();

/** Its page has closed, though the cloud may still call it unfinished. */
const isRunOut = (order: CloudHostOrder): boolean =>
  order.status === "pending" &&
  order.providerSessionStatus !== "complete" &&
  !isPayable(order) &&
  !Number.isNaN(Date.parse(order.expiresAt));

/** The provider's page says that it is paid, and the cloud hasn't heard of that yet. */
export const isConfirming = ({ status, providerSessionStatus }: CloudHostOrder): boolean =>
  status === "pending" && providerSessionStatus === "complete";

export type CloudProviderOrder = ProviderOrder & { cloud: CloudHostOrder };

const OWED = ["pending", "processing", "submitted", "failed", "permanent_failed", "needs_review"];
/** Nobody can say whether it was delivered, so it keeps nobody from buying. */
const isUnclear = ({ status, fulfillmentStatus }: CloudHostOrder): boolean =>
  status === "paid" && !OWED.includes(fulfillmentStatus);

/** Providers' orders count as paid once what was ordered is there. */
export function providerOrder(cloud: CloudHostOrder): CloudProviderOrder {
  const { orderNo, provider, status, fulfillmentStatus, refunded, refundPending } = cloud;
  // Whatever the cloud calls such an order.
  const isFailed = refunded || refundPending;
  // What was paid and didn't come is still owed; nobody has to pay again.
  const isUnderWay = status === "paid" && fulfillmentStatus !== "succeeded";
  const unpaid = isRunOut(cloud) ? "expired" : status;
  return {
    id: orderNo,
    provider: isProvider(provider) ? provider : "stripe",
    state: isFailed ? "failed" : status !== "paid" ? unpaid : isUnderWay ? "pending" : "paid",
    amount: cloud.amount,
    currency: cloud.currency,
    expiresAt: cloud.expiresAt,
    paymentUrl: isPayable(cloud) ? cloud.paymentUrl : "",
    canRecheck: false,
    confirming: (isUnderWay && !isFailed) || isConfirming(cloud),
    isRefunded: isFailed,
    cloud,
  };
}

const matches = (order: CloudHostOrder, wanted: InternationalCloudOrderRequest): boolean =>
  order.productCode === wanted.productCode &&
  order.operation === wanted.operation &&
  order.billingCycle === "monthly" &&
  (!wanted.subscriptionId || order.subscriptionId === wanted.subscriptionId) &&
  (!wanted.quoteId || order.quoteId === wanted.quoteId);

/** How a device in the cloud is rented, kept or changed where a provider's page takes the money. */
export function cloudHostDesk(wanted: InternationalCloudOrderRequest, paypal: boolean): OrderDesk<CloudProviderOrder> {
  const read = async (orderNo: string, signal: AbortSignal) =>
    providerOrder(await fetchCloudHostOrder(orderNo, signal));
  const isConversion = wanted.operation === "convert";
  const isQuoted = ({ quoteId }: CloudHostOrder) => Boolean(wanted.quoteId) && quoteId === wanted.quoteId;
  return {
    kind: "device",
    ...(isConversion && { onlyPaypal: true }),
    offersPaypal: async () => {
      assertGlobal();
      return isConversion || (paypal && !wanted.quoteId);
    },
    find: async (signal) => {
      const unfinished = (await fetchCloudHostOrders(signal))
        .map(providerOrder)
        // What costs nothing is paid at once, and a quote is used once.
        .filter(
          ({ state, cloud }) => (state === "pending" && !isUnclear(cloud)) || (state === "paid" && isQuoted(cloud)),
        );
      const same = unfinished.filter(({ cloud }) => matches(cloud, wanted));
      // Which of two is meant nobody can know from here.
      if (same.length > 1) throw new CloudPaymentError("CLOUD_ORDER_RESULT_UNCONFIRMED");
      const isInTheWay = ({ cloud }: CloudProviderOrder) =>
        wanted.operation === "create" ? cloud.operation === "create" : cloud.subscriptionId === wanted.subscriptionId;
      return same[0] ?? unfinished.find(isInTheWay);
    },
    fits: ({ cloud }) => matches(cloud, wanted),
    create: async (provider, signal) => {
      assertGlobal();
      const body = {
        product_code: wanted.productCode,
        billing_cycle: "monthly",
        operation: wanted.operation,
        provider,
        subscription_id: wanted.subscriptionId,
        quote_id: wanted.quoteId,
      };
      let answer: unknown;
      try {
        answer = await cloudPaymentRequest("cloud-host/orders", { method: "POST", body, signal });
      } catch (error) {
        // What is paid already stands in the way, so it is shown instead.
        const paid = error instanceof CloudPaymentError ? error.paidCloudOrderNo : undefined;
        if (!paid) throw error;
        return read(paid, signal);
      }
      const orderNo = isRecord(answer) ? answer["order_no"] : undefined;
      if (typeof orderNo !== "string" || !orderNo) throw new CloudPaymentError("invalid_response");
      return read(orderNo, signal);
    },
    read: ({ id }, _recheck, signal) => read(id, signal),
    resume: async ({ id }, signal) => {
      const order = await read(id, signal);
      if (order.state === "pending" && !isPayable(order.cloud)) throw new CloudPaymentError("order_expired");
      return order;
    },
    cancel: async ({ id }, signal) => {
      const path = `cloud-host/orders/${encodeURIComponent(id)}/cancel`;
      await cloudPaymentRequest(path, { method: "POST", body: {}, signal, repeatable: true }).catch(() =>
        signal.throwIfAborted(),
      );
      return read(id, signal);
    },
  };
}

export const isOpenCloudOrder = (order: CloudHostOrder): boolean => isPayable(order) && isProvider(order.provider);
