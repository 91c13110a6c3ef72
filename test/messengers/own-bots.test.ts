import { expect, test } from "vitest";
import type { Home } from "#sim/home.ts";
import { answersInOtherForms } from "#sim/other-forms.ts";
import { chatPage } from "../support/chat-page.ts";

test("somebody who has never made a bot is led through it, with Slack's page filled in", async () => {
  const prepare = ({ devices }: Home) => void (devices[0]!.messengers.channels = []);
  const { page, home } = await chatPage({ agents: [{ id: "main", name: "Tolv", isMain: true }] }, {}, { prepare });
  const { messengers } = home.devices[0] ?? expect.fail();
  await page.getByRole("button", { name: "Skills and connections" }).waitFor();
  await page.evaluate(() => void (location.hash += "?settings=im"));
  // Until the settings lie over it, the page behind offers to add one, too.
  await page.getByRole("button", { name: /^Slack(?!,)/ }).press("Enter");
  const window = page.getByRole("dialog").last();
  await window.getByRole("button", { name: "Enter the keys instead" }).press("Enter");
  await window.getByRole("listitem").getByText("Basic Information").waitFor();
  const [slack] = await Promise.all([
    page.waitForEvent("popup"),
    window.getByRole("button", { name: "Create the app in Slack" }).click(),
  ]);
  await slack.waitForURL(/sim\/outside/);
  // Devices of another age leave that to the user, who gets a copy of it.
  const isFilledIn = decodeURIComponent(decodeURIComponent(slack.url())).includes('"name":"Tolv"');
  expect(isFilledIn).toBe(!answersInOtherForms());
  await slack.close();

  await window.getByLabel("Bot token").fill("xoxb-abcdefgh");
  await window.getByLabel("App token").fill("xapp-abcdefgh");
  await page.keyboard.press("Enter");
  // The bot is asked for a code by itself; until it has one, nothing can be confirmed.
  await window.getByRole("button", { name: "Ask for a new code" }).click({ trial: true });
  const [channel] = messengers.channels;
  await window.getByLabel("Code", { exact: true }).fill(messengers.codes.get(channel?.id ?? 0) ?? "");
  await page.keyboard.press("Enter");
  await window.getByText("answers on Slack now").waitFor();
  await window.getByRole("button", { name: "Done" }).press("Enter");

  await page.getByRole("button", { name: "Slack, Tolv, Works" }).press("Enter");
  await window.getByRole("button", { name: "Replace" }).press("Enter");
  await page.getByRole("alertdialog").getByRole("button", { name: "Replace" }).press("Enter");
  await window.getByText("Connect Slack").waitFor();
  await expect.poll(() => messengers.channels).toEqual([]);
});
