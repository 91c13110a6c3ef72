import { act, renderHook, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { useCreditResource } from "#src/hooks/credits/use-credit-resource.ts";
import { cloudAnswersWith } from "#test/support/cloud.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { payingPage } from "#test/support/paying-page.ts";
import { RentDevice } from "../../cloud-host/rent-device.tsx";
import { CreditsPage } from "./credits-page.tsx";
import { type UnfinishedOrder, useOrdersFollowed } from "./unfinished-orders.tsx";

test("a plan that is paid with a phone while its order only stands in the list is the account's by itself", async () => {
  const { home, cloud, owner, book, orders } = await payingPage("CN");
  delete book.plan;
  const wish = {
    product_type: "credit_subscription",
    intent: "subscribe",
    plan_code: "home",
    billing_cycle: "monthly",
  };
  cloud.purchases.orderElsewhere(owner, wish);
  await renderInRouter(<CreditsPage />, "/workspace/chat?settings=credits&creditsView=subscribe");
  await screen.findByText("Not paid yet");
  await screen.findByRole("button", { name: "Cards and invoices" });
  cloud.purchases.pay(orders()[0]!);
  await home.world.putForward(2000);
  await screen.findByRole("button", { name: "Manage: Home" });
  await expect.poll(() => screen.queryByText("Unfinished orders")).toBeNull();
});

const rent = { product_type: "cloud_host", product_code: "cloud-s" };

test("so are a rented device and its next month", async () => {
  const { cloud, owner, orders } = await payingPage("CN");
  const rented = cloud.hosts.create(owner, { product: "cloud-s", readyAt: 0 });
  rented.expiresAt -= 86_400;
  cloud.bind("13800000000", rented.sn);
  cloud.purchases.orderElsewhere(owner, { ...rent, intent: "renew", subscription_id: rented.subscription });
  cloud.purchases.orderElsewhere(owner, { ...rent, intent: "create" });
  cloud.hosts.setUpSeconds = 3600;
  await renderInRouter(<RentDevice onConnected={() => {}} />);
  await screen.findAllByText("Not paid yet");
  await screen.findByRole("button", { name: "Renew: Tolv Cloud S" });
  cloud.purchases.pay(orders()[0]!);
  await expect.poll(() => screen.queryByRole("button", { name: "Renew: Tolv Cloud S" })).toBeNull();
  cloud.purchases.pay(orders()[1]!);
  await screen.findByText("Your device is being set up");
});

test("a device arrives, too, when the cloud hears of its payment late", async () => {
  const { cloud, owner } = await payingPage("Global");
  cloud.hosts.setUpSeconds = 3600;
  const order = cloud.purchases.order(owner, { ...rent, intent: "create" }, { way: "page", provider: "stripe" });
  cloudAnswersWith((path, data) => {
    if (!path.endsWith("/cloud-host/orders")) return data;
    const { items } = data as { items: object[] };
    return { items: items.map((item) => ({ ...item, provider_session_status: "complete" })) };
  });
  await renderInRouter(<RentDevice onConnected={() => {}} />);
  await screen.findByText("Paid, being set up");
  cloud.purchases.pay(order);
  await screen.findByText("Your device is being set up");
});

test("rented devices that couldn't be read twice come by themselves", async () => {
  await payingPage("Global");
  vi.spyOn(console, "warn").mockImplementation(() => {});
  let asked = 0;
  cloudAnswersWith((path, data) => (path.endsWith("/cloud-host/products") && ++asked <= 2 ? {} : data));
  await renderInRouter(<RentDevice onConnected={() => {}} />);
  const again = await screen.findByRole("button", { name: "Try again" });
  act(() => again.click());
  await screen.findByRole("button", { name: "Rent: Tolv Cloud S" });
});

test("orders that are read more slowly than they are asked for change all the same", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const answers: ((orders: UnfinishedOrder[]) => void)[] = [];
  const read = () => new Promise<UnfinishedOrder[]>((resolve) => answers.push(resolve));
  const { result } = renderHook(() => {
    const orders = useCreditResource("slow-orders", read);
    useOrdersFollowed(orders, () => {});
    return orders;
  });
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
  await pass(0);
  answers[0]!([{ id: "1", money: "", state: "unpaid", again: () => ({}) as never }]);
  for (const ms of [0, 5000, 5000, 5000]) await pass(ms);
  answers[1]!([]);
  await pass(0);
  expect(result.current.data).toEqual([]);
});
