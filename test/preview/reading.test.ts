import { truncate } from "node:fs/promises";
import { inflateRawSync } from "node:zlib";
import { expect, test } from "vitest";
import { deckOf } from "#sim/documents/deck.ts";
import { pdfOf } from "#sim/documents/pdf.ts";
import { workbookOf } from "#sim/documents/workbook.ts";
import { documentPage } from "#test/support/document-page.ts";

test("a log of 2 GB is read as far as one scrolls, and a file that changes meanwhile is never mixed", async () => {
  const { page, show, placeOf, home, write } = await documentPage({
    "pump.log": "",
    "list.log": "Boots\n".repeat(200_000),
  });
  await truncate(placeOf("pump.log"), 2 * 1024 ** 3);
  const reads = () => home.world.journal.entries.filter(({ path }) => path.endsWith("/file/view")).length;
  const preview = await show("pump.log");
  await preview.getByText("000000000 pump runs").waitFor();
  expect(reads()).toBe(1);
  const view = preview.locator(".overflow-auto");
  const height = () => view.evaluate(({ scrollHeight }) => scrollHeight);
  for (let step = 0; step < 8; step++) {
    const before = await height();
    await view.evaluate((element) => element.scrollTo(0, element.scrollHeight));
    await expect.poll(height).toBeGreaterThan(before);
  }
  const inOrder = await view.evaluate((element) => {
    const numbers = [...(element.querySelector("pre")?.textContent ?? "").matchAll(/^(\d{9}) pump/gm)].map(
      ([, number]) => Number(number),
    );
    return numbers.length > 8000 && numbers.every((number, at) => number === at);
  });
  expect(inOrder).toBe(true);
  expect(reads()).toBeLessThan(12);

  const list = await show("list.log");
  await list.getByText("Boots").first().waitFor();
  await write("list.log", "Skis\n".repeat(300_000));
  const shown = list.locator(".overflow-auto");
  const scroll = () => shown.evaluate((element) => element.scrollTo(0, element.scrollHeight));
  const changed = list.getByText("This file has changed since it was opened.");
  await expect.poll(async () => (await scroll(), changed.count())).toBe(1);
  expect(await shown.textContent()).not.toContain("Skis");
  await list.getByRole("button", { name: "Reload", exact: true }).click();
  await list.getByText("Skis").first().waitFor();
  expect(await shown.textContent()).not.toContain("Boots");
  await page.close();
});

test("a device that ignores ranges shows the beginning, and says so", async () => {
  const { show, home } = await documentPage({ "list.log": "Boots\n".repeat(200_000) });
  home.devices[0]?.fail("GET /api/v1/file/view", "ignore-range");
  const preview = await show("list.log");
  const end = preview.getByText("Only the first 512 KB are shown.");
  await expect
    .poll(async () => {
      await preview.locator(".overflow-auto").evaluate((element) => element.scrollTo(0, element.scrollHeight));
      return end.count();
    })
    .toBe(1);
});

