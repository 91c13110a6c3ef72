import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { DEVICE_MEDIA_SCHEME, servedAddress } from "#shared/own-schemes.ts";
import { deckOf } from "#sim/documents/deck.ts";
import { pdfOf } from "#sim/documents/pdf.ts";
import { wordOf } from "#sim/documents/word.ts";
import type { Home } from "#sim/home.ts";
import { recording } from "./support/recording.ts";
import { signedInApplication } from "./support/signed-in-application.ts";
import { temporaryFolder } from "./support/temporary-folder.ts";

const PICTURE = `<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30"><rect width="40" height="30"/></svg>`;

/** A conversation gets a window of its own by a double click. */
async function openChat(home: Home, page: Page): Promise<Page> {
  const { holds } = home.world;
  home.devices[0]?.fail("POST /api/v1/auth/exchange", { hold: "token" });
  const opened = page.context().waitForEvent("page");
  await page.getByRole("button", { name: "Weekend at the lake", exact: true }).dblclick();
  const chat = await opened;
  // The window stands before its device lets it in.
  await holds.held("token");
  await chat.getByRole("textbox").waitFor();
  holds.release("token");
  await chat.getByRole("heading", { name: "Weekend at the lake" }).waitFor();
  await chat.getByRole("textbox").fill("Hello from here");
  await chat.keyboard.press("Enter");
  await chat.getByText("without a language model").waitFor();
  const edge = await chat.evaluate(() =>
    document.documentElement.style.getPropertyValue("--detached-chat-content-top"),
  );
  expect(edge).toBe("0px");

  // The workspace may have changed to another device since.
  const [own = "", other = ""] = home.ready.devices.map(({ sn }) => sn);
  await page.evaluate(
    ([own, other]) => {
      const last = localStorage.getItem("morvane_last_binding") ?? "";
      localStorage.setItem("morvane_last_binding", last.replaceAll(own, other));
    },
    [own, other] as const,
  );
  await chat.reload();
  await chat.getByText("without a language model").waitFor();

  // Media are named by their device; this window gets those of its own.
  const key = (await chat.evaluate(() => globalThis.desktop?.deviceConnections?.mediaKey)) ?? "";
  const statusOf = (sn: string, key: string) => {
    const address = servedAddress(`${DEVICE_MEDIA_SCHEME}://${sn}/api/v1/file/view?path=%2Fa`, key);
    return chat.evaluate(async (address) => (await fetch(address)).status, address);
  };
  expect([await statusOf(own, key), await statusOf(other, key), await statusOf(own, "guessed")]).toEqual([
    401, 403, 403,
  ]);
  return chat;
}

/** A device that has started anew knows no token any more, also not the one in the address of what plays. */
async function playOverRestart(shown: Page, home: Home): Promise<void> {
  const player = shown.locator("audio");
  await player.evaluate(async (audio: HTMLAudioElement) => {
    audio.muted = true;
    await audio.play();
  });
  home.devices[0]?.forgetOwner();
  await player.evaluate((audio: HTMLAudioElement) => void (audio.currentTime = 100));
  await expect.poll(() => player.evaluate((audio: HTMLAudioElement) => audio.currentTime > 100)).toBe(true);
}

/**
 * Whether a view is as wide with a scrollbar as without one. Pages that are made to fit are as high as that makes them, and
 * with them the scrollbar could come and go for ever.
 */
const isSteady = (view: Locator) =>
  view.evaluate((element: HTMLElement) => {
    const box = element instanceof HTMLIFrameElement ? element.contentDocument!.querySelector("main")! : element;
    const widthWith = (overflow: string) => {
      box.style.overflowY = overflow;
      return box.clientWidth;
    };
    return widthWith("scroll") === widthWith("hidden");
  });

/** What a page with photos asks of the workspace in the main window. On a busy computer nobody may answer in time. */
const askMainWindow = (photos: Page, deviceSn: string, action: "chat" | "context", path: string) =>
  photos.evaluate(
    async ([deviceSn, action, path]) => {
      const { userId } = JSON.parse(localStorage.getItem("morvane_auth_scoped_identity") ?? "") as {
        userId: { value: string; epoch: string };
      };
      const target = { path, name: path.slice(path.lastIndexOf("/") + 1), fileType: 1, isDir: false };
      const principal = JSON.stringify([localStorage.getItem("morvane_region"), userId.value]);
      const request = { action, deviceSn, principal, sessionEpoch: userId.epoch, target, targets: [target] };
      const channel = new BroadcastChannel("morvane_photo_actions");
      const answer = new Promise<unknown>((resolve) => {
        channel.addEventListener("message", ({ data }) => resolve((data as { handled: unknown }).handled));
        setTimeout(resolve, 5000);
      });
      const expiresAt = Date.now() + 5000;
      // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel has only this origin
      channel.postMessage({ kind: "request", id: action, expiresAt, request: { ...request, truncated: false } });
      return answer.finally(() => channel.close());
    },
    [deviceSn, action, path] as const,
  );

