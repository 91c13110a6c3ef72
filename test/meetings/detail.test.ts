import { readFileSync } from "node:fs";
import { join } from "node:path";
import { getDocument } from "pdfjs-dist/legacy/build/pdf.mjs";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { chatPage } from "../support/chat-page.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";

const RECORD = "/api/v1/file/record";
const ROOF = "#/workspace/meetings?meetingId=seeded-0";
/** In the seeded meeting each of four speakers has the word for so long. */
const TURN_S = 14.5;

async function meetingPage(address = ROOF) {
  const { page, home } = await chatPage({}, {}, { keep: temporaryFolder() });
  const asked = page.waitForRequest((request) => request.url().includes(`${RECORD}/seeded-0`));
  await page.evaluate((to) => (location.href = to), address);
  const request = await asked;
  const headers = { authorization: (await request.allHeaders())["authorization"] ?? "" };
  /** Asks the device itself. */
  const onDevice = async (method = "GET", body?: object) => {
    const options = { method, headers, ...(body && { body: JSON.stringify(body) }) };
    const answer = (await (await fetch(request.url(), options)).json()) as {
      data: { meeting: Record<string, string> };
    };
    return answer.data.meeting;
  };
  await page.getByRole("tab", { name: "Transcript" }).waitFor();
  return { page, device: home.devices[0]!, onDevice };
}

const player = (page: Page) => page.locator("audio");
const placeOf = (page: Page): Promise<number> =>
  player(page).evaluate((audio) => (audio as HTMLAudioElement).currentTime);
/** As if so much time had passed. */
const goOnTo = (page: Page, second: number) =>
  player(page).evaluate((audio, to) => void ((audio as HTMLAudioElement).currentTime = to), second);

test("a meeting is heard from the place that an address names, and one speaker alone", async () => {
  const { page } = await meetingPage(`${ROOF}&sourceStart=30`);
  await expect.poll(() => placeOf(page)).toBe(30);
  await page.getByRole("button", { name: "Play", exact: true }).click();
  await expect.poll(() => page.locator("mark").count()).toBe(1);

  await page.getByRole("tab", { name: "Speakers 4" }).click();
  const speaker = page
    .getByRole("listitem")
    .filter({ has: page.getByRole("button", { name: "Speaker 4", exact: true }) });
  await speaker.getByRole("button", { name: /^Only/ }).click();
  // The fourth turn is the first one of this speaker, and the ninth the next.
  await expect.poll(() => placeOf(page)).toBeGreaterThan(3 * TURN_S);
  await goOnTo(page, 4 * TURN_S - 0.2);
  await expect.poll(() => placeOf(page)).toBeGreaterThan(8 * TURN_S - 0.01);
  await speaker
    .getByRole("button", { name: /from .* to/ })
    .last()
    .click();
  const end = await speaker
    .getByRole("button", { name: /from .* to/ })
    .last()
    .getAttribute("aria-label");
  const [minutes = 0, seconds = 0] = (/to (\d+):(\d+)/.exec(end ?? "")?.slice(1) ?? []).map(Number);
  const last = minutes * 60 + seconds;
  await goOnTo(page, last - 0.5);
  // Nobody else is heard after the last word.
  await page.getByRole("button", { name: "Play", exact: true }).waitFor();
  expect(Math.abs((await placeOf(page)) - last)).toBeLessThan(1.25);
});

test("names that are given in two windows at once are all there, though answers are lost", async () => {
  const { page, device, onDevice } = await meetingPage();
  const many = Object.fromEntries(Array.from({ length: 250 }, (_, at) => [`X${at}`, `Name ${at}`]));
  await onDevice("PATCH", { speaker_names: JSON.stringify(many) });
  const other = await page.context().newPage();
  await other.goto(page.url());
  device.fail(`PATCH ${RECORD}/*`, "lost-answer");
  const name = async (window: Page, speaker: string, given: string) => {
    await window.getByRole("tab", { name: "Speakers 4" }).click();
    await window.getByRole("button", { name: speaker, exact: true }).click();
    await window.getByRole("textbox", { name: "Name" }).fill(given);
    await window.getByRole("button", { name: "Save", exact: true }).click();
    await window.getByRole("button", { name: given, exact: true }).waitFor();
  };
  await page.reload();
  await Promise.all([name(page, "Speaker 4", "Ada"), name(other, "Speaker 2", "周老师")]);
  expect(JSON.parse((await onDevice())["speaker_names"] ?? "")).toEqual({ ...many, S4: "Ada", S2: "周老师" });
});

