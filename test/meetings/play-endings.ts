import { mkdtempSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "playwright-core";
import { type Home, startHome } from "#sim/home.ts";
import { launchApplication, type Launched } from "../support/launch-application.ts";
import { processes } from "../support/processes.ts";
import { removeFolder } from "../support/remove-folder.ts";
import { signIn, signInByPassword } from "../support/sign-in.ts";

const PATIENCE_MS = 120_000;
/** What may be missing of a recording that nobody could end. */
const MOST_MISSING_PIECES = 2;

type Recording = { sessionId: string; status: string; bytes: number };
type Desktop = { recordings: { listRecoverable: () => Promise<Recording[]> } };

/** Every way in which a recording can have its end. */
export const endings = ["finish", "reload", "page crash", "browser killed", "host killed", "quit", "sign-out"] as const;
export type Ending = (typeof endings)[number];

/** The device takes no meetings for as long as a test lasts, so that their recordings can be looked at. */
export function keepRecordingsHere({ devices }: Pick<Home, "devices">): void {
  for (let answer = 0; answer < 100; answer++) devices[0]?.fail("POST /api/v1/file/record", { status: 503 });
}

/** Tells each piece that the page hands over, so that it can be looked for later. */
export async function listenToPieces(page: Page, pieces: Buffer[]): Promise<void> {
  page.on("console", (message) => {
    const [mark, piece = ""] = message.text().split(" ");
    if (mark === "piece") pieces.push(Buffer.from(piece, "base64"));
  });
  await page.evaluate(() => {
    const read = Object.getOwnPropertyDescriptor(Blob.prototype, "arrayBuffer")?.value as () => Promise<ArrayBuffer>;
    Blob.prototype.arrayBuffer = async function arrayBuffer(this: Blob) {
      const buffer = await read.call(this);
      if (this.type.startsWith("audio/")) {
        console.log("piece", btoa(String.fromCharCode(...new Uint8Array(buffer))));
      }
      return buffer;
    };
  });
}

/** Waits until a recording is so long. On a busy computer its clock leaves out seconds. */
export async function recordedFor(page: Page, seconds: number): Promise<void> {
  await page.waitForFunction((least) => {
    const shown = document.querySelector("[role=timer]")?.textContent ?? "";
    const [minutes = 0, rest = 0] = shown.split(":").map(Number);
    return minutes * 60 + rest >= least;
  }, seconds);
}

async function mainPage({ pages }: Launched): Promise<Page> {
  const giveUp = Date.now() + PATIENCE_MS;
  for (;;) {
    const found = pages().find((page) => page.url().includes("/index.html"));
    if (found) return found;
    if (Date.now() > giveUp) throw new Error("there is no main window");
    await pause(50);
  }
}

async function bring(ending: Ending, application: Launched, folder: string): Promise<void> {
  const page = await mainPage(application);
  const kill = (pid = 0) => void process.kill(pid, "SIGKILL");
  switch (ending) {
    case "finish":
      return page.getByRole("button", { name: "Finish" }).click();
    case "reload":
      await page.reload();
      return;
    case "page crash":
      await page.goto("chrome://crash").catch(() => {});
      return;
    case "browser killed":
      return kill(processes().find(({ command }) => command.includes(`--user-data-dir=${folder}`))?.pid);
    case "host killed":
      return kill(application.pid);
    case "quit":
      await application.end();
      return;
    case "sign-out":
      await page.getByRole("button", { name: "Robin Vale" }).click();
      await page.getByRole("menuitem", { name: "Sign out" }).click();
      await page.getByRole("button", { name: "Sign out" }).click();
      return page.getByRole("heading", { name: "Sign in" }).waitFor();
  }
}

/**
 * Records in the real application, one time after the other, and brings each recording to another end. Answers what was
 * lost, or undefined.
 */
export async function playEndings(
  endings: readonly { ending: Ending; seconds: number }[],
  print: (line: string) => void = () => {},
): Promise<string | undefined> {
  const folder = mkdtempSync(join(tmpdir(), "endings-"));
  const home = await startHome({});
  keepRecordingsHere(home);
  const start = () => launchApplication(folder, { ...home.settings, MORVANE_MICROPHONE: "beep" });
  let application = await start();
  let signedIn: "never" | "not now" | "yes" = "never";
  const expected: Buffer[][] = [];
  try {
    for (const { ending, seconds } of endings) {
      print(`${seconds} s, then: ${ending}`);
      const page = await mainPage(application);
      page.setDefaultTimeout(PATIENCE_MS);
      if (signedIn !== "yes") await (signedIn === "never" ? signIn(page) : signInByPassword(page));
      signedIn = ending === "sign-out" ? "not now" : "yes";
      const pieces: Buffer[] = [];
      await listenToPieces(page, pieces);
      await page.getByRole("button", { name: "Meetings" }).click();
      await page.getByRole("button", { name: "Record", exact: true }).click();
      await recordedFor(page, seconds);
      await bring(ending, application, folder);
      expected.push(pieces);
      void application.end();
      await Promise.race([application.ended, pause(10_000)]);
      application = await start();
    }
    const page = await mainPage(application);
    if (signedIn !== "yes") await signInByPassword(page);
    await page.getByRole("button", { name: "Meetings" }).click();
    await page.getByText("Still on this computer").first().waitFor({ timeout: PATIENCE_MS });
    const kept = await page.evaluate(() =>
      (globalThis as unknown as { desktop: Desktop }).desktop.recordings.listRecoverable(),
    );
    if (kept.length !== expected.length) return `${kept.length} of ${expected.length} recordings are there`;
    for (const [at, { sessionId, status }] of kept.toReversed().entries()) {
      const pieces = expected[at] ?? [];
      const sound = readFileSync(join(folder, "meeting-recordings", sessionId, "audio"));
      const whole = Buffer.concat(pieces);
      const least = Buffer.concat(pieces.slice(0, -MOST_MISSING_PIECES)).length;
      const name = `recording ${at + 1} (${endings[at]?.ending})`;
      if (status !== "ready") return `${name} is ${status}`;
      if (!whole.subarray(0, sound.length).equals(sound.subarray(0, whole.length))) return `${name} has other bytes`;
      if (sound.length < least) return `${name} has ${sound.length} of ${whole.length} bytes`;
    }
    return undefined;
  } finally {
    await application.end();
    await home.close();
    removeFolder(folder);
  }
}
