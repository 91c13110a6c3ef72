import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { homeForTest } from "../support/simulated-home.ts";
import { startApplication } from "../support/application.ts";
import { signIn, signInByPassword } from "../support/sign-in.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";
import { useDevice } from "../support/use-device.ts";
import { listenToPieces, recordedFor } from "./play-endings.ts";

const RECORD = "/api/v1/file/record";

/** A signed-in user with a microphone that beeps; all files of home and application are the test's own. */
async function recordingUser({ longestSeconds = 14_400, isStreaming = false } = {}) {
  const keep = temporaryFolder();
  const home = await homeForTest({ keep });
  const json = { code: 200, data: { max_audio_duration_sec: longestSeconds, stream_upload: isStreaming } };
  for (let answer = 0; answer < 100; answer++) {
    home.devices[0]?.fail(`GET ${RECORD}/capabilities`, { status: 200, json });
  }
  const folder = temporaryFolder();
  const settings = { ...home.settings, MORVANE_MICROPHONE: "beep" };
  const start = async () => {
    const application = await startApplication(folder, settings);
    return { application, page: await application.page() };
  };
  const { application, page: welcome } = await start();
  const page = await signIn(welcome);
  await page.getByRole("button", { name: "Meetings" }).click();
  const here = () => readdirSync(join(folder, "meeting-recordings"));
  return { home, keep, folder, start, here, application, page };
}

/** What the device has got. */
const soundsOf = (keep: string): Buffer[] =>
  readdirSync(keep, { recursive: true, encoding: "utf8" })
    .filter((path) => path.includes(join("Records", "/")) && path.endsWith(".webm"))
    .map((path) => readFileSync(join(keep, path)));

const secondsOf = (page: Page, sound: Buffer): Promise<number> =>
  page.evaluate(async (text) => {
    const bytes = await (await fetch(`data:audio/webm;base64,${text}`)).arrayBuffer();
    return (await new OfflineAudioContext(1, 1, 16_000).decodeAudioData(bytes)).duration;
  }, sound.toString("base64"));

async function record(page: Page): Promise<void> {
  await page.getByRole("button", { name: "Record", exact: true }).click();
  await recordedFor(page, 2);
  await page.getByRole("button", { name: "Finish" }).click();
}

test("a recording comes home once, whatever answer is lost on the way", async () => {
  const { home, keep, page, here } = await recordingUser();
  const device = home.devices[0]!;
  device.fail(`POST ${RECORD}`, "lost-answer");
  device.fail(`POST ${RECORD}/*`, "lost-answer");
  const pieces: Buffer[] = [];
  await listenToPieces(page, pieces);
  await page.getByRole("button", { name: "Record", exact: true }).click();
  await recordedFor(page, 2);
  const isListed = page.evaluate(
    () =>
      new Promise((resolve) => {
        const seen = new MutationObserver(() => {
          if (!document.querySelector("main h2")) return;
          seen.disconnect();
          resolve(document.body.textContent.includes("New recording"));
        });
        seen.observe(document.body, { childList: true, subtree: true });
      }),
  );
  await page.getByRole("button", { name: "Finish" }).click();
  // Nobody who has just finished it looks for it in vain, not even for a moment.
  expect(await isListed).toBe(true);
  await expect.poll(here).toEqual([]);

  const heard = home.world.journal.entries.filter(({ path, executed }) => executed && path.endsWith("/audio"));
  expect(heard).toHaveLength(1);
  expect(soundsOf(keep)).toEqual([Buffer.concat(pieces)]);
});

test("a recording on its way is one row with its meeting, and both go when it is deleted", async () => {
  const { home, keep, page, here } = await recordingUser();
  home.devices[0]?.fail(`POST ${RECORD}/*`, { hold: "sound" });
  await record(page);
  await home.world.holds.held("sound");
  const rows = page.getByRole("main").getByRole("button", { name: /^More actions for.*New recording/ });
  await rows.first().waitFor();
  expect(await rows.count()).toBe(1);
  await rows.click();
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Delete" }).click();
  // Also while the question lies over it.
  const all = page.getByRole("button", { name: /^More actions for.*New recording/, includeHidden: true });
  await all.waitFor({ state: "detached" });
  await expect.poll(here).toEqual([]);
  home.world.holds.release("sound");
  const deleted = () =>
    home.world.journal.entries.flatMap(({ method, path, status }) =>
      method === "DELETE" && path.startsWith(RECORD) ? [status] : [],
    );
  await expect.poll(deleted).toEqual([200]);
  // The device has done with the sound that was on its way, too.
  await expect.poll(() => home.world.journal.entries.some(({ path }) => path.endsWith("/audio"))).toBe(true);
  expect(soundsOf(keep)).toEqual([]);
});

