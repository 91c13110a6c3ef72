import { expect, test } from "vitest";
import { accountPage } from "../support/account-page.ts";
import { qrOn } from "../support/read-qr.ts";
import { composerOf, connectNothing } from "../support/sign-in.ts";
import { holdSetUp } from "./set-up.ts";

type Home = Parameters<NonNullable<Parameters<typeof accountPage>[1]>>[0];
const withoutDevices = ({ clouds, devices }: Home) => {
  for (const cloud of Object.values(clouds)) for (const { sn } of devices) cloud.unbind(sn);
};

test("who has no device rents one, and a reload in the midst of it goes on", async () => {
  const { page, cloud, owner, orders, home } = await accountPage("Global", withoutDevices);
  const isReady = holdSetUp(cloud, owner);
  await page.getByRole("button", { name: "A device in the cloud" }).click();
  await page.getByRole("button", { name: "Rent: Tolv Cloud S" }).click();
  const opened = page.waitForEvent("popup");
  await page.getByRole("button", { name: "Pay $9 with Card" }).click();
  const provider = await opened;
  await provider.getByRole("button", { name: "Pay $9.00" }).click();
  await provider.getByText("You can close this page.").waitFor();
  await page.reload();
  await page.getByText("Your device is being set up").waitFor();
  expect(await page.getByRole("button", { name: /^Rent:/ }).count()).toBe(0);

  isReady();
  await composerOf(page).waitFor();
  const [rented, ...more] = cloud.hosts.ofAccount(owner);
  expect([more.length, orders().map(({ charges }) => charges.length)]).toEqual([0, [1]]);
  await composerOf(page).fill("Hello");
  await composerOf(page).press("Enter");
  await expect
    .poll(() => home.world.journal.entries.some(({ at, frame }) => at === rented!.sn && frame?.type === "chat.send"))
    .toBe(true);
});

test("in China five clicks on the title lead there, and a device is paid by scanning", async () => {
  const { page, cloud, owner, phone, orders } = await accountPage("CN", withoutDevices);
  await page.getByRole("button", { name: "Add your device" }).click({ clickCount: 5 });
  await page.getByRole("button", { name: "Rent: Tolv Cloud S" }).click();
  await page.getByRole("button", { name: "Agree and pay" }).click();
  await page.getByRole("img", { name: /^Code to pay/ }).waitFor();
  // A reload comes back to the payment.
  await page.reload();
  await page.getByRole("img", { name: /^Code to pay/ }).waitFor();
  await phone(await qrOn(page), "now");
  await composerOf(page).waitFor();
  expect([cloud.hosts.ofAccount(owner).length, orders().map(({ charges }) => charges.length)]).toEqual([1, [1]]);

  // That purchase is over: it shows nowhere again, and the same one is another.
  await page.evaluate(() => (location.hash = "#/workspace/chat?settings=credits"));
  await page
    .getByRole("button", { name: /^Upgrade: / })
    .first()
    .waitFor();
  expect(await page.getByRole("dialog", { name: "Rent Tolv Cloud S" }).count()).toBe(0);
  await page.evaluate(() => (location.hash = "#/workspace/chat?settings=connect-device"));
  await page.getByRole("button", { name: "Add your device" }).click({ clickCount: 5 });
  await page.getByRole("button", { name: "Rent: Tolv Cloud S" }).click();
  await page.getByRole("button", { name: "Agree and pay" }).click();
  await page.getByRole("img", { name: /^Code to pay/ }).waitFor();
  expect(orders().map(({ state }) => state)).toEqual(["paid", "pending"]);
});

test("a code gives a device, and isn't lost with an answer", async () => {
  const { page, cloud, owner, home } = await accountPage("Global", withoutDevices, { timezoneId: "Asia/Tokyo" });
  const isReady = holdSetUp(cloud, owner);
  await page.getByRole("button", { name: "A device in the cloud" }).click();
  await page.getByRole("button", { name: "I have a code" }).click();
  const code = page.getByRole("textbox", { name: "Code for a device" });
  await code.fill("wrong");
  await code.press("Enter");
  await page.getByText("This code doesn’t work.").waitFor();
  cloud.hosts.redeem("somebody else", "TOLVCLOUDRENT006");
  await code.fill("TOLVCLOUDRENT006");
  await code.press("Enter");
  await page.getByText("This code has been used by another account.").waitFor();
  await code.fill("tolv xyz dren t007");
  await code.evaluate((field: HTMLInputElement) => {
    field.setSelectionRange(4, 7);
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", " clou-");
    field.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  });
  expect(await code.inputValue()).toBe("TOLVCLOUDRENT007");
  await code.press("Enter");
  await page.getByText("This code gives you Tolv Cloud S for a month.").waitFor();
  cloud.fail("POST /v1/api/cloudhost/codes/redeem", "lost-answer");
  await code.press("Enter");
  await expect.poll(() => cloud.hosts.ofAccount(owner).length).toBe(1);
  await page.reload();
  await page.getByText("Your device is being set up").waitFor();
  isReady();
  await composerOf(page).waitFor();
  const [made, ...more] = cloud.hosts.ofAccount(owner);
  expect(more).toEqual([]);
  // It most likely stands where its user does.
  const told = () => home.world.journal.entries.filter(({ at, method }) => at === made!.sn && method !== "GET");
  await expect.poll(() => told().some(({ path }) => path.startsWith("/api/v1/system/time"))).toBe(true);

  await page.evaluate(() => (location.hash = "#/workspace/chat?settings=connect-device"));
  await page.getByRole("button", { name: "A device in the cloud" }).click();
  await page.getByRole("button", { name: "I have a code" }).click();
  await code.fill("TOLVCLOUDRENT007");
  await code.press("Enter");
  // The same words stand beside the devices that can be rented.
  await page.getByText("This code gives you Tolv Cloud S for a month.").waitFor();
  await code.press("Enter");
  await page.getByText("You’ve already used this code.").waitFor();
});

