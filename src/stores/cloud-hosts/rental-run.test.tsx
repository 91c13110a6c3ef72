import { expect, onTestFinished, test } from "vitest";
import { knowSimulatedNames } from "#main/life/simulated-names.ts";
import {
  fetchCloudChangeQuote,
  fetchCloudHostOrders,
  fetchCloudHostProducts,
  managedInventory,
} from "#src/services/cloud-hosts/calls.ts";
import { cloudHostDesk, providerOrder } from "#src/services/cloud-hosts/order-desk.ts";
import { renewalProduct } from "#src/services/cloud-hosts/records.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { cloudAnswersWith } from "#test/support/cloud.ts";
import { payingPage } from "#test/support/paying-page.ts";
import { until } from "#test/support/until.ts";
import { ProviderRun } from "../payments/provider-run.ts";
import { RentalRun } from "./rental-run.ts";
import { noteRentals } from "./rentals-seen.ts";

const wish = { product_type: "cloud_host", product_code: "cloud-s" };

async function rentalPage() {
  const page = await payingPage("Global");
  knowSimulatedNames(page.home.settings);
  const connected: string[] = [];
  const open = async () => {
    const run = new RentalRun((sn) => connected.push(sn), true);
    onTestFinished(run.start());
    await until(() => run.store.getState().hosts !== undefined);
    return run;
  };
  return { ...page, connected, open };
}

test("whoever has renewed a device before isn't thrown out where another one is added", async () => {
  const { home, cloud, owner, connected, open } = await rentalPage();
  const rented = cloud.hosts.create(owner, { product: "cloud-s", readyAt: 0 });
  cloud.bind("demo@example.com", rented.sn);
  const renewal = { ...wish, intent: "renew", subscription_id: rented.subscription };
  cloud.purchases.pay(cloud.purchases.orderElsewhere(owner, renewal));
  await home.world.putForward(7000);
  const run = await open();
  await run.retry();
  await run.retry();
  expect([connected, run.store.getState().connected]).toEqual([[], undefined]);
});

test("a renewal leads on, also when the orders could be read only after it", async () => {
  const { home, cloud, owner, orders, connected, open } = await rentalPage();
  const before = useRelayStore.getState();
  onTestFinished(() => useRelayStore.setState(before, true));
  useRelayStore.setState({ connectToDevice: async () => true });
  const rented = cloud.hosts.create(owner, { product: "cloud-s", readyAt: 0 });
  cloud.bind("demo@example.com", rented.sn);
  let isBroken = true;
  cloudAnswersWith((path, data) => (isBroken && path.endsWith("/cloud-host/orders") ? {} : data));
  const run = await open();
  const renewal = { ...wish, intent: "renew", subscription_id: rented.subscription };
  cloud.purchases.pay(cloud.purchases.orderElsewhere(owner, renewal));
  await home.world.putForward(7000);
  expect(orders().map(({ delivery }) => delivery)).toEqual(["succeeded"]);
  isBroken = false;
  await run.retry();
  await expect.poll(() => connected).toEqual([rented.sn]);
});

test("a device that was paid becomes the account's own and opens", async () => {
  const { home, cloud, owner, connected, open } = await rentalPage();
  const before = useRelayStore.getState();
  onTestFinished(() => useRelayStore.setState(before, true));
  useRelayStore.setState({ connectToDevice: async () => true });
  cloud.hosts.setUpSeconds = 0;
  cloud.purchases.pay(cloud.purchases.orderElsewhere(owner, { ...wish, intent: "create" }));
  await home.world.putForward(7000);
  await until(() => cloud.hosts.ofAccount(owner).length > 0 && home.devices.length > 2);
  await open();
  await expect.poll(() => connected).toEqual(cloud.hosts.ofAccount(owner).map(({ sn }) => sn));
});

test("a new device that was taken out on another computer doesn't come back by itself on this one", async () => {
  const { cloud, owner, open } = await rentalPage();
  const before = useRelayStore.getState();
  onTestFinished(() => useRelayStore.setState(before, true));
  const rented = cloud.hosts.create(owner, { product: "cloud-s", readyAt: 0 });
  cloud.bind("demo@example.com", rented.sn);
  onTestFinished(noteRentals());
  await useRelayStore.getState().refreshDevices();
  cloud.unbind(rented.sn);
  const { arrival, unbound } = (await open()).store.getState();
  expect([arrival, unbound]).toEqual([undefined, [rented.id]]);
});

test("a paid device that can't be made the account's own goes on offering another try", async () => {
  const { home, cloud, owner, open } = await rentalPage();
  cloud.hosts.setUpSeconds = 0;
  cloud.purchases.pay(cloud.purchases.orderElsewhere(owner, { ...wish, intent: "create" }));
  await home.world.putForward(7000);
  await until(() => cloud.hosts.ofAccount(owner).length > 0 && home.devices.length > 2);
  cloudAnswersWith((path, data) => (path.includes("/cloudhost/subscriptions/") ? {} : data));
  const run = await open();
  const look = async () => {
    await run.retry();
    return run.store.getState().arrival?.failed;
  };
  await expect.poll(look).toBe(true);
  expect([await look(), await look()]).toEqual([true, true]);
});

