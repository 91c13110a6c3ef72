import { expect, test } from "vitest";
import { chatPage } from "../support/chat-page.ts";

test("a plain browser switches the reports of the device, too", async () => {
  const { page } = await chatPage({});
  await page.getByRole("button", { name: "Skills and connections" }).waitFor();
  await page.evaluate(() => void (location.hash += "?settings=privacy"));
  const reports = page.getByRole("switch", { name: "Send problem reports" });
  expect(await reports.getAttribute("aria-checked")).toBe("false");
  await reports.press("Space");
  await expect.poll(() => reports.getAttribute("aria-checked")).toBe("true");
  await page.reload();
  await expect.poll(() => reports.getAttribute("aria-checked")).toBe("true");
});

test("without a yes a message waits for its answer, and a no leaves it in the box", async () => {
  const { page, composer, frames } = await chatPage({});
  await composer.waitFor();
  await page.evaluate(() => void (location.hash += "?settings=privacy"));
  const models = page.getByRole("switch", { name: "Use models in the cloud" });
  await expect.poll(() => models.getAttribute("aria-checked")).toBe("true");
  await models.press("Space");
  await expect.poll(() => models.getAttribute("aria-checked")).toBe("false");
  await page.evaluate(() => void (location.hash = location.hash.split("?")[0] ?? ""));

  const question = page.getByRole("dialog", { name: "Allow a cloud model to read your messages?" });
  await composer.fill("a secret");
  await composer.press("Enter");
  await question.getByRole("button", { name: "Cancel" }).click();
  await expect.poll(() => composer.inputValue()).toBe("a secret");
  expect(frames("chat.send")).toEqual([]);
  await composer.press("Enter");
  await question.getByRole("button", { name: "Allow" }).click();
  await page.getByText("You said: a secret").waitFor();
});
