import { expect, test } from "vitest";
import { DEVICE_MEDIA_SCHEME, servedAddress } from "#shared/own-schemes.ts";
import { signedInApplication } from "./support/signed-in-application.ts";

test("a conversation gets a window of its own by a double click, until the sign-out", async () => {
  const { home, page, signOut } = await signedInApplication();
  const opened = page.context().waitForEvent("page");
  await page.getByRole("button", { name: "Weekend at the lake", exact: true }).dblclick();
  const chat = await opened;
  await chat.getByRole("heading", { name: "Weekend at the lake" }).waitFor();
  await chat.getByRole("textbox").fill("Hello from here");
  await chat.keyboard.press("Enter");
  await chat.getByText("You said: Hello from here").waitFor();

  // Media are named by their device; this window gets those of its own.
  const key = (await chat.evaluate(() => globalThis.desktop?.deviceConnections?.mediaKey)) ?? "";
  const statusOf = (sn: string, key: string) => {
    const address = servedAddress(`${DEVICE_MEDIA_SCHEME}://${sn}/api/v1/file/view?path=%2Fa`, key);
    return chat.evaluate(async (address) => (await fetch(address)).status, address);
  };
  const [own = "", other = ""] = home.ready.devices.map(({ sn }) => sn);
  expect([await statusOf(own, key), await statusOf(other, key), await statusOf(own, "guessed")]).toEqual([
    401, 403, 403,
  ]);

  const closed = chat.waitForEvent("close");
  await signOut();
  await closed;
  expect(page.isClosed()).toBe(false);
});
