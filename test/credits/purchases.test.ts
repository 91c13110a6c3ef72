import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { accountPage } from "../support/account-page.ts";
import { qrOn } from "../support/read-qr.ts";
import { composerOf } from "../support/sign-in.ts";

/** The plans, as somebody sees them who has none. */
async function plansPage(region: "CN" | "Global", options?: { colorScheme: "light" | "dark" }) {
  const withoutPlan = ({ clouds }: Parameters<NonNullable<Parameters<typeof accountPage>[1]>>[0]) =>
    Object.assign(clouds[region].credits(region === "CN" ? "13800000000" : "demo@example.com").book, {
      plan: undefined,
    });
  const opened = await accountPage(region, withoutPlan, options);
  const { page, cloud, account } = opened;
  await composerOf(page).waitFor();
  await page.evaluate(() => (location.hash = "#/workspace/chat?settings=credits&creditsView=subscribe"));
  return { ...opened, book: cloud.credits(account).book };
}

const codeOn = async (page: Page): Promise<string> => {
  await page.getByRole("img", { name: /^Code to pay/ }).waitFor();
  return qrOn(page);
};

test.each(["light", "dark"] as const)(
  "in China a plan is paid by scanning the code on the screen, %s",
  async (colorScheme) => {
    const { page, orders, phone, book } = await plansPage("CN", { colorScheme });
    await page.getByRole("button", { name: "Choose: Family" }).click();
    await page.getByRole("button", { name: "Agree and pay" }).waitFor();
    expect(orders()).toEqual([]);
    await page.getByRole("button", { name: "Agree and pay" }).click();
    const code = await codeOn(page);
    expect((await phone(code)).title).toBe("CN¥168.00");
    await phone(code, "now");
    await page.getByText("All done").waitFor();
    expect(book.plan).toMatchObject({ code: "family", cycle: "monthly" });
    await page.getByRole("button", { name: "Close" }).last().click();
    await page.getByRole("button", { name: "Manage: Family" }).waitFor();
    expect(orders()).toHaveLength(1);
  },
);

test("another price is agreed to anew, and a reload brings the unpaid code back", async () => {
  const { page, orders, phone, cloud } = await plansPage("CN");
  await page.getByRole("button", { name: "Choose: Home" }).waitFor();
  Object.assign(cloud.purchases.trouble, { dearer: 500, currency: "JPY" });
  await page.getByRole("button", { name: "Choose: Home" }).click();
  await page.getByRole("button", { name: "Agree and pay" }).click();
  await page.getByText("The price is ¥7,300, not ¥68. You haven’t been charged.").waitFor();
  expect(await page.getByRole("img", { name: /^Code to pay/ }).count()).toBe(0);
  await page.getByRole("button", { name: "Agree to ¥7,300" }).click();
  const code = await codeOn(page);
  await page.reload();
  await page.getByRole("button", { name: "Agree to ¥7,300" }).click();
  expect(await codeOn(page)).toBe(code);
  expect((await phone(code)).title).toBe("¥7,300");
  expect(orders()).toHaveLength(1);
});

test("another choice closes the unpaid order first, and what was paid in that moment is shown instead", async () => {
  const { page, orders, cloud, book } = await plansPage("CN");
  const choose = async (plan: string) => {
    await page.getByRole("button", { name: `Choose: ${plan}` }).click();
    await page.getByRole("button", { name: "Agree and pay" }).click();
  };
  await choose("Home");
  await codeOn(page);
  await page.keyboard.press("Escape");
  await choose("Family");
  await codeOn(page);
  expect(orders().map(({ state }) => state)).toEqual(["canceled", "pending"]);
  await page.keyboard.press("Escape");
  cloud.purchases.pay(orders()[1]!, "late");
  await choose("Studio");
  await page.getByText("Payment received").waitFor();
  expect(orders()).toHaveLength(2);
  expect(book.plan).toBeUndefined();
});

test("elsewhere a plan is paid on the provider’s page, and an upgrade with the card that the user sees", async () => {
  const { page, orders, book, home, cloud } = await plansPage("Global");
  await page.getByRole("button", { name: "Choose: Home" }).click();
  const provider = async (button: RegExp | string, answer: RegExp) => {
    const opened = page.waitForEvent("popup");
    await page.getByRole("button", { name: button }).click();
    const outside = await opened;
    await outside.getByRole("button", { name: answer }).click();
    await outside.getByText("You can close this page.").waitFor();
    await outside.close();
  };
  await provider("Pay $10 with PayPal", /refused/);
  await page.getByText("The payment didn’t go through.").waitFor();
  await page.getByRole("button", { name: "Pay another way" }).click();
  await provider("Pay $10 with Card", /^Pay \$10\.00$/);
  await page.getByText("All done").waitFor();
  await page.getByRole("button", { name: "Close" }).last().click();

  await page.getByRole("button", { name: "Upgrade: Family" }).click();
  await page.getByText("Visa ···· 4242").waitFor();
  await provider("Change", /mastercard/);
  await page.getByText("Mastercard ···· 4444").waitFor();
  cloud.fail("POST /api/vorn/v1/cloud/subscriptions/current/upgrade", { hold: "charge" });
  await page.getByRole("button", { name: /^Pay \$1\d/ }).click();
  await expect.poll(() => home.world.holds.names).toContain("charge");
  // Whoever would go now wouldn't hear that the card was charged.
  await page.keyboard.press("Escape");
  home.world.holds.release("charge");
  await page.getByText("All done").waitFor();
  expect(book.plan?.code).toBe("family");
  expect(orders().map(({ state, charges }) => [state, charges.length])).toEqual([
    ["failed", 0],
    ["paid", 1],
    ["paid", 1],
  ]);
});

test.each(["Escape", "Close"])("whoever has no plan leaves the plans with one press: %s", async (way) => {
  const { page } = await plansPage("Global");
  await page.getByRole("button", { name: "Choose: Family" }).waitFor();
  if (way === "Escape") await page.keyboard.press(way);
  else await page.getByRole("button", { name: way, exact: true }).click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  expect(page.url()).not.toContain("settings=");
});

test("whoever has closed everything hears that an order couldn’t be delivered, and that the money comes back", async () => {
  const { page, orders, cloud, home } = await plansPage("Global");
  await page.evaluate(() => (location.hash = "#/workspace/chat?settings=credits&creditsView=booster"));
  await page.getByRole("button", { name: "Buy 300 credits" }).click();
  const opened = page.waitForEvent("popup");
  await page.getByRole("button", { name: "Pay $4 with Card" }).click();
  const outside = await opened;
  await outside.getByRole("button", { name: /^Pay \$4/ }).waitFor();
  await outside.close();
  await page.getByText("Finish the payment in your browser.").waitFor();
  await page.keyboard.press("Escape");
  await page.getByText("Unfinished orders").waitFor();
  await page.getByRole("button", { name: "Close", exact: true }).click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  cloud.purchases.pay(orders()[0]!, "never");
  await home.world.putForward(10_000);
  await page.getByText("Your order couldn’t be set up: 300 more credits. You’ll get $4 back.").first().waitFor();
});
