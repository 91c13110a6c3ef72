import type { Page } from "playwright-core";
import { encodeQR } from "qr";
import { expect, test } from "vitest";
import { cameraTurn } from "#sim/device/scenario/demo-connectors.ts";
import { expectAccessible } from "../support/accessible.ts";
import { chatPage } from "../support/chat-page.ts";
import { qrOn } from "../support/read-qr.ts";

const PASSWORD = "garden-2026";

/** Everywhere a page could leave something behind. */
const leftBehind = (page: Page) =>
  page.evaluate(() =>
    JSON.stringify([
      location.href,
      Object.entries(localStorage),
      Object.entries(sessionStorage),
      [...document.querySelectorAll("input")].map(({ value }) => value),
      document.body.textContent,
    ]),
  );

/** The settings of what is at home, and how something is added there. */
async function thingsAtHome() {
  const chat = await chatPage({ turns: [] });
  const { page } = chat;
  await page.goto("/#/workspace/chat?settings=connectors");
  await page.getByRole("tab", { name: "At home" }).click();
  const add = async (name: string) => {
    await page.getByRole("button", { name: "Add", exact: true }).click();
    await page.getByRole("menuitem", { name, exact: true }).click();
  };
  return { ...chat, add };
}

test("an agent asks for a camera, and sees through it in that chat alone", async () => {
  const { page, composer, home } = await chatPage({ turns: [cameraTurn] });
  const [device] = home.devices;
  const say = async (text: string) => {
    await composer.click();
    await page.keyboard.type(text);
    await page.keyboard.press("Enter");
  };
  await say("camera");
  await page.getByRole("button", { name: "Look for them" }).click();
  const garden = page.getByRole("listitem").filter({ hasText: "Garden" });
  await garden.getByRole("button").click();

  const dialog = page.getByRole("dialog").last();
  await dialog.getByRole("button", { name: /Set up .Garden/ }).click();
  const password = dialog.getByLabel("Password");
  await dialog.getByLabel("User name").fill("viewer");
  for (const [typed, told] of [
    ["wrong-2026", "refused the sign-in"],
    [PASSWORD, "can use it in the chat"],
  ] as const) {
    await password.fill(typed);
    await dialog.getByRole("button", { name: /^Try/ }).click();
    await dialog.getByText(told).waitFor();
    expect(await leftBehind(page)).not.toContain(typed);
  }
  await dialog.getByText("Live", { exact: true }).waitFor();
  await dialog.getByRole("button", { name: "Close" }).last().click();
  await page.getByRole("button", { name: "Back to the chat" }).click();

  await say("camera");
  await page.getByText("Garden: Nobody is there").waitFor();
  await page.getByRole("button", { name: "New chat" }).first().click();
  await say("camera");
  await page.getByRole("button", { name: "Look for them" }).waitFor();
  // The line of the live picture is let go with its dialog.
  const pieces = () => home.world.journal.entries.filter(({ path }) => path.includes("/live/")).length;
  const before = pieces();
  await page.waitForTimeout(4000);
  expect([pieces(), device?.things.cameras.size]).toEqual([before, 2]);
});

test("a camera that works already is opened to the chat that asks, and the next answer has its picture", async () => {
  const { page, composer } = await chatPage({ turns: [], looksUp: true });
  const ask = async () => {
    await composer.click();
    await page.keyboard.type("Who is at the front door?");
    await page.keyboard.press("Enter");
  };
  await ask();
  await page.getByRole("button", { name: "Open connections" }).click();
  const dialog = page.getByRole("dialog").last();
  await dialog.getByRole("button", { name: /Use .Front door.* in this chat/ }).click();
  await dialog.getByText("In use in this chat").waitFor();
  await dialog.getByRole("button", { name: "Close" }).last().click();
  await page.getByRole("button", { name: "Back to the chat" }).click();
  await ask();
  await page.getByText("This is what Front door sees now").waitFor();
});

