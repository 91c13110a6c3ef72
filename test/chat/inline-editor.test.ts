import { fileURLToPath } from "node:url";
import { expect, onTestFinished, test } from "vitest";
import { Scope } from "#shared/scope.ts";
import { serveComponentPage } from "#test/support/component-page.ts";
import { openProfile } from "#test/support/pages.ts";

test("a reference in the text behaves like one character", async () => {
  const scope = new Scope();
  onTestFinished(() => scope.end());
  const address = await serveComponentPage(fileURLToPath(new URL("inline-editor-page.tsx", import.meta.url)), scope);
  const page = await (await openProfile()).newPage();
  await page.goto(address);
  const editor = page.getByRole("textbox");
  const { keyboard } = page;
  /** What stands there as the user sees it, and what the composer knows. */
  const state = async () => [
    await editor.evaluate((root) =>
      [...root.childNodes]
        .map((node) => (node.nodeName === "BR" ? "\n" : node.textContent))
        .join("")
        .replaceAll("\uFEFF", "")
        .replace(/\n$/, ""),
    ),
    JSON.parse((await page.locator("output").textContent()) ?? "") as unknown,
  ];
  const steps: [string, () => Promise<void>, unknown][] = [
    [
      "typing on both sides",
      async () => {
        await editor.click();
        await keyboard.press("End");
        await keyboard.type(" now");
        await keyboard.press("Home");
        await keyboard.type("Sum up ");
      },
      ["Sum up Bills now", ["Sum up  now", ["Bills"]]],
    ],
    [
      "a new line",
      async () => {
        await keyboard.press("End");
        await keyboard.press("Shift+Enter");
        await keyboard.type("x");
      },
      ["Sum up Bills now\nx", ["Sum up  now\nx", ["Bills"]]],
    ],
    [
      "deleting it",
      async () => {
        for (let at = 0; at < 7; at++) await keyboard.press("Backspace");
      },
      ["Sum up ", ["Sum up ", []]],
    ],
    ["undo", () => keyboard.press("Control+z"), ["Sum up Bills", ["Sum up ", ["Bills"]]]],
    [
      "cutting and pasting",
      async () => {
        await keyboard.press("Control+a");
        await keyboard.press("Control+x");
        await keyboard.type("Please ");
        await keyboard.press("Control+v");
      },
      ["Please Sum up Bills", ["Please Sum up ", ["Bills"]]],
    ],
  ];
  for (const [name, act, wanted] of steps) {
    await act();
    await expect.poll(state, { message: name, timeout: 4000 }).toEqual(wanted);
  }
});
