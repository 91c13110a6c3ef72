import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { Home } from "#sim/home.ts";
import { chatPage } from "../support/chat-page.ts";
import { readQr } from "../support/read-qr.ts";

/** The owner's phone, on which the bot is found and written to. */
async function writeTo(phone: Page, address: string, messenger: string) {
  await phone.goto(address);
  await phone.getByRole("button", { name: `Tolv on ${messenger.toLowerCase()} (Study)` }).click();
  await phone.getByRole("button", { name: "Write to it" }).click();
  await phone.getByText("You are on speaking terms now.").waitFor();
}

test.each([
  { name: "WeCom", id: "Bot ID", secret: "Secret", tested: "It works", ends: "answers on WeCom now" },
  {
    name: "DingTalk",
    id: "Client ID",
    secret: "Client secret",
    tested: "The next message will show",
    ends: "It will know you from your first message",
  },
])(
  "who only reads the screen gets $name in a new chat, tries it, lets it go, and comes back with keys",
  async (one) => {
    const { name } = one;
    const prepare = ({ devices }: Home) => void (devices[0]!.messengers.channels = []);
    const { page, home } = await chatPage({}, {}, { prepare });
    const press = (words: string | RegExp) =>
      page.getByRole("button", { name: words, exact: true }).last().press("Enter");
    const rows = page.locator("[data-channel]");

    await press(`${name}, Add`);
    const code = page.getByRole("img", { name: `Code for ${name}` });
    await code.waitFor();
    const phone = await page.context().newPage();
    await phone.goto(home.ready.phone);
    await phone.getByRole("textbox").fill(readQr(await code.screenshot()));
    await phone.keyboard.press("Enter");
    await phone.getByRole("button", { name: "Allow" }).click();
    await page.getByText(`The bot “Tolv” is in ${name}. Write to it`).waitFor();
    await press("Done");
    await writeTo(phone, home.ready.phone, name);

    await rows.press("Enter");
    await press("Test");
    await page.getByText(one.tested).waitFor();
    await page.getByRole("dialog").last().getByText("Works", { exact: true }).waitFor();
    await press("Disconnect");
    await page.getByText(`Disconnect ${name}?`).waitFor();
    await press("Disconnect");
    await page.getByText("No agent answers on a messenger yet").waitFor();

    await press(new RegExp(`^${name}`));
    await press("Enter the keys of your own bot instead");
    await page.getByLabel(one.id).fill("bot-of-our-company");
    await page.getByLabel(one.secret).fill("copied-wrongly-revoked");
    await press("Connect");
    await page.getByText("The messenger refused the key.").waitFor();
    await page.getByLabel(one.secret).fill("copied-well");
    await press("Connect");
    // WeCom's bots get to know their owner within the set-up, DingTalk's later.
    if (name === "WeCom") {
      await page.getByText("Write anything to “Tolv” on WeCom.").waitFor();
      await writeTo(phone, home.ready.phone, name);
    }
    await page.getByText(one.ends).waitFor();
    await press("Done");
    await expect.poll(() => rows.count()).toBe(1);
  },
);