test("most of a recording is on the device before it ends, also when a token ends half-way", async () => {
  const { home, keep, page, here } = await recordingUser({ isStreaming: true });
  const pieces: Buffer[] = [];
  await listenToPieces(page, pieces);
  const sent = (part: string) =>
    home.world.journal.entries.filter(
      ({ path, method, executed }) => executed && method === "POST" && path.includes(part),
    ).length;
  await page.getByRole("button", { name: "Record", exact: true }).click();
  await expect.poll(() => sent("/file/upload")).toBeGreaterThan(1);
  home.devices[0]?.fail("POST /api/v1/file/upload", { status: 401 });
  await recordedFor(page, 5);
  await page.getByRole("button", { name: "Finish" }).click();
  await expect.poll(here).toEqual([]);
  expect([sent("/audio-path"), sent("/audio") - sent("/audio-path")]).toEqual([1, 0]);
  expect(soundsOf(keep)).toEqual([Buffer.concat(pieces)]);
});

test("a recording whose sound arrived damaged is sent once more, and nothing is left of the first time", async () => {
  const { home, keep, page, here } = await recordingUser({ isStreaming: true });
  home.devices[0]?.fail(`POST ${RECORD}/*`, { status: 422, json: { code: 97004, msg: "checksum mismatch" } });
  const pieces: Buffer[] = [];
  await listenToPieces(page, pieces);
  await record(page);
  await expect.poll(here).toEqual([]);
  expect(soundsOf(keep)).toEqual([Buffer.concat(pieces)]);
});

test("what the device refuses for good stays here and isn't sent again by itself", async () => {
  const { home, page, application, start, here } = await recordingUser();
  home.devices[0]?.fail(`POST ${RECORD}/*`, { status: 422, json: { code: 97005, msg: "audio too long" } });
  await record(page);
  await page.getByText("Too long for your device").waitFor();
  const sent = () => home.world.journal.entries.filter(({ path }) => path.endsWith("/audio")).length;
  expect([sent(), here().length]).toEqual([1, 1]);
  await application.end();
  const again = await start();
  await again.page.getByRole("button", { name: "Meetings" }).click();
  await again.page.getByText("Too long for your device").waitFor();
  expect(sent()).toBe(1);
  // The user may still want it. The device's own meetings are there once its list has come.
  const more = again.page.getByRole("main").getByRole("button", { name: /^More actions for/ });
  await more.nth(1).waitFor();
  await more.first().click();
  await again.page.getByRole("menuitem", { name: "Send to the device now" }).click();
  await again.page.getByText(/Transcribing|Summarising/).waitFor();
  await expect.poll(() => [sent(), here().length]).toEqual([2, 0]);
});

test("a recording goes on in a second part before it is longer than the device takes", async () => {
  const { keep, page, here } = await recordingUser({ longestSeconds: 64 });
  await page.getByRole("button", { name: "Record", exact: true }).click();
  await recordedFor(page, 7);
  await page.getByRole("button", { name: "Finish" }).click();
  await expect.poll(here).toEqual([]);
  const lengths = await Promise.all(soundsOf(keep).map((sound) => secondsOf(page, sound)));
  expect(lengths.length).toBeGreaterThan(1);
  // No word is lost between them.
  expect(lengths.reduce((sum, length) => sum + length)).toBeGreaterThan(7);
});

test("all parts of a recording are for one device, also when the page has gone on to another one", async () => {
  const { folder, page, here } = await recordingUser({ longestSeconds: 64 });
  await page.getByRole("button", { name: "Record", exact: true }).click();
  await recordedFor(page, 1);
  await page.evaluate(() => {
    type Recordings = { syncContext: (context: object) => Promise<unknown> };
    const { recordings } = (globalThis as unknown as { desktop: { recordings: Recordings } }).desktop;
    const tell = recordings.syncContext;
    recordings.syncContext = (context) => tell({ ...context, deviceSn: "MVT-OFFICE" });
  });
  const ownerOf = (id: string) => readFileSync(join(folder, "meeting-recordings", id, "owner.json"), "utf8");
  const devices = () => here().map((id) => (JSON.parse(ownerOf(id)) as { deviceSn: string }).deviceSn);
  let seen: string[] = [];
  await expect.poll(() => (seen = devices()).length).toBeGreaterThan(1);
  expect(new Set(seen).size).toBe(1);
});

