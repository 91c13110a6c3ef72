import { expect, test } from "vitest";
import { chatPage } from "../support/chat-page.ts";

test("a plain browser switches the reports of the device, too", async () => {
  const { page } = await chatPage({});
  await page.getByRole("button", { name: "Skills and connectors" }).waitFor();
  await page.evaluate(() => void (location.hash += "?settings=privacy"));
  const reports = page.getByRole("switch", { name: "Report failures" });
  expect(await reports.getAttribute("aria-checked")).toBe("false");
  await reports.press("Space");
  await expect.poll(() => reports.getAttribute("aria-checked")).toBe("true");
  await page.reload();
  await expect.poll(() => reports.getAttribute("aria-checked")).toBe("true");
});
