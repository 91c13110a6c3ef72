import { expect, test } from "vitest";
import { providerOrder } from "#src/services/cloud-hosts/order-desk.ts";
import { parseCloudHostOrder } from "#src/services/cloud-hosts/records.ts";
import { ofRent } from "./account-orders.ts";

test.each([
  [{ status: "paid", fulfillment_status: "processing" }, "settingUp"],
  [{ status: "paid", fulfillment_status: "succeeded" }, "ready"],
  [{ status: "paid", refund_pending: true }, "refunded"],
  [{ status: "refunded", refund: { status: "full" } }, "refunded"],
  [{ status: "canceled" }, "closed"],
  // A word of a newer cloud. Forgotten, nobody would hear of its end.
  [{ status: "reviewing" }, "unpaid"],
])("of an order that the cloud calls %j the account knows: %s", (said, state) => {
  const order = parseCloudHostOrder({ order_no: "1", amount: 100, currency: "USD", operation: "create", ...said });
  expect(ofRent(providerOrder(order)).state).toBe(state);
});
