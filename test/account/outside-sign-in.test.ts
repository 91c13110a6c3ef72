import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { type Application, startApplication } from "../support/application.ts";
import { openProfile } from "../support/pages.ts";
import { homeForTest } from "../support/simulated-home.ts";
import { agree, inWorkspace, signOut } from "./walk.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";

/** The desktop application, and what it hands to the system's browser. */
async function desktopApplication(systemOpens?: string) {
  const home = await homeForTest();
  const folder = temporaryFolder();
  const opener = join(folder, "xdg-open");
  const opened = join(folder, "opened");
  writeFileSync(opener, `#!/bin/sh\n${systemOpens ?? `printf '%s\\n' "$1" >> '${opened}'`}\n`, { mode: 0o755 });
  const settings = { ...home.settings, PATH: `${folder}:${process.env["PATH"]}` };
  const application = await startApplication(folder, settings);
  const page = await application.page();
  const startAgain = async () => {
    await application.end();
    return startApplication(folder, settings);
  };
  const lastOpened = () => (existsSync(opened) ? readFileSync(opened, "utf8").trim().split("\n").at(-1) : undefined);
  const inBrowser = async () => {
    // The file is there a moment before the address is in it.
    await expect.poll(lastOpened).toBeTruthy();
    const outside = await (await openProfile()).newPage();
    await outside.goto(lastOpened() ?? "");
    rmSync(opened);
    return outside;
  };
  /** Whether the browser beneath the application remembers what was typed. */
  const remembers = async (application: Application, typed: string) => {
    await application.end();
    return readFileSync(join(folder, "browser", "Default", "Web Data")).includes(typed);
  };
  return { home, page, application, opened: lastOpened, inBrowser, startAgain, remembers };
}

test("Google signs in through the system's browser, a restart keeps the sign-in, and WeChat has a window of its own, where no form remembers the number", async () => {
  const { page, home, inBrowser, startAgain, remembers } = await desktopApplication();
  await page.getByRole("button", { name: "Continue with Google" }).click();
  await agree(page);
  const outside = await inBrowser();
  await outside.getByRole("button", { name: "Continue as demo@example.com" }).click();
  await outside.getByText("You’re signed in").waitFor();
  await inWorkspace(page);
  const again = await startAgain();
  const next = await again.page();
  await inWorkspace(next);
  await signOut(next);

  await next.getByRole("button", { name: /^Region/ }).click();
  await next.getByRole("option", { name: /Mainland China/ }).click();
  await next.getByRole("button", { name: "Continue with WeChat" }).click();
  await agree(next);
  const beside = await again.foreignPage(home.clouds.CN.url);
  await beside.getByRole("button", { name: "使用尚未绑定的微信" }).click();
  await next.getByRole("heading", { name: "Your mobile number" }).waitFor();
  await next.getByRole("textbox", { name: "Mobile number" }).fill("138 0000 0000");
  await next.keyboard.press("Enter");
  await next.getByRole("textbox", { name: "Code" }).fill("246810");
  // The form leads back to the number by itself.
  await next.getByText(/number already uses another WeChat/).waitFor();
  await next.getByRole("textbox", { name: "Mobile number" }).fill("137 0000 0000");
  await next.keyboard.press("Enter");
  await expect.poll(() => home.clouds.CN.outbox.length).toBe(2);
  await next.getByRole("textbox", { name: "Code" }).waitFor();
  await next.keyboard.type("000000");
  await next.getByText("This code isn’t right").waitFor();
  await next.keyboard.type(home.clouds.CN.outbox[1]?.code ?? "");
  await next.waitForURL(/#\/onboarding\/setup$/);
  expect(await remembers(again, "0000 0000")).toBe(false);
});

test("services that the simulated home plays open there, with the system's browser", async () => {
  const { page, inBrowser } = await desktopApplication();
  const open = (address: string) =>
    page.evaluate((address) => globalThis.desktop?.openAuthorizationUrl?.(address), address);
  expect(await open("https://slack.com/oauth/v2/authorize?client_id=1")).toBe(true);
  const outside = await inBrowser();
  await outside.getByRole("button", { name: "Allow as demo@example.com" }).click();
  await outside.getByText("You can close this page.").waitFor();
});

test("an address that has an account already is merged with its owner's word, also where the system has no browser", async () => {
  const { page, application, home } = await desktopApplication("exit 3");
  const answerAs = async (name: string) => {
    const beside = await application.foreignPage(`${home.clouds.Global.url}/sim/google`);
    await beside.getByRole("button", { name }).click();
    // It closes by itself soon after.
    await beside.waitForURL(/callback/, { waitUntil: "commit" });
  };
  await page.getByRole("checkbox").check();
  await page.getByRole("button", { name: "Continue with Google" }).click();
  await answerAs("Cancel");
  await page.getByRole("button", { name: "Continue with Google" }).click();
  await answerAs("Continue as slider@example.com");
  // Somebody may have several accounts.
  await page.getByText(/slider@example\.com \(ID /).waitFor();
  await page.getByRole("button", { name: "Merge" }).click();
  await answerAs("Continue as slider@example.com");
  await page.waitForURL(/#\/onboarding\/setup$/);
  expect(home.clouds.Global.outbox).toEqual([]);
});
