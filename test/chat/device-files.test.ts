import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { chatPage } from "#test/support/chat-page.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";

test("files of the device stand in the text where it was left, and go with the message", async () => {
  const keep = temporaryFolder();
  const earlier = { agent: "main", title: "Earlier", turns: [{ user: "Hello", steps: [{ say: "Earlier answer" }] }] };
  const { page, home, composer, frames } = await chatPage({ sessions: [earlier] }, {}, { keep });
  const folder = join(keep, "files", home.devices[0]?.sn ?? "", "Bills");
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, "Gas.txt"), "40");

  await composer.fill("Is right?");
  await page.keyboard.press("Home");
  for (const _ of "Is ") await page.keyboard.press("ArrowRight");
  await page.getByRole("button", { name: "Choose from your device" }).click();
  // There is nothing to undo in the dialog, and the text behind it is no business of its keys.
  await page.getByPlaceholder("Search by name").press("ControlOrMeta+Z");
  await page.getByRole("button", { name: "Bills", exact: true }).waitFor();
  // To the device's own files, and on to the first folder in them.
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("ArrowRight");
  await page.getByRole("button", { name: "Gas.txt" }).click();
  await page.getByRole("button", { name: "Add to message" }).click();
  await page.getByRole("textbox").getByText("Gas.txt").waitFor();
  await expect.poll(() => page.evaluate(() => document.activeElement?.getAttribute("role"))).toBe("textbox");
  await page.keyboard.type(" ");
  const written = async () => (await composer.textContent())?.replaceAll("\uFEFF", "");
  await expect.poll(written).toBe("Is Gas.txt right?");
  await page.reload();
  await expect.poll(written).toBe("Is Gas.txt right?");
  await page.getByRole("button", { name: "Earlier" }).first().click();
  await page.getByText("Earlier answer").waitFor();
  await page.getByRole("button", { name: "New chat" }).first().click();
  await expect.poll(written).toBe("Is Gas.txt right?");

  await page.keyboard.press("Enter");
  await expect.poll(() => frames("chat.send").length).toBe(1);
  expect(frames("chat.send")[0]).toMatchObject({
    attachments: [{ name: "Gas.txt", path: "/Bills/Gas.txt" }],
    context: [{ kind: "context_library", ref: { items: [{ path: "/Bills/Gas.txt", type: "file" }] } }],
  });

  // A narrow chat, as beside an open document, still shows all of the message.
  await page.setViewportSize({ width: 340, height: 700 });
  const messages = page.getByRole("region", { name: "Messages" });
  await messages.getByRole("button", { name: "Gas.txt" }).waitFor();
  await expect.poll(() => messages.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0);
});

test("who writes on while the editor for files in the text is still loading finds every word where it was written", async () => {
  const keep = temporaryFolder();
  const { page, home, composer } = await chatPage({}, {}, { keep });
  const folder = join(keep, "files", home.devices[0]?.sn ?? "");
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, "Gas.txt"), "40");
  const loading = Promise.withResolvers<void>();
  const isEditor = /inline-context-editor.*\.js/;
  await page.route(isEditor, async (route) => {
    await loading.promise;
    await route.continue();
  });

  await composer.fill("Is right?");
  await page.keyboard.press("Home");
  for (const _ of "Is ") await page.keyboard.press("ArrowRight");
  await page.getByRole("button", { name: "Choose from your device" }).click();
  await page.getByRole("button", { name: "Gas.txt" }).click();
  await page.getByRole("button", { name: "Add to message" }).click();
  await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toBe("TEXTAREA");
  await page.keyboard.type(" really");
  await page.keyboard.press("Home");
  await page.keyboard.type("So: ");
  await page.keyboard.press("End");
  await page.keyboard.press("ArrowLeft");
  expect(await composer.inputValue()).toBe("So: Is  reallyright?");

  const input = await page.context().newCDPSession(page);
  await input.send("Input.imeSetComposition", { text: "ma", selectionStart: 2, selectionEnd: 2 });
  const loaded = page.waitForResponse(isEditor);
  loading.resolve();
  await (await loaded).finished();
  await input.send("Input.insertText", { text: "吗" });
  await page.getByRole("textbox").getByText("Gas.txt").waitFor();
  await page.keyboard.type(", then");
  await expect
    .poll(async () => (await composer.textContent())?.replaceAll("\uFEFF", ""))
    .toBe("So: Is Gas.txt reallyright吗, then?");
});
