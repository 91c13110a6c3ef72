import { type AccountOrder, ofCheckout, ofRent } from "#src/components/profile/credits/account-orders.ts";
import { fetchCloudHostOrders } from "#src/services/cloud-hosts/calls.ts";
import { isConfirming, isOpenCloudOrder, providerOrder } from "#src/services/cloud-hosts/order-desk.ts";
import { fetchPendingCheckouts } from "#src/services/payments/checkout-calls.ts";
import { regionFacts } from "#src/utils/session/index.ts";

/** Devices and months that were ordered and not paid, as after a reload in the midst of it. */
export async function readUnfinishedRents(): Promise<AccountOrder[]> {
  if (regionFacts().paysBy === "scan")
    return (await fetchPendingCheckouts()).map(ofCheckout).filter(({ isRent, state }) => isRent && state === "unpaid");
  const orders = await fetchCloudHostOrders();
  return orders
    .filter((order) => isOpenCloudOrder(order) || isConfirming(order))
    .map((order) => ofRent(providerOrder(order)));
}
