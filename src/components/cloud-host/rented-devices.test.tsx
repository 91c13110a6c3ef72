import { screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { cloudAnswersWith } from "#test/support/cloud.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { payingPage } from "#test/support/paying-page.ts";
import { RentDevice } from "./rent-device.tsx";

test("a rented device can become any of the larger ones, and one that is being made offers nothing yet", async () => {
  const { cloud, owner } = await payingPage("Global");
  const old = cloud.hosts.create(owner, { product: "cloud-s", readyAt: 0 });
  cloud.bind("demo@example.com", old.sn);
  // Two are on their way; the page shows the steps of one.
  const later = Math.floor(Date.now() / 1000) + 3600;
  for (const _ of [1, 2]) cloud.hosts.create(owner, { product: "cloud-m", readyAt: later }).expiresAt -= 5 * 86_400;
  cloudAnswersWith((path, data) => {
    if (!path.endsWith("/cloud-host/products")) return data;
    const { items } = data as { items: { product_code: string; amount: number }[] };
    const [medium] = items.filter(({ product_code: code }) => code === "cloud-m");
    const large = {
      ...medium,
      product_code: "cloud-l",
      display_name: "Tolv Cloud L",
      provider: "stripe",
      amount: 3900,
    };
    return { items: [...items, large] };
  });
  await renderInRouter(<RentDevice onConnected={() => {}} />);
  await userEvent.click(await screen.findByRole("button", { name: "Change: Tolv Cloud S" }));
  const offered = screen.getAllByRole("menuitem").map(({ textContent }) => textContent);
  expect(offered).toEqual([expect.stringContaining("Tolv Cloud M"), expect.stringContaining("Tolv Cloud L")]);
  await userEvent.click(screen.getByRole("menuitem", { name: /Cloud L/ }));
  await screen.findByRole("dialog", { name: "Change to Tolv Cloud L" });
  expect(screen.queryAllByRole("button", { name: /^(Add again|Renew): Tolv Cloud M/ })).toEqual([]);
});
