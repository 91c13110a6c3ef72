import { expect, onTestFinished, test } from "vitest";
import { newWorld } from "../../world.ts";
import { startCloud } from "../start.ts";

const DAY = 86_400;

test("changing a rented device loses nothing of what was paid for later months", async () => {
  const world = newWorld();
  const cloud = await startCloud({ region: "Global", world, accounts: [{ identifier: "robin@example.com" }] });
  onTestFinished(cloud.close);
  const owner = cloud.accountId("robin@example.com");
  const host = cloud.hosts.create(owner, { product: "cloud-m", readyAt: 0 });
  const now = Math.floor(world.now() / 1000);
  host.expiresAt = now + 60 * DAY;

  const change = { product_type: "cloud_host", subscription_id: host.subscription, product_code: "cloud-s" };
  const { purchases } = cloud;
  const quote = purchases.quote(owner, { ...change, intent: "change" }, { way: "page" });
  expect(quote.credit + quote.amount).toBe(quote.price);
  const order = purchases.order(owner, { ...change, intent: "change", quote_id: quote.id }, { way: "page" });
  await world.putForward(6000);
  expect([purchases.find(owner, order.id).delivery, host.product]).toEqual(["succeeded", "cloud-s"]);
  // Two months of the larger one are worth more than four of the smaller.
  expect((host.expiresAt - now) / DAY).toBeGreaterThan(4 * 30);
});
