import { existsSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { startApplication } from "../support/application.ts";
import { chatPage } from "../support/chat-page.ts";
import { filesWith } from "../support/files-with.ts";
import { keptEntries } from "../support/kept-entries.ts";
import { ask, composerOf, signIn } from "../support/sign-in.ts";
import { signedInApplication } from "../support/signed-in-application.ts";
import { homeForTest } from "../support/simulated-home.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";

/** Until the page after the sign-out has come: by then nothing of the account is left. */
async function signOut(page: Page) {
  await page.evaluate(() => void Object.assign(globalThis, { isBefore: true }));
  await page.getByRole("button", { name: "Robin Vale" }).click();
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await page.getByRole("button", { name: "Sign out" }).click();
  await page.waitForFunction(() => !("isBefore" in globalThis));
  await page.getByText("demo@example.com").waitFor();
}

test("after a sign-out no file tells what the account had, not even one that a crash left", async () => {
  const [home, folder] = [await homeForTest({ pictures: 200, keep: temporaryFolder() }), temporaryFolder()];
  const first = await startApplication(folder, home.settings);
  const page = await signIn(await first.page());
  await ask(page, "Where is the zanzibar letter?");
  await page.getByText("I found nothing about").waitFor();
  await composerOf(page).fill("The quokka");
  // The browser keeps the device's pictures by itself, each under the address with its name.
  await page.evaluate(() => void (location.hash = "#/workspace/photos"));
  await page.locator("[data-photo-selectable] img").first().waitFor();
  await expect.poll(() => filesWith(folder, ["Camera%2FIMG_"])).not.toEqual([]);
  const words = ["zanzibar", "quokka", "Robin Vale", "demo@example.com", "IMG_20"];
  await expect.poll(() => filesWith(folder, words)).not.toEqual([]);
  process.kill(first.pid, "SIGKILL");
  await first.ended;

  const second = await startApplication(folder, home.settings);
  const again = await second.page();
  await composerOf(again).waitFor();
  await again.evaluate(() => localStorage.setItem("morvane_theme", "dark"));
  await signOut(again);
  await second.end();
  expect(await filesWith(folder, words)).toEqual([]);

  const next = await (await startApplication(folder, home.settings)).page();
  await next.getByText("demo@example.com").waitFor();
  expect(await next.evaluate(() => localStorage.getItem("morvane_theme"))).toBe("dark");
  const stored = await next.evaluate(() => JSON.stringify(Object.entries(localStorage)));
  for (const { sn } of home.devices) expect(stored).not.toContain(sn);
});

test("a sign-out that is cut off is ended by the next start", async () => {
  const [home, folder] = [await homeForTest(), temporaryFolder()];
  const first = await startApplication(folder, home.settings);
  const page = await signIn(await first.page());
  await composerOf(page).fill("The quokka");
  await page.getByRole("button", { name: "Robin Vale" }).click();
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  const noted = () => existsSync(join(folder, "leaving-account.json"));
  void page
    .getByRole("button", { name: "Sign out" })
    .click()
    .catch(() => {});
  await expect.poll(noted, { interval: 1 }).toBe(true);
  process.kill(first.pid, "SIGKILL");
  await first.ended;

  const next = await startApplication(folder, home.settings);
  await (await next.page()).getByText("demo@example.com").waitFor();
  await next.end();
  expect(noted()).toBe(false);
  expect(await filesWith(folder, ["quokka", "Robin Vale", "demo@example.com"])).toEqual([]);
});

test("when the application dies while the account leaves, nothing is left as soon as it is back", async () => {
  const { home, application, page, folder, startAgain } = await signedInApplication();
  await composerOf(page).fill("The quokka");
  await expect.poll(() => filesWith(folder, ["quokka"])).not.toEqual([]);
  await page.getByRole("button", { name: "Robin Vale" }).click();
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  home.clouds.Global.fail("POST /api/vorn/v1/auth/logout", { hold: "sign-out" });
  await page.getByRole("button", { name: "Sign out" }).click();
  await home.world.holds.held("sign-out");
  process.kill(application.pid, "SIGKILL");
  home.world.holds.release("sign-out");
  const next = await startAgain();
  await next.page.getByText("demo@example.com").waitFor();
  await expect.poll(() => filesWith(folder, ["quokka"])).toEqual([]);
});

test("a sign-out leaves what others who use this browser haven't sent yet", async () => {
  const { page, composer } = await chatPage({});
  await composer.fill("The quokka");
  await expect.poll(() => page.evaluate(() => localStorage.getItem("morvane_chat_drafts"))).toContain("quokka");
  await page.evaluate(async () => {
    const drafts = JSON.parse(localStorage.getItem("morvane_chat_drafts") ?? "") as { scopes: Record<string, unknown> };
    const [own] = Object.keys(drafts.scopes);
    const other = JSON.stringify([JSON.stringify(["Global", "another"]), "MVT1"]);
    drafts.scopes[other] = { drafts: { chat: "Buy milk" }, skills: {} };
    localStorage.setItem("morvane_chat_drafts", JSON.stringify(drafts));
    const opening = indexedDB.open("morvane_uploads");
    await new Promise((resolve) => opening.addEventListener("success", resolve));
    const writing = opening.result.transaction("files", "readwrite");
    writing.objectStore("files").put({ id: "quokka.png", owner: own });
    writing.objectStore("files").put({ id: "milk.png", owner: other });
    await new Promise((resolve) => writing.addEventListener("complete", resolve));
    opening.result.close();
  });
  await signOut(page);
  const left = async () =>
    JSON.stringify([await page.evaluate(() => Object.entries(localStorage)), await keptEntries(page)]);
  await expect.poll(left).not.toContain("quokka");
  expect(await left()).toMatch(/Buy milk.*milk\.png/);
});
