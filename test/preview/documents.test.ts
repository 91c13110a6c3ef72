import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { pdfOf } from "#sim/documents/pdf.ts";
import { wordOf } from "#sim/documents/word.ts";
import { documentPage } from "#test/support/document-page.ts";

/** What the search has marked, the match in view last. */
const marked = (page: Page) =>
  page.evaluate(() =>
    [...CSS.highlights.values()].map((marks) => [...marks].map(String)).filter(({ length }) => length),
  );

const find = async (preview: Locator, words: string) => {
  await preview.press("Control+f");
  await preview.getByRole("textbox", { name: "Find" }).fill(words);
};
const result = (preview: Locator) => preview.locator("search [role=status]");
const isInView = (page: Page) =>
  page.evaluate(() => {
    const [match] = [...CSS.highlights].flatMap(([name, marks]) => (name.endsWith("-active") ? [...marks] : []));
    const box = (match as Range | undefined)?.getBoundingClientRect();
    return box !== undefined && box.height > 0 && box.top > 0 && box.bottom < innerHeight;
  });

test("a long PDF is searched on pages that nobody has seen, and read on when its token has ended", async () => {
  const pages = Array.from({ length: 500 }, (_, at) => ({
    lines: [`Chapter ${at + 1}`, "-".repeat(2000), at === 299 ? "空气过滤器 每年清洗" : "Nothing here", "Clean it"],
    linkTo: 400,
  }));
  const { page, show, home } = await documentPage({ "manual.pdf": pdfOf(pages) });
  const preview = await show("manual.pdf");
  await preview.locator(".textLayer").first().waitFor();
  // What lies further down hasn't been fetched yet.
  home.devices[0]?.forgetOwner();
  await preview.locator("[data-find-page='0'] button").click();
  await preview.locator("[data-find-page='400'] .textLayer").waitFor();
  await find(preview, "过滤器");
  await expect.poll(() => result(preview).textContent()).toBe("1 of 1");
  await expect.poll(() => marked(page)).toEqual([["过滤器"]]);
  await expect.poll(() => isInView(page)).toBe(true);
  await preview.getByRole("textbox", { name: "Find" }).fill("clean it");
  await expect.poll(() => result(preview).textContent()).toBe("1 of 500");
  await page.keyboard.press("Shift+Enter");
  await expect.poll(() => result(preview).textContent()).toBe("500 of 500");
  await expect.poll(() => isInView(page)).toBe(true);

  await page.keyboard.press("Escape");
  await preview.locator("search").waitFor({ state: "detached" });
  await expect.poll(() => marked(page)).toEqual([]);
});

test("Markdown is searched as it looks, also where nobody has read yet, and two documents search apart", async () => {
  const paragraphs = Array.from({ length: 2000 }, (_, at) => `Paragraph ${at} with a **word** in [it][home].`);
  const notes = `# Notes\n\n${paragraphs.join("\n\n")}\n\n[home]: https://example.com\n`;
  const { page, show, beside } = await documentPage({ "notes.md": notes, "list.txt": "A word in it\nWORD\n" });
  const preview = await show("notes.md");
  expect(await preview.getByRole("link", { name: "it" }).first().getAttribute("href")).toBe("https://example.com");
  await find(preview, "a word in it");
  await expect.poll(() => result(preview).textContent()).toMatch(/^1 of \d+, part of the file$/);
  await preview.locator("[tabindex='0']").last().press("End");
  const all = async () => {
    await preview.locator(".overflow-auto").evaluate((view) => view.scrollTo(0, view.scrollHeight));
    return result(preview).textContent();
  };
  await expect.poll(all).toBe("1 of 2,000");

  const list = await show("list.txt");
  await find(list, "word");
  await expect.poll(() => result(list).textContent()).toBe("1 of 2");
  await beside.getByRole("tab", { name: "notes.md" }).click();
  await expect.poll(() => result(preview).textContent()).toBe("1 of 2,000");
  // The word that an input method is still composing isn't searched for with Enter.
  const field = preview.getByRole("textbox", { name: "Find" });
  await field.dispatchEvent("keydown", { key: "Enter", keyCode: 229, isComposing: true, bubbles: true });
  expect(await result(preview).textContent()).toBe("1 of 2,000");
  await page.keyboard.press("Escape");
});