test("whoever ends a recording hears for which device it waits, whether that is away or another one is in use", async () => {
  const { home, keep, application, page, here } = await recordingUser();
  const { power } = home.devices[0]!;
  const begin = async () => {
    await page.getByRole("button", { name: "Record", exact: true }).click();
    await recordedFor(page, 2);
  };
  const hint = page.getByText(/^Your recording is here/);
  await begin();
  power.cut();
  await expect.poll(() => application.log()).toContain("is out of reach");
  await page.getByRole("button", { name: "Finish" }).click();
  await page.getByText("It will be sent when you’re connected to Study.").waitFor();
  expect([await hint.count(), here().length]).toEqual([0, 1]);
  power.back();
  await expect.poll(here).toEqual([]);

  await page.getByRole("button", { name: "Meetings" }).click();
  await begin();
  await useDevice(page, "Cabin");
  await page.getByRole("button", { name: "Pause" }).hover();
  await page.getByRole("button", { name: "Finish" }).click();
  await page.getByText("It will be sent when you’re connected to Study.").waitFor();
  expect([await hint.count(), here().length]).toEqual([0, 1]);
  await useDevice(page, "Study");
  await expect.poll(here).toEqual([]);
  expect(soundsOf(keep)).toHaveLength(2);
});

test("whoever discards a recording that is longer than the device takes discards all its parts", async () => {
  const { home, keep, page, here } = await recordingUser({ longestSeconds: 64 });
  await page.getByRole("button", { name: "Record", exact: true }).click();
  await expect.poll(() => here().length).toBeGreaterThan(1);
  await page.getByRole("button", { name: "Discard" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Discard" }).click();
  await expect.poll(here).toEqual([]);
  const created = home.world.journal.entries.filter(({ method, path }) => method === "POST" && path === RECORD);
  expect([created, soundsOf(keep)]).toEqual([[], []]);
});

test("a recording that the browser stops by itself comes home, and the user hears that it has ended", async () => {
  const { keep, page, here } = await recordingUser();
  await page.evaluate(() => {
    globalThis.MediaRecorder = class extends MediaRecorder {
      override start(pieceMs: number) {
        super.start(pieceMs);
        setTimeout(() => this.stop(), 2500);
      }
    };
  });
  await page.getByRole("button", { name: "Record", exact: true }).click();
  await page.getByText("A recording stopped unexpectedly").waitFor();
  await expect.poll(here).toEqual([]);
  expect(soundsOf(keep)).toHaveLength(1);
});

test("a recording is seen and ended also outside the workspace", async () => {
  const { keep, page, here } = await recordingUser();
  await page.getByRole("button", { name: "Record", exact: true }).click();
  await recordedFor(page, 2);
  await page.evaluate(() => void (location.hash = "#/onboarding/setup"));
  await page.getByRole("button", { name: "Meetings" }).waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Pause" }).hover();
  await page.getByRole("button", { name: "Finish" }).click();
  await expect.poll(here).toEqual([]);
  expect(soundsOf(keep)).toHaveLength(1);
});

test("a recording outlasts the session of its user, and comes home whole after the next sign-in", async () => {
  const { home, keep, page, here } = await recordingUser();
  const pieces: Buffer[] = [];
  await listenToPieces(page, pieces);
  await page.getByRole("button", { name: "Record", exact: true }).click();
  await recordedFor(page, 2);
  home.clouds.Global.revokeSessions("demo@example.com");
  await page.evaluate(() => void dispatchEvent(new Event("online")));
  const question = page.getByRole("alertdialog", { name: "Please sign in again" });
  await question.getByRole("button", { name: "Pause" }).waitFor();
  await recordedFor(page, 5);
  // The page would begin anew.
  expect(await question.getByRole("button", { name: "Sign in" }).count()).toBe(0);
  await question.getByRole("button", { name: "Finish" }).click();
  await question.getByRole("button", { name: "Sign in" }).click();
  await signInByPassword(page);
  await expect.poll(here).toEqual([]);
  const [sound = Buffer.of(), ...others] = soundsOf(keep);
  expect([sound.equals(Buffer.concat(pieces)), others]).toEqual([true, []]);
  expect(await secondsOf(page, sound)).toBeGreaterThan(4);
});