test("everything at home is added, found by its name, and taken away again", async () => {
  const { page, home, add } = await thingsAtHome();
  const things = home.devices[0]!.things;
  const dialog = page.getByRole("dialog").last();
  const fill = async (fields: Record<string, string>) => {
    for (const [label, value] of Object.entries(fields)) await dialog.getByLabel(label, { exact: true }).fill(value);
  };
  const close = () => dialog.getByRole("button", { name: "Close" }).last().click();

  const printers = {
    "Bambu Lab": { Address: "192.168.1.51", "Serial number": "01P00A", "Access code": "12345678" },
    "Klipper (Moonraker)": { Address: "192.168.1.52" },
    OctoPrint: { Address: "192.168.1.53", "API key": "octo-2026" },
    PrusaLink: { Address: "192.168.1.54", "API key": "prusa-2026" },
  };
  for (const [kind, fields] of Object.entries(printers)) {
    await add("3D printer");
    await dialog.getByRole("button", { name: /^Kind of printer/ }).click();
    await page.getByRole("option", { name: kind }).click();
    await fill({ Name: `${kind} one`, ...fields });
    if (kind !== "Bambu Lab") {
      // Nothing goes over the network in the clear before the user has said so.
      await dialog.getByRole("button", { name: "Try it out" }).click();
      await dialog.getByText("HTTP has no encryption").waitFor();
      expect([...things.printers.values()].map(({ name }) => name)).not.toContain(`${kind} one`);
      await dialog.getByRole("checkbox", { name: "Allow it without encryption" }).click();
    }
    await dialog.getByRole("button", { name: "Try it out" }).press("Enter");
    await dialog.getByText("It works.").waitFor();
    // Whoever works by keyboard is still where the key was pressed.
    await expect.poll(() => page.locator(":focus").textContent()).toBe("Save");
    await dialog.getByRole("switch", { name: "Turned on" }).click();
    await dialog.getByRole("switch", { name: /^Let .* use it/ }).waitFor();
    await close();
  }

  await add("Windows folder");
  await fill({ Name: "Photos", Address: "192.168.1.60", "Folder on it": "/photos", "User name": "robin" });
  things.away.add("192.168.1.60");
  await fill({ Password: "files-2026" });
  await dialog.getByRole("button", { name: "Save" }).click();
  await dialog.getByText("nothing answers at this address").waitFor();
  things.away.clear();
  await dialog.getByRole("button", { name: "Save" }).click();
  await dialog.getByText("It works.").waitFor();
  await close();

  await add("Speaker");
  await dialog.getByRole("button", { name: "Show the code" }).click();
  const code = dialog.getByRole("img", { name: "Code for the speaker" });
  await code.waitFor();
  const payload = await qrOn(code);
  expect(payload).toMatch(/^morvane-voice-terminal:\/\/pair\/v1\?code=vp_[0-9a-f]{32}&endpoint=http%3A%2F%2F192/);
  const read = new URLSearchParams(payload.split("?")[1]).get("code") ?? "";
  expect(things.pair(read, "Kitchen", home.world.now())).toBe(true);
  await dialog.getByText("Connected.").waitFor();
  await close();

  await add("TV");
  await dialog.getByRole("button", { name: "Connect", exact: true }).click();
  await dialog.getByRole("button", { name: "Disconnect", exact: true }).waitFor();
  await close();
  await page.getByRole("button", { name: "Disconnect Living room" }).click();
  await page.getByRole("button", { name: "Connect Living room" }).waitFor();
  await expect.poll(() => things.television.connection_state).toBe("available");

  const search = page
    .getByRole("searchbox", { name: "Search your home" })
    .or(page.getByLabel("Search your home"))
    .first();
  for (const name of [...Object.keys(printers).map((kind) => `${kind} one`), "Photos", "Kitchen", "Front door"]) {
    await search.fill(name);
    await page.getByRole("button", { name, exact: true }).click();
    await dialog.getByRole("button", { name: "Remove" }).click();
    await page.getByRole("alertdialog").getByRole("button", { name: "Remove" }).click();
    // Also while the question lies over it. The page behind has other buttons with such names.
    const settings = page.locator("[data-settings-page]");
    await settings.getByRole("button", { name, exact: true, includeHidden: true }).waitFor({ state: "detached" });
  }
  const left = () => [things.printers, things.connections, things.speakers, things.cameras].map(({ size }) => size);
  await expect.poll(left).toEqual([0, 0, 0, 0]);
  await expectAccessible(page);
});

test("what was typed goes only at the user's word, and a computer gets the name that they give it", async () => {
  const { page, home } = await thingsAtHome();
  const dialog = page.getByRole("dialog").last();
  const name = dialog.getByLabel("Name", { exact: true });
  await page.getByRole("button", { name: "Cellar", exact: true }).click();
  await name.fill("Workshop");
  await page.keyboard.press("Escape");
  await page.getByRole("alertdialog").getByRole("button", { name: "Cancel" }).click();
  expect(await name.inputValue()).toBe("Workshop");
  await dialog.getByRole("button", { name: "Save" }).click();
  await dialog.getByText("Saved.").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Workshop", exact: true }).waitFor();

  // A working camera is renamed without its password.
  await page.getByRole("button", { name: "Settings", exact: true }).last().click();
  await name.fill("Gate");
  const tested = page.waitForRequest(/cameras\/test-draft$/);
  await dialog.getByRole("button", { name: "Save" }).click();
  expect(Object.keys((await tested).postDataJSON() as object)).not.toContain("password");
  await expect.poll(() => home.devices[0]!.things.cameras.get("front-door")?.name).toBe("Gate");

  // With a wrong field nothing was sent.
  await dialog.getByLabel("Port", { exact: true }).fill("8o");
  await dialog.getByRole("button", { name: "Save" }).click();
  await page.keyboard.press("Escape");
  await page.getByRole("alertdialog").getByRole("button", { name: "Cancel" }).click();
});