test("whoever has just opened a file searches it; its links open by Enter alone; an empty file says so", async () => {
  const link = { link: "the pump", to: "https://example.com/pump" };
  const { page, show, beside } = await documentPage({
    "letter.docx": wordOf(["Dear pump", link]),
    "a.pdf": "",
    "a.docx": "",
    "pay.docx": Buffer.from(`\ucfd0${" ".repeat(639)}EncryptedPackage`, "utf16le"),
  });
  for (const name of ["a.pdf", "a.docx"]) await (await show(name)).getByText("This file is empty.").waitFor();
  await (await show("pay.docx")).getByText("protected by a password").waitFor();

  const letter = await show("letter.docx");
  await letter.locator("iframe").waitFor();
  const search = async () => {
    await page.keyboard.press("Control+f");
    await page.keyboard.type("pump");
    await expect.poll(() => result(letter).textContent()).toBe("1 of 2");
    await page.keyboard.press("Escape");
    await letter.locator("search").waitFor({ state: "detached" });
  };
  await search();
  await beside.getByRole("tab", { name: "letter.docx" }).click();
  await search();
  // What is being written belongs to the browser's own search.
  await page.locator("[data-chat-composer]").press("Control+f");
  expect(await letter.locator("search").count()).toBe(0);

  await page.evaluate(() => {
    globalThis.open = (address) => ((document.title = String(address)), null);
  });
  const title = await page.title();
  const pump = letter.frameLocator("iframe").getByRole("link", { name: "the pump" });
  await pump.press("ArrowDown");
  expect(await page.title()).toBe(title);
  await pump.press("Enter");
  await expect.poll(() => page.title()).toBe(link.to);
});

test("over the page, Escape closes the search first, then the file; who was without the device for a while reads on in place", async () => {
  const pages = Array.from({ length: 200 }, (_, at) => ({
    lines: [`Chapter ${at + 1}`],
    ...(at % 3 === 0 && { height: 400 }),
  }));
  const { page, home } = await documentPage({ "manual.pdf": pdfOf(pages) });
  // There is no room beside the chat.
  await page.setViewportSize({ width: 700, height: 700 });
  await page.getByRole("button", { name: "manual.pdf" }).first().click();
  const dialog = page.getByRole("dialog", { name: "manual.pdf" });
  await dialog.locator(".textLayer").first().waitFor();
  await page.keyboard.press("Control+f");
  await page.keyboard.type("chapter 150");
  await dialog.getByText("1 of 1", { exact: true }).waitFor();
  await page.keyboard.press("Escape");
  await dialog.locator("search").waitFor({ state: "detached" });
  const chapter = dialog.getByText("Chapter 150", { exact: true });
  await expect.poll(() => chapter.count()).toBe(1);

  const sheet = await dialog.locator(".pdf-page").first().elementHandle();
  const outage = page.getByText(/isn’t answering/);
  home.devices[0]!.lan = false;
  await outage.waitFor();
  expect(await sheet?.evaluate((element) => element.isConnected)).toBe(true);
  home.devices[0]!.lan = true;
  await outage.waitFor({ state: "detached" });
  // It is read anew over the new connection.
  await expect.poll(() => sheet?.evaluate((element) => element.isConnected)).toBe(false);
  await expect.poll(() => chapter.evaluate((text) => text.getBoundingClientRect().top < innerHeight)).toBe(true);
  await page.keyboard.press("Escape");
  await dialog.waitFor({ state: "detached" });
});

test("a text document that names no paper gets some", async () => {
  const parts = unzipSync(wordOf(["Dear Mr Adler, ".repeat(200)]));
  const text = strFromU8(parts["word/document.xml"]!).replace(/<w:sectPr>.*<\/w:sectPr>/, "");
  const { show } = await documentPage({ "letter.docx": zipSync({ ...parts, "word/document.xml": strToU8(text) }) });
  const letter = (await show("letter.docx")).frameLocator("iframe").locator("section.word");
  expect(await letter.evaluate((paper) => paper.clientHeight > paper.clientWidth)).toBe(true);
});

test("text that is marked over many pages is whole", async () => {
  const pages = Array.from({ length: 40 }, (_, at) => ({ lines: [`Chapter ${at + 1}`, "Nothing here"] }));
  const { page, show } = await documentPage({ "manual.pdf": pdfOf(pages) });
  const preview = await show("manual.pdf");
  await preview.getByText("Chapter 1", { exact: true }).click({ position: { x: 1, y: 8 } });
  const last = preview.getByText("Chapter 12", { exact: true });
  const scroll = () => preview.locator(".overflow-auto").evaluate((view) => view.scrollBy(0, 400));
  await expect.poll(async () => (await scroll(), last.count())).toBe(1);
  await last.click({ modifiers: ["Shift"], position: { x: 1, y: 8 } });
  const marked = () => page.evaluate(() => String(getSelection()).match(/Chapter \d+/g));
  await expect.poll(marked).toEqual(Array.from({ length: 11 }, (_, at) => `Chapter ${at + 1}`));

  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  const copied = async () => (await page.evaluate(() => navigator.clipboard.readText())).match(/Chapter \d+/g);
  for (const times of [1, 2]) {
    await page.evaluate(() => navigator.clipboard.writeText(""));
    await page.keyboard.press("Control+a");
    await page.keyboard.press("Control+c");
    await expect.poll(copied, { message: `copied ${times} times` }).toEqual(pages.map(({ lines }) => lines[0]));
  }
});