test("a workbook and a deck are searched in their text, which leads to the page of the original", async () => {
  const { page, show } = await documentPage({
    "costs.xlsx": workbookOf({
      Costs: [["Month", "Gas"], ...Array.from({ length: 2500 }, (_, at) => [`Month ${at}`, at])],
      Wood: [["Beech", 12]],
    }),
    "talk.pptx": deckOf(
      Array.from({ length: 12 }, (_, at) => ({ title: `Slide ${at + 1}`, lines: at === 9 ? ["Needle"] : [] })),
    ),
    "manual.pdf": pdfOf([{ lines: ["One"] }, { lines: ["Two"] }]),
  });
  const book = await show("costs.xlsx");
  const cell = (row: number, column: number) => book.locator(`[data-sheet-cell="${row}:${column}"]`);
  // Its keys are there at once.
  await cell(0, 0).waitFor();
  await book.press("ArrowDown");
  await expect.poll(() => cell(1, 0).evaluate((own) => own === document.activeElement)).toBe(true);
  await cell(0, 0).click();
  for (const key of ["ArrowRight", "ArrowDown", "ArrowDown", "ArrowLeft"]) await page.keyboard.press(key);
  await expect.poll(() => cell(2, 0).evaluate((own) => own === document.activeElement)).toBe(true);
  await page.keyboard.press("Control+End");
  await expect.poll(() => cell(1999, 1).evaluate((own) => own === document.activeElement)).toBe(true);
  await book.getByText("Only the first 2,000 rows and 200 columns are shown.").waitFor();

  await page.keyboard.press("Control+f");
  await page.keyboard.type("beech");
  const result = (preview: typeof book) => preview.locator("search [role=status]");
  await expect.poll(() => result(book).textContent()).toMatch(/^1 of 1/);
  await book.getByRole("button", { name: "Go to page 2" }).click();
  await book.getByRole("tab", { name: "Wood", selected: true }).waitFor();
  await book.getByRole("gridcell", { name: "Beech" }).waitFor();
  // A search leaves the file as it was, but for who has chosen the text.
  await page.keyboard.press("Control+f");
  await result(book).waitFor();
  await page.keyboard.press("Escape");
  await book.getByRole("gridcell", { name: "Beech" }).waitFor();

  const deck = await show("talk.pptx");
  await deck.press("Control+f");
  await page.keyboard.type("needle");
  await expect.poll(() => result(deck).textContent()).toBe("1 of 1");
  await deck.getByRole("button", { name: "Go to page 10" }).click();
  const slide = deck.getByText("Needle", { exact: true });
  await expect
    .poll(() =>
      slide.evaluate((own) => own.getBoundingClientRect().bottom > 0 && own.getBoundingClientRect().top < innerHeight),
    )
    .toBe(true);

  // An older browser, which needs another build of the library.
  await page.evaluate(() => Reflect.deleteProperty(Math, "sumPrecise"));
  const pdf = await show("manual.pdf");
  await pdf.locator(".textLayer").first().waitFor();
  await pdf.press("Control+f");
  await pdf.getByRole("button", { name: "Text", exact: true }).click();
  await pdf.getByRole("textbox", { name: "Find" }).fill("two");
  await pdf.getByRole("button", { name: "Go to page 2" }).waitFor();
});

test("an agent's session is read as a conversation, until a line proves that it is none", async () => {
  const line = (type: string, payload: object) => JSON.stringify({ type, timestamp: "2026-05-01T10:00:00Z", payload });
  const said = (text: string) => line("response_item", { type: "message", role: "user", content: text });
  const head = line("session_meta", { id: "s1", cwd: "/work", base_instructions: "Be kind" });
  const many = Array.from({ length: 900 }, (_, at) => said(`Question ${at} ${"x".repeat(900)}`));
  const { show } = await documentPage({
    "good.jsonl": [head, ...many].join("\n"),
    "bad.jsonl": [head, ...many, "not a record"].join("\n"),
  });
  const good = await show("good.jsonl");
  await good.getByText("Question 3 x").waitFor();
  expect(await good.getByRole("heading", { name: "User" }).count()).toBeLessThan(900);
  await good.getByText("Instructions").click();
  await good.getByText("Be kind").waitFor();

  const bad = await show("bad.jsonl");
  await bad.getByText("Question 3 x").waitFor();
  const view = bad.locator(".overflow-auto");
  await expect
    .poll(async () => {
      await view.evaluate((element) => element.scrollTo(0, element.scrollHeight));
      return bad.getByRole("heading", { name: "User" }).count();
    })
    .toBe(0);
  expect(await view.textContent()).toContain('"type":"session_meta"');
});

test("a long table or text that is marked and copied at once is copied whole, or as far as it can be had", async () => {
  const rows = Array.from({ length: 230_000 }, (_, at) => `${at},gas`);
  const { page, show, home } = await documentPage({
    "year.csv": ["When,For", ...rows.slice(0, 90_000)].join("\n"),
    "life.csv": ["When,For", ...rows].join("\n"),
    "pump.log": rows.slice(0, 90_000).join("\n"),
  });
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  const copied = () => page.evaluate(async () => (await navigator.clipboard.readText()).split(/\r?\n/));
  const copyAll = async (name: string) => {
    const file = await show(name);
    await file
      .getByText(/^0/)
      .first()
      .click({ position: { x: 16, y: 10 } });
    home.devices[0]!.fail("GET /api/v1/file/view", { hold: name });
    await page.keyboard.press("Control+a");
    await page.keyboard.press("Control+c");
    await page.getByText("Copying all of the text").waitFor();
    await home.world.holds.held(name);
    home.world.holds.release(name);
  };
  await copyAll("year.csv");
  await page.getByText("Copied", { exact: true }).waitFor();
  expect([(await copied()).length, (await copied()).at(-1)]).toEqual([90_001, "89999\tgas"]);
  await copyAll("life.csv");
  await page.getByText(/^Only the first 20\d,\d{3} rows were copied/).waitFor();
  expect((await copied()).length).toBeGreaterThan(200_000);
  await copyAll("pump.log");
  await expect.poll(async () => (await copied()).at(-1)).toBe("89999,gas");
  expect((await copied()).length).toBe(90_000);
});