test("a conversation, files and photos show in windows of their own, until the sign-out", async () => {
  const keep = temporaryFolder();
  const { home, page, signOut } = await signedInApplication({ keep });
  const chat = await openChat(home, page);
  const sn = home.ready.devices[0]?.sn ?? "";
  const files = join(keep, "files", sn);
  await mkdir(files, { recursive: true });
  const lines = Array.from({ length: 25_000 }, (_, at) => `line ${at}`);
  await writeFile(join(files, "long.txt"), lines.join("\n"));
  await writeFile(join(files, "black.svg"), PICTURE);

  const device = { baseUrl: "http://device.invalid", deviceSn: sn };
  const openFile = (filename: string) =>
    page.evaluate(
      ([device, filename]) =>
        globalThis.desktop?.previewWindow?.open?.({
          mode: "file",
          ...device,
          file: { path: `/${filename}`, filename, size: 1 },
        }),
      [device, filename] as const,
    );
  const next = () => page.context().waitForEvent("page");

  const preview = next();
  await openFile("long.txt");
  const file = await preview;
  await file.getByText("line 0", { exact: false }).waitFor();
  // Longer than one reading from the device.
  const text = file.locator("pre");
  await expect
    .poll(async () => {
      await text.evaluate((element) => element.lastElementChild?.scrollIntoView({ block: "end" }));
      return (await text.textContent())?.endsWith("line 24999");
    })
    .toBe(true);
  expect(await text.textContent()).toBe(lines.join("\n"));

  await writeFile(join(files, "letter.pdf"), pdfOf([{ lines: ["Dear pump"] }]));
  await openFile("letter.pdf");
  await file.locator(".textLayer").waitFor();
  expect(await isSteady(file.locator(".overflow-auto", { has: file.locator(".textLayer") }))).toBe(true);
  await writeFile(join(files, "letter.docx"), wordOf(["Dear pump"]));
  await openFile("letter.docx");
  await file.frameLocator("iframe").getByText("Dear pump").waitFor();
  expect(await isSteady(file.locator("iframe"))).toBe(true);
  await writeFile(join(files, "talk.pptx"), deckOf([{ title: "Dear pump" }]));
  await openFile("talk.pptx");
  await file.getByText("Dear pump").waitFor();
  expect(await isSteady(file.getByRole("group", { name: "Slides" }))).toBe(true);

  /** A drawing stands in a frame of its own. */
  const isDrawn = async (shown: Page, place: string) => {
    const drawing = shown.frameLocator(`${place} iframe`).first().locator("img");
    await expect.poll(() => drawing.evaluate((img: HTMLImageElement) => img.naturalWidth)).toBe(40);
  };
  await openFile("black.svg");
  await isDrawn(file, "main");

  await writeFile(join(files, "noise.wav"), recording());
  await openFile("noise.wav");
  await playOverRestart(file, home);

  const photosOpened = next();
  await page.evaluate(
    (device) => globalThis.desktop?.previewWindow?.openPhotos?.({ mode: "photos", title: "Photos", ...device }),
    device,
  );
  const photos = await photosOpened;
  // The window finds the way to the device by itself.
  await isDrawn(photos, "[data-timeline-index]");
  await openFile("long.txt");
  await photos.getByRole("button", { name: "black.svg", exact: true }).click();
  await isDrawn(file, "main");

  await expect.poll(() => askMainWindow(photos, sn, "chat", "/black.svg")).toBe(true);
  await page.getByRole("textbox").getByText("black.svg").first().waitFor();
  await page.locator("[data-chat-composer]:focus").waitFor();
  await page.keyboard.type("What is this?");
  await page.getByRole("textbox").filter({ hasText: "What is this?" }).waitFor();
  await expect.poll(() => askMainWindow(photos, sn, "context", "/black.svg")).toBe(true);
  // Word of the new address comes on another way than the answer.
  await expect.poll(() => new URL(page.url()).hash).toBe("#/workspace/files?path=%2F&select=%2Fblack.svg");

  const closed = Promise.all([chat, file, photos].map((window) => window.waitForEvent("close")));
  await signOut();
  await closed;
  expect(page.isClosed()).toBe(false);
});