test("a device that was paid and didn't come is asked for until it is there, and hides nothing", async () => {
  const { home, cloud, owner, orders, open } = await rentalPage();
  cloud.hosts.setUpSeconds = 0;
  const other = cloud.hosts.create(owner, { product: "cloud-m", readyAt: 0 });
  cloud.bind("demo@example.com", other.sn);
  cloud.purchases.pay(cloud.purchases.orderElsewhere(owner, { ...wish, intent: "create" }), "stuck");
  const run = await open();
  const { arrival, hosts } = run.store.getState();
  expect([arrival?.failed, hosts?.map(({ instanceId }) => instanceId)]).toEqual([true, [other.id]]);
  // The cloud has heard of it, and its answer is lost.
  cloud.fail("POST /api/vorn/v1/cloud/cloud-host/orders/*", "lost-answer");
  await run.again();
  await run.again();
  await home.world.putForward(1000);
  await run.retry();
  expect([cloud.hosts.ofAccount(owner).length, orders().map(({ recoveries }) => recoveries?.length)]).toEqual([2, [1]]);
});

test("what was paid meanwhile is looked for until the orders could be read", async () => {
  const { cloud, owner, open } = await rentalPage();
  const run = await open();
  cloud.purchases.pay(cloud.purchases.orderElsewhere(owner, { ...wish, intent: "create" }), "stuck");
  let asked = 0;
  cloudAnswersWith((path, data) => (path.endsWith("/cloud-host/orders") && ++asked === 1 ? {} : data));
  run.lookSoon();
  await expect.poll(() => run.store.getState().arrival).toBeDefined();
});

test("an order that nobody can read, or whose device has long gone, hides no other", async () => {
  const { home, cloud, owner, open } = await rentalPage();
  const kept = cloud.hosts.create(owner, { product: "cloud-m", readyAt: 0 });
  const gone = cloud.purchases.orderElsewhere(owner, { ...wish, intent: "create" });
  cloud.purchases.pay(gone);
  await home.world.putForward(7000);
  await expect.poll(() => cloud.purchases.find(owner, gone.id).delivery).toBe("succeeded");
  cloud.hosts.giveUp(gone.no);
  gone.expiresAt -= 40 * 86_400;
  cloudAnswersWith((path, data) =>
    path.endsWith("/cloud-host/orders")
      ? { ...(data as object), items: [{ status: "paid" }, ...(data as { items: unknown[] }).items] }
      : data,
  );
  const { arrival, hosts } = (await open()).store.getState();
  expect([arrival?.order, hosts?.map(({ instanceId }) => instanceId)]).toEqual([undefined, [kept.id]]);
});

test("an unpaid order that was taken up and then given up can be ordered anew", async () => {
  const { cloud, owner, orders } = await payingPage("Global");
  cloud.purchases.order(owner, { ...wish, intent: "create" }, { way: "page", provider: "stripe" });
  const [order] = await fetchCloudHostOrders();
  const desk = cloudHostDesk({ productCode: order!.productCode, operation: "create" }, false);
  const run = new ProviderRun(desk, order!, () => {}, providerOrder(order!));
  onTestFinished(run.start());
  await until(() => !run.store.getState().busy);
  await run.cancel();
  await run.chooseAgain();
  await run.pay("stripe");
  expect(run.store.getState()).toMatchObject({ isOpened: true, error: undefined, order: { state: "pending" } });
  expect(orders().map(({ state }) => state)).toEqual(["canceled", "pending"]);
});

test("a change that costs nothing and whose answer was lost isn't ordered again", async () => {
  const { cloud, owner, orders } = await payingPage("Global");
  const rented = cloud.hosts.create(owner, { product: "cloud-s", readyAt: 0 });
  // So much is paid already that it covers the larger one.
  rented.expiresAt += 365 * 86_400;
  const [products, hosts] = await Promise.all([fetchCloudHostProducts(), managedInventory()]);
  const larger = products.find(({ code, provider }) => code === "cloud-m" && provider === "stripe")!;
  const { id, amount, subscriptionId } = await fetchCloudChangeQuote(hosts[0]!, larger, "upgrade");
  const wanted = { productCode: "cloud-m", operation: "upgrade", subscriptionId, quoteId: id } as const;
  const run = new ProviderRun(cloudHostDesk(wanted, false), { amount, currency: "USD" }, () => {});
  onTestFinished(run.start());
  await until(() => !run.store.getState().busy);
  cloud.fail("POST /api/vorn/v1/cloud/cloud-host/orders", "lost-answer");
  await run.pay("stripe");
  await until(() => orders().every(({ delivery }) => delivery === "succeeded"));
  await run.retry();
  const { order, error } = run.store.getState();
  expect([amount, order?.state, error, orders().length]).toEqual([0, "paid", undefined, 1]);
});

test.each([
  ["its own machine under another name", "cloud-s", true],
  ["other machines only", "cloud-x", false],
])("a device whose product isn't sold any more, but %s, can be renewed: %s", async (_, spec_code, canRenew) => {
  const { cloud, owner, open } = await rentalPage();
  cloud.hosts.create(owner, { product: "cloud-s", readyAt: 0 }).expiresAt -= 5 * 86_400;
  cloudAnswersWith((path, data) => {
    if (!path.endsWith("/cloud-host/products")) return data;
    const { items } = data as { items: { product_code: string }[] };
    const sold = items.map((one) =>
      one.product_code === "cloud-s" ? { ...one, product_code: "cloud-s-2", spec_code } : one,
    );
    return { items: sold };
  });
  const { hosts, products } = (await open()).store.getState();
  expect([hosts![0]!.canRenew, renewalProduct(hosts![0]!, products!)?.code]).toEqual([
    canRenew,
    canRenew ? "cloud-s-2" : undefined,
  ]);
});