test("everything that was found is connected in one go, and what wants a password says so", async () => {
  const { page, home } = await chatPage({ turns: [] });
  const things = home.devices[0]!.things;
  things.cameras.clear();
  things.open.add("192.168.1.42");
  const asked = "connectorSource=hardware_setup&hardwareRequestedTypes=camera%2Ctv";
  await page.goto(`/#/workspace/chat?settings=connectors&${asked}`);
  const dialog = page.getByRole("dialog").last();
  await dialog.getByRole("button", { name: "Connect all" }).click();
  const found = (name: string) => dialog.getByRole("listitem").filter({ hasText: name });
  await found("Front door").getByText("Needs a password").waitFor();
  for (const name of ["Garden", "Living room"]) await found(name).getByText("Connected").waitFor();
  expect([...things.cameras.values()].map(({ name, enabled }) => [name, enabled])).toEqual([["Garden", true]]);
  await found("Front door").getByRole("button").click();
  await dialog.getByLabel("Password").fill("door-2026");
  await dialog.getByRole("button", { name: /^Try/ }).click();
  await expect.poll(() => things.cameras.size).toBe(2);
});

test("a lamp joins by the code in a photo, and another computer is taken from the agents", async () => {
  const { page, add } = await thingsAtHome();
  await add("Home Assistant");
  const dialog = page.getByRole("dialog").last();
  await dialog.getByRole("switch", { name: "Runs on your device" }).click();
  await dialog.getByText("Desk lamp").waitFor();
  const photo = (text: string) => ({
    name: "code.gif",
    mimeType: "image/gif",
    buffer: Buffer.from(encodeQR(text, "gif", { scale: 6 })),
  });
  const scan = dialog.locator('input[type="file"]');
  await scan.setInputFiles(photo("https://example.com"));
  await dialog.getByText("There’s no Matter device code").waitFor();
  await scan.setInputFiles(photo("MT:Y.K9042C00KA0648G00"));
  await expect.poll(() => dialog.getByLabel("Matter device code").inputValue()).toBe("MT:Y.K9042C00KA0648G00");
  await dialog.getByRole("button", { name: "Add", exact: true }).click();
  await dialog.getByText("Lamp 8G00").click();
  await dialog.getByRole("button", { name: "Save" }).click();
  await page.getByText("1 device", { exact: true }).waitFor();

  await page.getByText("Computer · Windows", { exact: true }).waitFor();
  await page.getByRole("button", { name: "Cellar" }).click();
  const mayUse = dialog.getByRole("switch", { name: "Let agents use it" });
  await mayUse.click();
  await expect.poll(() => mayUse.getAttribute("aria-checked")).toBe("false");
});

test("somebody else's Home Assistant is signed in to, refused or left alone", async () => {
  const { page, add } = await thingsAtHome();
  await add("Home Assistant");
  const dialog = page.getByRole("dialog").last();
  await dialog.getByRole("button", { name: "Look for them" }).click();
  const signIn = dialog.getByRole("button", { name: /^Sign in to/ });
  const login = async () => (await Promise.all([page.waitForEvent("popup"), signIn.click()]))[0];
  await (await login()).close();
  await expect.poll(() => signIn.isEnabled()).toBe(true);
  await (await login()).getByRole("link", { name: "Refuse" }).click();
  await dialog.getByRole("alert").waitFor();
  const last = await login();
  await last.getByRole("link", { name: "Allow" }).click();
  await dialog.getByText("Porch").waitFor();
  // Nothing of it is chosen yet. Whoever comes back needn't sign in again.
  await dialog.getByRole("button", { name: "Save" }).click();
  await page.getByRole("button", { name: "Add", exact: true }).click();
  await page.getByRole("menuitem", { name: "Home Assistant" }).click();
  await dialog.getByText("Porch").click();
  await dialog.getByRole("button", { name: "Save" }).click();
  await page.getByText("1 device", { exact: true }).waitFor();
  await expect.poll(() => last.isClosed()).toBe(true);

  // Later it is still known, and a sign-in that has run out is renewed without looking for it again.
  await page.getByRole("button", { name: "Home Assistant", exact: true }).click();
  await dialog.getByRole("checkbox", { name: /Porch/, checked: true }).waitFor();
  const renew = dialog.getByRole("button", { name: "Sign in again" });
  const [again] = await Promise.all([page.waitForEvent("popup"), renew.click()]);
  await again.getByRole("link", { name: "Allow" }).click();
  await expect.poll(() => renew.isEnabled()).toBe(true);
  expect(await dialog.getByRole("alert").count()).toBe(0);

  // Its lamps aren't those of the device's own one.
  await dialog.getByRole("switch", { name: "Runs on your device" }).click();
  await dialog.getByText("Desk lamp").waitFor();
  const sent = page.waitForRequest(/import-selection$/);
  await dialog.getByRole("button", { name: "Save" }).click();
  expect((await sent).postDataJSON()).toEqual({ source_ids: [] });
});