test("copied cells are whole, also those that have left the view, and words within one stay words", async () => {
  const rows = Array.from({ length: 900 }, (_, at) => [`Month ${at}`, `${at}`, "gas"]);
  const { page, show } = await documentPage({
    "costs.xlsx": workbookOf({ Costs: rows }),
    "costs.csv": [["When", "Cost", "For"], ...rows].map((row) => row.join(",")).join("\n"),
    "notes.md": rows.map(([month]) => `${month}: ${"gas ".repeat(40)}`).join("\n\n"),
  });
  await page.evaluate(() =>
    addEventListener("copy", (event) => {
      document.title = JSON.stringify(event.clipboardData?.getData("text/plain") || getSelection()?.toString());
    }),
  );
  const copied = async () => {
    await page.keyboard.press("Control+c");
    return JSON.parse(await page.title()) as string;
  };
  const table = (first: number, last: number) =>
    rows
      .slice(first, last + 1)
      .map((row) => row.slice(0, 2).join("\t"))
      .join("\n");

  const book = await show("costs.xlsx");
  const cell = (preview: typeof book, place: string) => preview.locator(`[data-sheet-cell="${place}"]`);
  await cell(book, "0:0").click();
  await page.keyboard.press("ArrowDown");
  await expect.poll(copied).toBe("Month 1");
  await cell(book, "2:0").dblclick({ position: { x: 20, y: 10 } });
  expect(await copied()).toBe("Month");
  await cell(book, "2:0").click({ clickCount: 3, position: { x: 20, y: 10 } });
  expect(await copied()).toBe("Month 2");

  const list = await show("costs.csv");
  await cell(list, "0:0").click({ position: { x: 16, y: 10 } });
  await list.locator(".overflow-auto").evaluate((element) => element.scrollTo(0, 10_000));
  await cell(list, "308:1").click({ modifiers: ["Shift"], position: { x: 30, y: 10 } });
  expect(await copied()).toBe(table(0, 308));
  // The menu that offers to copy leaves what is marked as it is.
  await cell(list, "306:0").dispatchEvent("pointerdown", { button: 2 });
  expect(await copied()).toBe(table(0, 308));

  const whole = [["When", "Cost", "For"], ...rows].map((row) => row.join("\t")).join("\n");
  await cell(list, "306:0").press("Control+a");
  await expect.poll(copied).toBe(whole);
  const notes = await show("notes.md");
  await notes.getByText("Month 0:").click();
  await page.keyboard.press("Control+a");
  const months = async () => (await copied()).match(/Month \d+(?=:)|^\S+/g);
  await expect.poll(months).toEqual(rows.map(([month]) => month));
});

/** A square of 32 pixels, in the form of streams. */
const FILM =
  "c3cQFGBw+qDKwHiQgeE/438Gxj8NIh5CjGxubrkFqemcwalFZZnJqQaG5TXOp/4PLuDuwCDAwLCBF+x2BsYPDFobWTb9HxrAPYBBgIFpgxDY7Q8ZPjBIgwjRvb5hQ8DtjgwG6QEMDAwMdQy0touBgfEBA0NDA6siAyMDIyiaOT+AyHSnA1w3OXNYHBgYmBlABFPzkc5JIJmM082nFRgYGFM7Wlgy3DQYONcfZ2AUyHjAoLZZPbbC3ZHBcKYAA4OyBu3dTplvexYifOs4y4LjYoK7I4MRyO1uAYPc7cySjshuD2EyiXB3EBQcsuWMI4MxKNwzKwZ7uC99iBzuCQKLDrg7MpjMEmBg6FkwGN2O7HhWo0ZkxzfYdQMA";

test("a film that the browser plays neither as a file nor as a stream is streamed by the page", async () => {
  const { page } = await documentPage({ "lake.mov": inflateRawSync(Buffer.from(FILM, "base64")) });
  // Firefox knows no playlists.
  await page.evaluate(() => {
    HTMLMediaElement.prototype.canPlayType = () => "";
  });
  await page.getByRole("button", { name: "lake.mov" }).first().click();
  const film = page.getByRole("dialog", { name: "lake.mov" }).locator("video");
  await expect.poll(() => film.evaluate((own: HTMLVideoElement) => own.videoWidth)).toBe(32);
});