test("a device that joins a new account appears by itself, and begins with its first talk", async () => {
  const { page, home, cloud, account } = await accountPage("Global", (home) => {
    withoutDevices(home);
    home.devices[0]!.guide.isNew = true;
  });
  await page.getByText("Looking for your device").waitFor();
  cloud.bind(account, home.devices[0]!.sn);
  await page.getByRole("button", { name: /^Connect/ }).click();
  await connectNothing(page);
  await page.getByRole("heading", { name: "What keeps you busy" }).waitFor();
});

test("a device that can't be made gives the money back, and says so", async () => {
  const { page, cloud, owner, orders } = await accountPage("Global", withoutDevices);
  await page.getByRole("button", { name: "A device in the cloud" }).click();
  await page.getByRole("button", { name: "Rent: Tolv Cloud S" }).click();
  const opened = page.waitForEvent("popup");
  await page.getByRole("button", { name: "Pay $9 with Card" }).click();
  const provider = await opened;
  await provider.getByRole("button", { name: /can’t be delivered/ }).click();
  await provider.getByText("You can close this page.").waitFor();
  await page.getByText("The last device couldn’t be set up. You’ll get $9 back.").waitFor();
  expect([cloud.hosts.ofAccount(owner), orders().map(({ refunds }) => refunds.length)]).toEqual([[], [1]]);
});

test("a rent that has ended closes the workspace, and its renewal opens it again", async () => {
  const { page, home, cloud, owner, orders } = await accountPage("Global", (home) => {
    withoutDevices(home);
    const of = home.clouds.Global;
    const rented = of.hosts.create(of.accountId("demo@example.com"), { product: "cloud-s", readyAt: 0 });
    rented.expiresAt = Math.floor(home.world.now() / 1000) - 3600;
    of.bind("demo@example.com", rented.sn);
  });
  await page.getByText(/^Ended on .* Everything on it is kept until/).waitFor();
  await page.getByRole("heading", { name: /^The rent for .* has ended$/, level: 1 }).waitFor();
  expect(await page.getByRole("button", { name: /^Connect/ }).count()).toBe(0);
  await page.getByRole("button", { name: "Renew: Tolv Cloud S" }).click();
  const opened = page.waitForEvent("popup");
  await page.getByRole("button", { name: "Pay $9 with Card" }).click();
  const provider = await opened;
  await provider.getByRole("button", { name: "Pay $9.00" }).click();
  await provider.getByText("You can close this page.").waitFor();
  await provider.close();
  await composerOf(page).waitFor();
  expect([cloud.hosts.ofAccount(owner).length, orders().length]).toEqual([1, 1]);

  // Its device is remembered by now, and that opens the workspace; the renewal comes all the same.
  cloud.hosts.ofAccount(owner)[0]!.expiresAt = Math.floor(home.world.now() / 1000) - 60;
  await page.reload();
  await page.getByText(/^Ended on .* Everything on it is kept until/).waitFor();
  await page.getByRole("button", { name: "Account settings" }).click();
  await page.getByRole("button", { name: "Delete account" }).waitFor();
});

