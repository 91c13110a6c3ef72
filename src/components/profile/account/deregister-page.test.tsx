import { cleanup, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { cancelCurrentSubscription } from "#src/services/billing/index.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { payingPage } from "#test/support/paying-page.ts";
import { AccountDeregisterPage } from "./deregister-page.tsx";

afterEach(cleanup);

test("a plan stands in the way of deleting the account only as long as it renews", async () => {
  await payingPage("Global");
  const address = "/workspace/chat/main?settings=account-deregister";
  await renderInRouter(<AccountDeregisterPage />, address);
  await screen.findByText("Your plan is still running.");
  cleanup();
  await cancelCurrentSubscription();
  await renderInRouter(<AccountDeregisterPage />, address);
  await expect.poll(() => screen.queryByText("Your plan is still running.")).toBeNull();
});

test("whoever deletes the account hears what is paid for, and what could still be paid", async () => {
  const { cloud, owner } = await payingPage("Global");
  cloud.hosts.create(owner, { product: "cloud-s", readyAt: 0 });
  const wish = { product_type: "credit_booster", intent: "purchase", booster_code: "credits-1000" };
  cloud.purchases.order(owner, wish, { way: "page", provider: "stripe" });
  await renderInRouter(<AccountDeregisterPage />, "/workspace/chat/main?settings=account-deregister");
  await screen.findByText("Tolv Cloud S");
  await screen.findByText(/^Paid until/);
  await screen.findByText("1,000 more credits");
  screen.getByRole("button", { name: "Go to the order" });
});
