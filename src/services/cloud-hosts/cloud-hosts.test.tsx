import { renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { cloudAnswersWith } from "#test/support/cloud.ts";
import { eachCut } from "#test/support/each-cut.ts";
import { payingPage } from "#test/support/paying-page.ts";
import { knowSimulatedNames } from "#main/life/simulated-names.ts";
import { conversionPurchase } from "#src/components/cloud-host/rental-purchases.ts";
import { noticeWords } from "#src/components/cloud-host/notice-words.ts";
import { useHostNotices } from "#src/components/cloud-host/use-host-notices.ts";
import { cloudNow } from "#src/utils/qcap/index.ts";
import { registerOnboardingCloudHost } from "#src/stores/cloud-hosts/register.ts";
import { until } from "#test/support/until.ts";
import type { DeviceBinding } from "../devices/binding.ts";
import { listBindings } from "../devices/index.ts";
import { confirmPaidCloudHostAccess, evaluateCloudHostAccess, resolveCloudHostAccessWithinBudget } from "./access.ts";
import {
  fetchCloudChangeQuote,
  fetchCloudHostOrders,
  fetchCloudHostProducts,
  fetchPayPalCloudHostConversionEnabled,
  managedInventory,
} from "./calls.ts";
import {
  cloudNoticeCopyKey,
  cloudRetentionDeadline,
  markCloudExpirySeen,
  nextCloudHostNotice,
  tellPopupShown,
} from "./notices.ts";
import { cloudHostDesk } from "./order-desk.ts";
import { parseOwnedCloudHost } from "./owned-hosts.ts";
import { cloudRenewalState, orderTask } from "./progress.ts";
import { parseCloudHostOrder, parseCloudHostRenewalWindow, parseManagedCloudHost, parseProduct } from "./records.ts";
import { fetchOnboardingCloudHost, redeemCloudHostCode } from "./set-up.ts";

const NOW = Date.parse("2026-06-15T00:00:00Z");
const DAY = 86_400_000;
const iso = (days: number) => new Date(NOW + days * DAY).toISOString();

const binding = (device_sn: string, device_model = "Tolv Cloud") =>
  ({ id: device_sn, device_sn, device_model }) as DeviceBinding;
const host = (sn: string, status: string, ends: number, kept = ends + 7) =>
  parseManagedCloudHost({
    instance_id: `${sn} ${status}`,
    device_sn: sn,
    resource_status: status,
    expires_at: iso(ends),
    grace_until: iso(kept),
  });

test.each([
  ["a device at home", [binding("A", "Tolv")], [], "allowed"],
  ["nothing at all", [], [], "setup"],
  ["nothing but a kept one", [], [host("A", "expired", -1)], "retained"],
  ["one that is paid", [binding("A")], [host("a", "ready", 1)], "allowed"],
  ["one that ended a second ago", [binding("A")], [host("A", "ready", -1e-5, -1e-5)], "restricted"],
  ["one that is still kept", [binding("A")], [host("A", "expired", -1)], "retained"],
  ["a destroyed one", [binding("A")], [host("A", "destroyed", -1)], "restricted"],
  ["one that is being made", [binding("A")], [host("A", "provisioning", 30)], "unknown"],
  ["one that nobody knows", [binding("A")], [], "unknown"],
  ["a doubled one", [binding("A")], [host("A", "ready", 1), host("A", "stopped", 1)], "unknown"],
  ["one of two", [binding("A"), binding("B")], [host("A", "ready", 1), host("B", "destroyed", -1)], "allowed"],
])("who has %s: %j", (_what, bindings, hosts, access) => {
  expect(evaluateCloudHostAccess(bindings, hosts, NOW)).toBe(access);
});

test.each([
  "localhost",
  "192.168.1.4",
  "10.0.0.1",
  "nas.local",
  "me@host.example.com",
  "http://host.example.com",
  "a b.com",
])("a rented device is never looked for at %s", (address) => {
  expect(parseOwnedCloudHost({ device_sn: "A", cloud_host: address })).toEqual({ deviceSn: "A" });
});

test("what the cloud says of rents is read as it came, and what isn't sound is left out", () => {
  const product = { product_code: "s", billing_cycle: "monthly", storage_gb: 1, currency: "USD", amount: 900 };
  expect(parseProduct(product)).toMatchObject({ code: "s", amount: 900 });
  for (const wrong of [{ billing_cycle: "yearly" }, { amount: 12.5 }, { amount: 0 }, { storage_gb: 0 }])
    expect(parseProduct({ ...product, ...wrong })).toBeUndefined();
  const window = { reason: "already_renewed", opens_at: iso(0), closes_at: iso(1), order_no: " " };
  expect(parseCloudHostRenewalWindow(window)).toEqual({
    reason: "already_renewed",
    opensAt: iso(0),
    closesAt: iso(1),
  });
  expect(parseCloudHostRenewalWindow({ ...window, closes_at: iso(0) })).toBeUndefined();
});

const order = (more: object) => parseCloudHostOrder({ order_no: "1", status: "paid", operation: "create", ...more });
test.each([
  [{ status: "pending" }, undefined],
  [{ refund: { status: "partial" } }, undefined],
  [{ fulfillment_status: "processing" }, "provisioning"],
  [{ fulfillment_status: "succeeded", resource_status: "ready", binding_status: "pending" }, "binding"],
  [{ fulfillment_status: "succeeded", resource_status: "stopped" }, "unknown"],
  [{ fulfillment_status: "needs_review" }, "failed"],
  [{ fulfillment_status: "a word of tomorrow" }, "unknown"],
])("a new device that was ordered: %j", (more, status) => {
  expect(orderTask(order(more))?.status).toBe(status);
});

test.each([
  [{ fulfillment_status: "processing" }, "ready", 3, "pending"],
  [{ fulfillment_status: "processing", resource_status: "stopped", instance_id: "i" }, "stopped", -1, "restoring"],
  [{ fulfillment_status: "succeeded", instance_id: "A ready" }, "ready", -1, "pending"],
  [{ fulfillment_status: "succeeded", instance_id: "A ready" }, "ready", 30, "succeeded"],
  [{ fulfillment_status: "succeeded", instance_id: "A ready", refund_pending: true }, "ready", 30, "failed"],
])("a renewal: %j", (more, status, ends, state) => {
  const renewal = order({ operation: "renew", subscription_id: "s", ...more });
  expect(cloudRenewalState(renewal, { ...host("A", status, ends), subscriptionId: "s" }, NOW)).toBe(state);
});

test("60 rented devices come in three pages, each once", async () => {
  const { home, cloud, owner } = await payingPage("Global");
  for (let made = 0; made < 60; made++) cloud.hosts.create(owner, { product: "cloud-s", readyAt: 0 });
  expect(await managedInventory()).toHaveLength(60);
  const asked = home.world.journal.entries.filter(({ path }) => path.endsWith("/managed-hosts"));
  expect(asked).toHaveLength(3);
});

test("through the last month of a rent each thing is told once, as it is, and with a way on", async () => {
  const { home, cloud, owner, signIn } = await payingPage("Global");
  const rented = cloud.hosts.create(owner, { product: "cloud-s", readyAt: 0 });
  const told: string[] = [];
  // Nobody looks in the very second in which a day of the rent begins.
  await home.world.putForward(60_000);
  for (let day = 0; day <= 40; day++) {
    if (day === 10) rented.trouble = "renewal_failed";
    if (day === 11) delete rented.trouble;
    // Nobody stays signed in for a month without a look.
    signIn();
    for (let next = await nextCloudHostNotice("me"); next; next = await nextCloudHostNotice("me")) {
      const { notice, claimId } = next;
      const { way } = noticeWords(notice, "Study", cloudNow());
      told.push(`${day} ${cloudNoticeCopyKey(notice)} ${way ?? ""}`);
      await markCloudExpirySeen("me", notice);
      await tellPopupShown(claimId);
    }
    await home.world.putForward(DAY);
  }
  expect(told).toEqual([
    "10 renewalFailed renew",
    "28 trial renew",
    "30 trial renew",
    "31 retained renew",
    "36 deletionWarning renew",
    "38 cleared ",
  ]);
});

test("what is said of a rented device ends with the payment that mends it", async () => {
  const { home, cloud, owner, orders } = await payingPage("Global");
  const rented = cloud.hosts.create(owner, { product: "cloud-s", readyAt: 0 });
  rented.expiresAt = Math.floor(home.world.now() / 1000) + 2 * 86_400;
  rented.trouble = "renewal_failed";
  const { result, rerender } = renderHook(
    ({ hosts }) => {
      const noticeOf = useHostNotices(hosts);
      return hosts.map((one) => noticeOf(one, "Study")?.replaceAll(/[\u2068\u2069]/g, ""));
    },
    { initialProps: { hosts: await managedInventory() } },
  );
  await expect.poll(() => result.current).toEqual(["Study couldn’t be renewed"]);
  const wish = { product_type: "cloud_host", product_code: "cloud-s", subscription_id: rented.subscription };
  cloud.purchases.pay(cloud.purchases.orderElsewhere(owner, { ...wish, intent: "renew" }));
  await home.world.putForward(7000);
  expect(orders().map(({ delivery }) => delivery)).toEqual(["succeeded"]);
  rerender({ hosts: await managedInventory() });
  expect(result.current).toEqual([undefined]);
  // Only the cloud knows of this, so it is asked again.
  rented.trouble = "action_required";
  rented.expiresAt += 86_400;
  rerender({ hosts: await managedInventory() });
  await expect.poll(() => result.current).toEqual(["Study needs you"]);
});

test.each([
  [{ expires_at: iso(0) }, iso(7)],
  [{ expires_at: iso(0), grace_until: iso(3) }, iso(3)],
  [{ expires_at: iso(0), grace_until: iso(-1) }, ""],
  [{ expires_at: "soon" }, ""],
])("what lies on a device whose rent ends is kept: %j", (more, kept) => {
  expect(cloudRetentionDeadline(parseManagedCloudHost({ instance_id: "i", ...more }))).toBe(kept);
});

test("whoever asks at once gets one decision, and only a proven renewal lifts a known restriction", async () => {
  const { home, cloud, owner } = await payingPage("Global");
  for (const { device_sn: sn } of await listBindings()) cloud.unbind(sn);
  const rented = cloud.hosts.create(owner, { product: "cloud-s", readyAt: 0 });
  cloud.bind("demo@example.com", rented.sn);
  rented.expiresAt = Math.floor(home.world.now() / 1000) - 60;
  let asked = 0;
  const load = () => {
    asked++;
    return listBindings();
  };
  const both = await Promise.all([1, 2].map(() => resolveCloudHostAccessWithinBudget(load)));
  expect([asked, ...both.map(({ access }) => access)]).toEqual([1, "retained", "retained"]);
  cloud.fail("GET /api/vorn/v1/cloud/cloud-host/managed-hosts", "reset");
  expect((await resolveCloudHostAccessWithinBudget(load)).access).toBe("retained");

  const wish = {
    product_type: "cloud_host",
    intent: "renew",
    product_code: "cloud-s",
    subscription_id: rented.subscription,
  };
  cloud.purchases.pay(cloud.purchases.orderElsewhere(owner, wish));
  const newest = async () => (await fetchCloudHostOrders())[0]!;
  await expect(confirmPaidCloudHostAccess(await newest(), rented.sn, load)).rejects.toThrow("PAYMENT_UNCONFIRMED");
  await home.world.putForward(7000);
  await confirmPaidCloudHostAccess(await newest(), rented.sn, load);
  expect((await resolveCloudHostAccessWithinBudget(load)).access).toBe("allowed");
});

test("a device that is paid and isn’t there yet is shown instead of being sold again", async () => {
  const { cloud, owner, orders } = await payingPage("Global");
  const wish = { product_type: "cloud_host", intent: "create", product_code: "cloud-s" };
  const paid = cloud.purchases.orderElsewhere(owner, wish);
  cloud.purchases.pay(paid, "late");
  const desk = cloudHostDesk({ productCode: "cloud-m", operation: "create" }, false);
  const shown = await desk.create("stripe", new AbortController().signal);
  expect(shown).toMatchObject({ id: paid.no, amount: paid.amount, confirming: true });
  expect(orders()).toHaveLength(1);
});

test("an order whose page has closed keeps nobody from buying, and only what was delivered counts as there", async () => {
  const { cloud, owner } = await payingPage("Global");
  const wish = { product_type: "cloud_host", intent: "create", product_code: "cloud-s" };
  const [runOut, paid] = [1, 2].map(() => cloud.purchases.orderElsewhere(owner, wish));
  cloud.purchases.pay(paid!);
  const changed = (row: Record<string, unknown>) =>
    row["order_no"] === runOut!.no
      ? { ...row, status: "pending", expires_at: iso(-400) }
      : { ...row, fulfillment_status: "a word of tomorrow" };
  cloudAnswersWith((path, data) => {
    if (!path.includes("/cloud-host/orders")) return data;
    const { items, ...more } = data as { items?: Record<string, unknown>[] };
    return items ? { ...more, items: items.map(changed) } : changed(more);
  });
  const desk = cloudHostDesk({ productCode: "cloud-s", operation: "create" }, false);
  const { signal } = new AbortController();
  expect(await desk.find(signal)).toBeUndefined();
  const read = (id: string) => desk.read({ id } as Awaited<ReturnType<typeof desk.read>>, false, signal);
  expect([(await read(runOut!.no)).state, (await read(paid!.no)).state]).toEqual(["expired", "pending"]);
});

test("a device that was rented with a card goes on with PayPal, and what is left of its month counts", async () => {
  const { home, cloud, owner } = await payingPage("Global");
  const host = cloud.hosts.create(owner, { product: "cloud-s", readyAt: 0 });
  // Ten days of it are left.
  Object.assign(host, { source: "paid", expiresAt: host.expiresAt - 20 * 86_400 });
  const rented = async () => (await managedInventory())[0]!;
  const products = await fetchCloudHostProducts();
  const withPaypal = products.find(({ code, provider }) => code === "cloud-s" && provider === "paypal")!;
  const before = await rented();
  expect([await fetchPayPalCloudHostConversionEnabled(), before.canConvert, before.provider]).toEqual([
    true,
    true,
    "stripe",
  ]);
  const quote = await fetchCloudChangeQuote(before, withPaypal, "convert");
  const purchase = conversionPurchase(withPaypal, before);
  if (purchase.way !== "quoted") throw new Error("its price has to be asked for");
  const desk = purchase.deskFor(quote);
  const { signal } = new AbortController();
  const order = await desk.create("paypal", signal);
  expect([desk.onlyPaypal, order.provider, order.amount, desk.fits(order)]).toEqual([
    true,
    "paypal",
    quote.amount,
    true,
  ]);
  expect(quote.amount).toBeLessThan(quote.price);
  cloud.purchases.pay(cloud.purchases.find(owner, order.id));
  await home.world.putForward(7000);
  expect((await fetchCloudHostOrders())[0]).toMatchObject({ operation: "convert", fulfillmentStatus: "succeeded" });
  expect(await rented()).toMatchObject({ provider: "paypal", canConvert: false });
});

test("whatever request is lost, a code gives one device, and it is registered once", async () => {
  const begin = async () => {
    const { home, cloud, owner } = await payingPage("Global");
    knowSimulatedNames(home.settings);
    cloud.hosts.setUpSeconds = 0;
    const goOn = async () => {
      const { id } = await redeemCloudHostCode("TOLVCLOUDRENT001");
      await until(() => home.devices.length > 2);
      await registerOnboardingCloudHost(await fetchOnboardingCloudHost(id ?? ""));
    };
    return {
      world: home.world,
      // The user tries once more.
      play: () => goOn().catch(goOn),
      wrong: (failure: unknown) => {
        const [first, ...more] = cloud.hosts.ofAccount(owner);
        if (more.length || !first) return `${more.length + 1} devices`;
        return failure instanceof Error ? failure.message : undefined;
      },
    };
  };
  expect(await eachCut(begin)).toEqual([]);
});
