import type { CloudHostOrder, ManagedCloudHost } from "./records.ts";

const PENDING = ["pending", "processing", "submitted"];
const FAILED = ["failed", "permanent_failed", "needs_review"];
const OVER = ["canceled", "cancelled", "expired", "failed", "closed"];
const ALIVE = ["ready", "suspended", "stopped", "starting", "provisioning"];
const COMING = ["suspended", "stopped", "starting", "provisioning"];

/** How far a device is that was paid for. */
export type CloudProvisioningTask = {
  orderNo: string;
  status: "provisioning" | "binding" | "failed" | "unknown";
  paid: boolean;
  deviceSn?: string;
};

/** Undefined when there is nothing to wait for. */
export function orderTask(
  order: CloudHostOrder,
  deviceSn?: string,
  host?: { status?: string | undefined },
  previouslyPaid = false,
): CloudProvisioningTask | undefined {
  const { orderNo, operation, status, refundPending, refunded, fulfillmentStatus, bindingStatus } = order;
  if (operation !== "create" || OVER.includes(status) || refundPending || refunded) return undefined;
  if (!previouslyPaid && status !== "paid") return undefined;
  const sn = deviceSn ? { deviceSn } : {};
  if (status !== "paid") return { orderNo, status: "unknown", paid: true, ...sn };
  const resource = host ? (host.status ?? "") : order.resourceStatus;
  return { orderNo, status: statusOf(), paid: true, ...sn };

  function statusOf(): CloudProvisioningTask["status"] {
    if ([fulfillmentStatus, bindingStatus].some((one) => FAILED.includes(one)) || resource === "failed")
      return "failed";
    const isDone = fulfillmentStatus === "succeeded";
    if (!isDone && !PENDING.includes(fulfillmentStatus)) return "unknown";
    if ((host && !resource) || (resource && resource !== "provisioning" && resource !== "ready")) return "unknown";
    if (!isDone) return "provisioning";
    if (!resource || (bindingStatus && bindingStatus !== "pending" && bindingStatus !== "succeeded")) return "unknown";
    return resource === "ready" ? "binding" : "provisioning";
  }
}

/** Whether a renewal brings a device back whose time was already over. */
export function isCloudRenewalRecovery(
  order: CloudHostOrder,
  before: ManagedCloudHost | undefined,
  now: number,
): boolean {
  const isPaid = order.operation === "renew" && order.status === "paid" && !order.refundPending && !order.refunded;
  if (!isPaid || !before?.instanceId || !before.subscriptionId || !before.deviceSn.trim() || before.refundPending)
    return false;
  const isSame =
    before.subscriptionId === order.subscriptionId && (!order.instanceId || order.instanceId === before.instanceId);
  return isSame && ALIVE.includes(before.resourceStatus) && Date.parse(before.expiresAt ?? "") <= now;
}

/** "pending": paid and not applied yet. "restoring": the device is coming back. */
export type CloudRenewalState = "unknown" | "failed" | "pending" | "restoring" | "succeeded";

export function cloudRenewalState(
  order: CloudHostOrder,
  host: ManagedCloudHost | undefined,
  now: number,
  before?: ManagedCloudHost,
): CloudRenewalState {
  const { operation, status, refundPending, refunded, fulfillmentStatus, instanceId, subscriptionId } = order;
  if (operation !== "renew" || status !== "paid") return "unknown";
  if (refundPending || refunded || FAILED.includes(fulfillmentStatus)) return "failed";
  if (PENDING.includes(fulfillmentStatus)) {
    const isComing = instanceId && subscriptionId && COMING.includes(order.resourceStatus);
    return isComing || isCloudRenewalRecovery(order, before, now) ? "restoring" : "pending";
  }
  if (fulfillmentStatus !== "succeeded" || !instanceId || !subscriptionId) return "unknown";
  if (!host) return "pending";
  const isSame = host.instanceId === instanceId && host.subscriptionId === subscriptionId;
  if (!isSame || !host.deviceSn.trim() || host.refundPending || !ALIVE.includes(host.resourceStatus)) return "unknown";
  if (!(Date.parse(host.expiresAt ?? "") > now)) return "pending";
  return host.resourceStatus === "ready" ? "succeeded" : "restoring";
}
