import { expect, test } from "vitest";
import { displayForTest, missing } from "#test/support/virtual-desktop.ts";
import { connectedComputer } from "./computer/computer.ts";
import { signedInApplication } from "./support/signed-in-application.ts";

test.skipIf(missing("Xvfb", "openbox"))(
  "another language reaches what the host asks, too, and takes no draft",
  async () => {
    await displayForTest();
    const { page, question } = await connectedComputer({ headless: false });
    await page.getByPlaceholder("Write to Tolv").fill("Half a sent");
    await page.evaluate(() => void (location.hash += "?settings=settings"));
    await page.getByRole("button", { name: /^Language/ }).click();
    await page.getByRole("option", { name: "Deutsch" }).click();
    await page.getByRole("heading", { name: "Allgemein", exact: true }).waitFor();

    await page.evaluate(
      () => void (location.hash = location.hash.replace("settings=settings", "settings=this-computer")),
    );
    await page.getByRole("button", { name: "Wählen …" }).click();
    const what = await question();
    await what.getByRole("button", { name: "Einen Ordner …" }).click();
    const folder = await question();
    await folder.getByRole("button", { name: "Neuer Ordner" }).waitFor();
    await folder.getByRole("button", { name: "Abbrechen" }).click();

    await page.keyboard.press("Escape");
    await expect.poll(() => page.getByPlaceholder("Nachricht an Tolv").inputValue()).toBe("Half a sent");
  },
);

test("another language is spoken in every open window at once, and takes no draft there either", async () => {
  const { page } = await signedInApplication();
  const opened = page.context().waitForEvent("page");
  await page.getByRole("button", { name: "Weekend at the lake", exact: true }).dblclick();
  const chat = await opened;
  await chat.getByPlaceholder("Write to Tolv").fill("Half a sent");
  await page.evaluate(() => void (location.hash = "#/workspace/chat?settings=settings"));
  await page.getByRole("button", { name: /^Language/ }).click();
  await page.getByRole("option", { name: "日本語" }).click();
  await page.getByRole("heading", { name: "一般", exact: true }).waitFor();
  await expect.poll(() => chat.getByPlaceholder("Tolv にメッセージ").inputValue()).toBe("Half a sent");
});