test("the end of a rent waits in the rail until it is renewed, and only the last warning opens by itself", async () => {
  const DAY = 86_400;
  const { page, home, cloud, owner } = await accountPage("Global", (of) => {
    const global = of.clouds.Global;
    const rented = global.hosts.create(global.accountId("demo@example.com"), { product: "cloud-s", readyAt: 0 });
    rented.expiresAt = Math.floor(of.world.now() / 1000) + 2 * DAY;
    global.bind("demo@example.com", rented.sn);
  });
  const [rented] = cloud.hosts.ofAccount(owner);
  const row = page.getByRole("region", { name: "Waiting for you" }).getByRole("button", { name: /^Rent ends on/ });
  await row.click();
  await page.getByRole("button", { name: "Renew" }).first().waitFor();
  expect(await page.getByRole("dialog", { name: /ends soon$/ }).count()).toBe(0);
  await page.goBack();
  rented!.expiresAt += 30 * DAY;
  await page.evaluate(() => void dispatchEvent(new Event("focus")));
  await row.waitFor({ state: "detached" });
  rented!.expiresAt = Math.floor(home.world.now() / 1000) - 6 * DAY;
  await page.reload();
  await page.getByRole("dialog", { name: /will be deleted soon$/ }).waitFor();
});

test("a device that was rented for another one joins the list, and only new ones do so by themselves", async () => {
  const { page, home, cloud, owner } = await accountPage("Global", (of) => {
    const global = of.clouds.Global;
    global.hosts.create(global.accountId("demo@example.com"), { product: "cloud-s", readyAt: 0 });
    const older = global.hosts.create(global.accountId("demo@example.com"), { product: "cloud-m", readyAt: 0 });
    older.expiresAt -= 20 * 86_400;
  });
  await composerOf(page).waitFor();
  await page.evaluate(() => (location.hash = "#/workspace/chat?settings=devices"));
  const bound = () =>
    home.world.journal.entries.filter(({ method, path }) => `${method} ${path}` === "POST /api/vorn/v1/devices");
  await expect.poll(() => bound().length).toBe(1);
  await page.getByRole("button", { name: "Add again: Tolv Cloud M" }).click();
  await expect.poll(() => bound().length).toBe(2);
  await page.getByRole("button", { name: /^Add again/, includeHidden: true }).waitFor({ state: "detached" });

  const [taken] = cloud.hosts.ofAccount(owner);
  await page.evaluate((sn) => (location.hash = `#/workspace/chat?settings=device&deviceId=${sn}`), taken!.sn);
  await page.getByRole("button", { name: "Remove", exact: true }).click();
  await page.getByRole("button", { name: "Keep it" }).waitFor();
  await page.getByRole("button", { name: "Remove", exact: true }).last().click();
  const back = page.getByRole("button", { name: "Add again: Tolv Cloud S" });
  await back.waitFor();
  await page.reload();
  await back.waitFor();
  expect(bound()).toHaveLength(2);
});

test("a price for a larger device that has run out is asked for anew, and agreed to again", async () => {
  const { page, home, cloud, owner, orders } = await accountPage("Global", ({ clouds }) => {
    const rented = clouds.Global.hosts.create(clouds.Global.accountId("demo@example.com"), {
      product: "cloud-s",
      readyAt: 0,
    });
    clouds.Global.bind("demo@example.com", rented.sn);
  });
  await composerOf(page).waitFor();
  await page.evaluate(() => (location.hash = "#/workspace/chat?settings=devices"));
  await page.getByRole("button", { name: "Change: Tolv Cloud S" }).click();
  await page.getByRole("button", { name: /^Agree to/ }).click();
  const card = page.getByRole("button", { name: /^Pay .* with Card$/ });
  await card.waitFor();
  await home.world.putForward(16 * 60_000);
  await card.click();
  await page.getByText("The price has changed. You haven’t been charged.").waitFor();
  await page.getByRole("button", { name: "Get today’s price" }).click();
  await page.getByRole("button", { name: /^Agree to/ }).click();
  const opened = page.waitForEvent("popup", (popup) => !popup.isClosed());
  await card.click();
  await (await opened).getByRole("button", { name: /^Pay \$\d+\.\d\d$/ }).click();
  await page.getByText("All done").waitFor();
  expect(cloud.hosts.ofAccount(owner).map(({ product }) => product)).toEqual(["cloud-m"]);
  expect(orders().filter(({ charges }) => charges.length)).toHaveLength(1);
});

test("an earlier order that is taken up isn't taken for what was chosen", async () => {
  const { page } = await accountPage("Global", (home) => {
    withoutDevices(home);
    const { purchases, accountId } = home.clouds.Global;
    const wish = { product_type: "cloud_host", intent: "create", product_code: "cloud-s" };
    purchases.orderElsewhere(accountId("demo@example.com"), wish);
  });
  await page.getByRole("button", { name: "A device in the cloud" }).click();
  await page.getByRole("button", { name: "Rent: Tolv Cloud M" }).click();
  await page.getByRole("button", { name: "Continue with it" }).click();
  const dialog = page.getByRole("dialog", { name: "Your earlier order" });
  await dialog.getByText("$9", { exact: true }).waitFor();
  expect(await dialog.getByText("256 GB").count()).toBe(0);
});