test("a speaker is tied to a person, and the tie is taken back", async () => {
  const { page, onDevice } = await meetingPage();
  await page.getByRole("tab", { name: "Speakers 4" }).click();
  await page.getByRole("button", { name: "Confirm" }).click();
  await page.getByRole("button", { name: "Ines Lopez", exact: true }).waitFor();
  await page.getByText("Recognised").waitFor();
  expect(JSON.parse((await onDevice())["speaker_names"] ?? "")).toMatchObject({ S4: "Ines Lopez" });
  await page.getByRole("button", { name: "Undo" }).click();
  await page.getByRole("button", { name: "Confirm" }).waitFor();
  await page.getByRole("button", { name: "Ines Lopez", exact: true }).click();
  await page.getByRole("button", { name: /It isn’t/ }).click();
  await page.getByText("Not recognised").waitFor();
});

test("what is exported is what stands on the screen, and a title stays a title", async () => {
  const { page, onDevice } = await meetingPage();
  const title = "![x](http://127.0.0.1/p.png)<script> 屋顶 지붕 \u202Eexe🏠";
  const { report_json = "" } = await onDevice();
  await onDevice("PATCH", { title, report_json: report_json.replace("in the Easter holidays", "방학에 寒假") });
  await page.reload();
  await page.getByRole("button", { name: "Export" }).click();
  const dialog = page.getByRole("dialog");
  const exported = async (content: string, format: string) => {
    await dialog.getByRole("button", { name: content, exact: true }).click();
    await dialog.getByRole("button", { name: format, exact: true }).click();
    await dialog.locator("[data-meeting-export-document]").waitFor();
    const download = page.waitForEvent("download");
    await dialog.getByRole("button", { name: "Save", exact: true }).click();
    const file = await download;
    expect(file.suggestedFilename()).toMatch(
      /^!\[x\]\(http 127\.0\.0\.1 p\.png\) script 屋顶 지붕 exe🏠 \d{4}-\d\d-\d\d\.\w+$/u,
    );
    const place = join(temporaryFolder(), "exported");
    await file.saveAs(place);
    return readFileSync(place);
  };
  const pdf = await getDocument({ data: new Uint8Array(await exported("Report", "PDF")) }).promise;
  const { items } = await (await pdf.getPage(1)).getTextContent();
  const texts = items.map((item) => ("str" in item ? item.str : "")).join("");
  expect(texts).toContain("![x](http://127.0.0.1/p.png)<script> 屋顶 지붕 exe");
  expect(texts).toContain("Brandt gets the roof, if he starts 방학에 寒假");
  expect(texts).toContain("Accept Brandt’s offer, 48,700 €");

  const markdown = (await exported("Report", "Markdown")).toString();
  expect(markdown).toMatch(/^# \\!\\\[x\\\]\\\(http\\:\\\/\\\/127\\\.0\\\.0\\\.1\\\/p\\\.png\\\)&lt;script&gt; 屋顶/);
  const lines = (await exported("Transcript", "Text")).toString().split("\n");
  expect(lines[3]).toBe(
    "[00:00] Helen: So, three offers are on the table. The cheapest one is from Lorenz, forty-four and a half thousand.",
  );
  expect(lines).toHaveLength(3 + 168 + 1);
  expect((await exported("Report", "Picture")).subarray(1, 4).toString()).toBe("PNG");
});

test("a meeting goes into a chat once, however often it is asked for", async () => {
  const { page } = await meetingPage();
  const ask = page.getByRole("button", { name: "Ask about it" });
  await ask.dblclick();
  const quote = page.locator("[data-meeting-quote-card]");
  await quote.waitFor();
  await ask.click();
  await expect.poll(() => ask.getAttribute("aria-busy")).not.toBe("true");
  expect(await quote.count()).toBe(1);
  await page.getByRole("tab", { name: "Report" }).waitFor();
});
