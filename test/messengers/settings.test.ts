import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { DEVICE_WORDS } from "#sim/device/messengers/store.ts";
import { expectAccessible } from "../support/accessible.ts";
import { chatPage } from "../support/chat-page.ts";

const agents = [
  { id: "main", name: "Tolv", isMain: true },
  { id: "scout", name: "Scout" },
  { id: "keeper", name: "Keeper" },
];

async function messengersPage() {
  const opened = await chatPage({ agents });
  const { page, home } = opened;
  await page.getByRole("button", { name: "Skills and connections" }).waitFor();
  await page.evaluate(() => void (location.hash += "?settings=im"));
  await page.getByText("Your agents answer on").waitFor();
  const device = home.devices[0] ?? expect.fail();
  return { ...opened, device, row: (id: number) => page.locator(`[data-channel="${id}"]`) };
}

const rowsOf = (page: Page) =>
  page.locator("[data-channel]").evaluateAll((rows) => rows.map((row) => row.getAttribute("aria-label")));

test("every channel stands in its place with what is wrong, and a key that was taken away shows after a test", async () => {
  const { page, device, row } = await messengersPage();
  await expect
    .poll(() => rowsOf(page))
    .toEqual([
      "Lark, Tolv, Works",
      "Feishu, Scout, Not answering",
      "Slack, Keeper, Key no longer works",
      "Telegram, Tolv, Works",
      "Telegram, Deleted agent",
      "WeCom, Keeper, Works",
      "DingTalk, Tolv, Waiting for you",
    ]);
  device.messengers.takeKey(6, "revoked");
  await row(6).press("Enter");
  // Whoever gets there by keys presses others than Enter on the way.
  await page.getByRole("button", { name: "Test", exact: true }).press("Shift");
  await page.keyboard.press("Enter");
  await page.getByText("It isn’t working. See above for what helps.").waitFor();
  await page.getByText("Its key no longer works. Fix that, then try again.").waitFor();
  await page.keyboard.press("Escape");
  await expect.poll(() => row(6).getAttribute("aria-label")).toBe("WeCom, Keeper, Key no longer works");
  expect(await page.content()).not.toContain(DEVICE_WORDS);
  await expectAccessible(page);
});

test("a broken line counts as connected only once the device has it back", async () => {
  const { page, device, row, home } = await messengersPage();
  await row(5).click();
  await page.getByRole("button", { name: "Reconnect" }).click();
  await page.getByText("Your device was asked to connect it again.").waitFor();
  await page.getByRole("dialog").last().getByText("Connecting").waitFor();
  await home.world.putForward(10_000);
  expect(device.messengers.find(5)?.status).toBe("online");
  await page.getByRole("button", { name: "Test", exact: true }).waitFor();
});

test("what strangers write runs nothing and loads nothing, and a message is sent once", async () => {
  const { page, device, row } = await messengersPage();
  const outside: string[] = [];
  page.on("request", (request) => request.url().includes("pixel") && outside.push(request.url()));
  await row(1).click();
  await page.getByRole("button", { name: "Open", exact: true }).click();
  await page.getByText("Look at this").waitFor();
  const said = await page.getByRole("dialog").last().getByRole("listitem").allInnerTexts();
  expect(said.filter((text) => text.includes("trains"))).toHaveLength(1);
  const link = page.getByRole("dialog").last().getByText("open me");
  await link.click();
  expect([outside, await page.evaluate("window.hostile")]).toEqual([[], undefined]);

  const SEND = "POST /api/v1/channel/1/feishu/send";
  const box = page.getByRole("textbox", { name: "Write on Lark" });
  const sent = () => device.messengers.events.get(1)?.filter(({ kind }) => kind === "manual").length;
  device.fail(SEND, { status: 502, json: { code: 502, data: { outcome: "unknown" } } });
  await box.fill("We take the early one");
  await box.press("Enter");
  await page.getByText("It isn’t clear whether this arrived.").waitFor();
  expect([await box.inputValue(), sent()]).toEqual(["We take the early one", 0]);
  // A browser asks once more where it got no answer.
  device.fail(SEND, "lost-answer");
  await box.press("Enter");
  await expect.poll(() => box.inputValue()).toBe("");
  expect(sent()).toBe(1);
});

test("every way to add a messenger leads somewhere", async () => {
  const { page, device } = await messengersPage();
  const add = (name: string | RegExp) => page.getByRole("button", { name }).last().click();
  await page.evaluate(() => void (location.hash += "&imConnect=whatsapp_cloud"));
  await page.getByRole("button", { name: "I understand" }).waitFor();
  await page.keyboard.press("Escape");
  // Whoever comes back to the page isn't asked again.
  await expect.poll(() => page.url()).toMatch(/settings=im$/);
  device.messengers.traits.region = "cn";
  await add(/^Discord/);
  // The answer is seen where the list was pressed, far below the page's head.
  const isSeen = () =>
    page.getByText("Discord isn’t offered where your device is.").evaluate((text) => {
      const { x, y } = text.getBoundingClientRect();
      return text.contains(document.elementFromPoint(x + 4, y + 4));
    });
  await expect.poll(isSeen).toBe(true);
  device.fail("GET /api/v1/channel/summary", { status: 500 });
  await add(/^WeChat/);
  await page.getByText("so nothing was added").waitFor();
  device.messengers.add({ kind: "wechat", agent_id: "main", name: "made on the phone" });
  await add(/^WeChat/);
  await page.getByRole("dialog").getByText("made on the phone").waitFor();
});

test("an older device tells of one agent at a time, and is asked for nothing that it doesn't know", async () => {
  const { page, device, home } = await messengersPage();
  device.messengers.traits.isOld = true;
  await page.reload();
  await page.getByText("⁨Tolv⁩ answers on").waitFor();
  await expect
    .poll(() => rowsOf(page))
    .toEqual(["Lark, Tolv, Works", "Telegram, Tolv, Works", "DingTalk, Tolv, Waiting for you"]);
  await page.getByRole("button", { name: "Show messengers of" }).click();
  await page.getByRole("option", { name: "Keeper" }).click();
  await page.getByText("⁨Keeper⁩ answers on").waitFor();
  await expect.poll(() => rowsOf(page)).toEqual(["Slack, Keeper, Key no longer works", "WeCom, Keeper, Works"]);
  expect(home.world.journal.unknown).toEqual([]);
});
