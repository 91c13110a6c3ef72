import { expect, test } from "vitest";
import { chatPage } from "./support/chat-page.ts";

test("where a cloud and a device know no address that is only guessed, single features close with a word", async () => {
  const { page, home, composer } = await chatPage({ turns: [{ steps: [{ say: "Good morning." }] }] });
  home.world.knowsOnlyConfirmed = true;
  await page.reload();
  await composer.fill("Hello");
  await composer.press("Enter");
  await page.getByText("Good morning.").waitFor();

  await page.evaluate(() => void (location.hash = "#/workspace/photos"));
  await page.getByRole("tab", { name: "Albums" }).click();
  await page.getByRole("button", { name: /^Map/ }).click();
  await page.getByText("Your device can’t do this yet.").waitFor();

  const open = (settings: string) =>
    page.evaluate((section) => void (location.hash = `#/workspace/chat?settings=${section}`), settings);
  for (const [section, words] of [
    ["credits", "There are no plans to choose from right now."],
    ["im", "answers on"],
    ["two-factor", "This account can’t do that here."],
    ["device-remote-assistance", "can’t be reached by support"],
  ] as const) {
    await open(section);
    await page.getByText(words).waitFor();
  }
  await open("connectors");
  await page.getByRole("tab", { name: "At home" }).click();
  await page.getByText("Also at home").waitFor();
  expect(await page.getByText("couldn’t be loaded").count()).toBe(0);
  await open("device-snapshot");
  await page.getByRole("button", { name: "Open snapshots" }).click();
  await page.getByText("Your device can’t take snapshots yet.").waitFor();
  await page.keyboard.press("Escape");
  await open("help-submit");
  await page.getByRole("dialog").getByRole("textbox").first().fill("The lamp is on");
  await page.getByRole("dialog").getByRole("button", { name: /^Send/ }).last().click();
  await page.getByText("Support can’t take reports here right now.").waitFor();
});
