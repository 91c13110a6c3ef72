import { expect, test } from "vitest";
import { componentPage, openProfile } from "#test/support/pages.ts";

/** An editor that holds so many references, in a real browser. */
async function openEditor(references: number) {
  const page = await (await openProfile()).newPage();
  await page.goto(`${componentPage("test/chat/inline-editor-page.tsx")}#${references}`);
  const editor = page.getByRole("textbox");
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
  const expectAfterEach = async (steps: [name: string, act: () => Promise<void>, wanted: unknown][]) => {
    for (const [name, act, wanted] of steps) {
      await act();
      await expect.poll(state, { message: name }).toEqual(wanted);
    }
  };
  return { page, editor, keyboard: page.keyboard, mouse: page.mouse, expectAfterEach };
}

const LINES = ":\n\n  <b>one</b>\tof  them\n".repeat(2000).trimEnd();

test("a reference in the text behaves like one character", async () => {
  const { editor, keyboard, mouse, expectAfterEach } = await openEditor(1);
  await expectAfterEach([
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
      "dragging it",
      async () => {
        await keyboard.press("Home");
        for (let at = 0; at < 8; at++) await keyboard.press("Shift+ArrowRight");
        const { x, y } = (await editor.boundingBox())!;
        await mouse.move(x + 15, y + 10);
        await mouse.down();
        await mouse.move(x + 300, y + 10, { steps: 5 });
        await mouse.up();
      },
      ["Sum up Bills now", ["Sum up  now", ["Bills"]]],
    ],
    [
      "an order before it",
      async () => {
        await keyboard.press("Home");
        await keyboard.type("/plan Do ");
      },
      ["Do Sum up Bills now", ["Do Sum up  now", ["Bills"]]],
    ],
    [
      "a new line",
      async () => {
        await keyboard.press("End");
        await keyboard.press("Shift+Enter");
        await keyboard.type("x");
      },
      ["Do Sum up Bills now\nx", ["Do Sum up  now\nx", ["Bills"]]],
    ],
    [
      "deleting it",
      async () => {
        for (let at = 0; at < 7; at++) await keyboard.press("Backspace");
      },
      ["Do Sum up ", ["Do Sum up ", []]],
    ],
    ["undo", () => keyboard.press("Control+z"), ["Do Sum up Bills", ["Do Sum up ", ["Bills"]]]],
    [
      "cutting and pasting",
      async () => {
        await keyboard.press("Control+a");
        await keyboard.press("Control+x");
        await keyboard.type("Please ");
        await keyboard.press("Control+v");
      },
      ["Please Do Sum up Bills", ["Please Do Sum up ", ["Bills"]]],
    ],
    ["undoing the pasting", () => keyboard.press("Control+z"), ["Please ", ["Please ", []]]],
    [
      "undoing the rest",
      async () => {
        await keyboard.press("Control+z");
        await keyboard.press("Control+z");
      },
      ["Do Sum up Bills", ["Do Sum up ", ["Bills"]]],
    ],
    [
      "doing all of it again",
      async () => {
        for (let at = 0; at < 3; at++) await keyboard.press("Control+y");
        await keyboard.type(" now");
      },
      ["Please Do Sum up Bills now", ["Please Do Sum up  now", ["Bills"]]],
    ],
    [
      "pasting thousands of lines",
      () =>
        editor.evaluate((root, text) => {
          const clipboardData = new DataTransfer();
          clipboardData.setData("text/plain", text);
          root.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
        }, LINES),
      [`Please Do Sum up Bills now${LINES}`, [`Please Do Sum up  now${LINES}`, ["Bills"]]],
    ],
    [
      "undoing that",
      () => keyboard.press("Control+z"),
      ["Please Do Sum up Bills now", ["Please Do Sum up  now", ["Bills"]]],
    ],
  ]);
});

test("Chinese is composed before, between and behind references", async () => {
  const { page, editor, keyboard, expectAfterEach } = await openEditor(2);
  const session = await page.context().newCDPSession(page);
  const both = ["Bills", "Plan"];
  /** The method's own letters stand in the text until the word is chosen. */
  const compose = async (letters: string, word: string, meanwhile?: () => Promise<void>) => {
    for (let end = 1; end <= letters.length; end += 1) {
      const text = letters.slice(0, end);
      await session.send("Input.imeSetComposition", { text, selectionStart: end, selectionEnd: end });
      if (end === 2) await meanwhile?.();
    }
    await session.send("Input.insertText", { text: word });
  };
  const refuse = () => page.evaluate(() => void dispatchEvent(new Event("refused")));
  const press = async (...keys: string[]) => {
    for (const key of keys) await keyboard.press(key);
  };
  await editor.click();
  await expectAfterEach([
    ["behind", () => press("Control+End").then(() => compose("zhangdan", "账单")), ["BillsPlan账单", ["账单", both]]],
    ["before", () => press("Control+Home").then(() => compose("kan", "看")), ["看BillsPlan账单", ["看账单", both]]],
    ["between", () => press("ArrowRight").then(() => compose("he", "和")), ["看Bills和Plan账单", ["看和账单", both]]],
    ["going on there", () => compose("gen", "跟"), ["看Bills和跟Plan账单", ["看和跟账单", both]]],
    ["given up", () => compose("x", ""), ["看Bills和跟Plan账单", ["看和跟账单", both]]],
    ["deleting", () => press("Backspace", "Backspace", "Backspace"), ["看Plan账单", ["看账单", ["Plan"]]]],
    ["where one was", () => press("Backspace"), ["Plan账单", ["账单", ["Plan"]]]],
    ["undo", () => press("Control+z", "Control+z"), ["看BillsPlan账单", ["看账单", ["Plan", "Bills"]]]],
    [
      "while a message comes back",
      async () => {
        await press("Control+a", "Delete");
        await compose("hao", "好", refuse);
        await keyboard.type("!");
      },
      ["SeePlan\n好!", ["See\n好!", ["Plan"]]],
    ],
  ]);
});
