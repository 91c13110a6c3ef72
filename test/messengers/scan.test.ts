import { expect, test } from "vitest";
import type { Home } from "#sim/home.ts";
import { chatPage } from "../support/chat-page.ts";
import { readQr } from "../support/read-qr.ts";

/** The names are those of the settings: until they lie over it, the page behind offers to add a messenger, too. */
async function scanPage(name: RegExp) {
  const prepare = ({ devices }: Home) => void (devices[0]!.messengers.channels = []);
  const opened = await chatPage({}, {}, { prepare });
  const { page, home } = opened;
  const { messengers, onboarding } = home.devices[0] ?? expect.fail();
  await page.getByRole("button", { name: "Skills and connections" }).waitFor();
  await page.evaluate(() => void (location.hash += "?settings=im"));
  await page.getByRole("button", { name }).press("Enter");
  const code = page.getByRole("img", { name: /^Code for/ });
  return { ...opened, messengers, onboarding, code };
}

test("Feishu's long code can be read and enlarged, and its page opens in the browser, too", async () => {
  const { page, onboarding, code, messengers } = await scanPage(/^Feishu(?!,)/);
  await code.waitFor();
  const said = readQr(await code.screenshot());
  const [session] = onboarding.open;
  expect(new URL(said).searchParams.get("user_code")).toBe(session?.code);
  await page.getByRole("button", { name: "Enlarge the code" }).press("Enter");
  await expect.poll(() => code.count()).toBe(2);
  expect(readQr(await code.last().screenshot())).toBe(said);
  await page.keyboard.press("Escape");
  const [opened] = await Promise.all([
    page.waitForEvent("popup"),
    page.getByRole("button", { name: "Open in the browser" }).click(),
  ]);
  await opened.waitForURL(/sim\/outside/);
  expect(await opened.evaluate(() => [window.opener, document.referrer])).toEqual([null, ""]);
  await opened
    .getByText(/^Allow as/)
    .first()
    .click();
  await page.getByText("answers on Feishu").waitFor();
  await page.getByRole("button", { name: "Done" }).press("Enter");
  await page.locator(`[data-channel="${messengers.channels[0]?.id}"]`).waitFor();
});

test("WeChat begins after its terms, and a code that was refused is followed by a new one", async () => {
  const { page, onboarding, code } = await scanPage(/^WeChat(?!,)/);
  expect(onboarding.started).toBe(0);
  await page.getByRole("button", { name: "Agree" }).press("Enter");
  await code.waitFor();
  onboarding.answer(onboarding.open[0] ?? expect.fail(), "refuse");
  await page.getByText("It was declined on the phone.").waitFor();
  await page.getByRole("button", { name: "New code" }).press("Enter");
  await code.waitFor();
  await page.keyboard.press("Escape");
  await expect.poll(() => onboarding.open).toEqual([]);
});
