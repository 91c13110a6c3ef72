import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { startApplication, userFolder } from "../support/application.ts";
import { openProfile } from "../support/pages.ts";
import { homeForTest } from "../support/simulated-home.ts";

const pages = "out/pages";

async function welcomePage() {
  const home = await homeForTest({ pages, port: 0 });
  const profile = await openProfile({ baseURL: home.ready.url ?? "" });
  const page = await profile.newPage();
  await page.goto("/");
  await page.getByRole("heading", { name: "Sign in" }).waitFor();
  return { home, page };
}

/** Enter answers the question that comes before the first sign-in. */
async function agree(page: Page) {
  const answer = page.getByRole("button", { name: "Agree and continue" });
  await answer.waitFor();
  await page.keyboard.press("Enter");
  await answer.waitFor({ state: "hidden" });
}
const inWorkspace = (page: Page) => page.waitForURL(/#\/workspace\/chat$/);

async function signOut(page: Page) {
  await page.getByRole("button", { name: "Robin Vale" }).click();
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await page.getByRole("button", { name: "Sign out" }).click();
  await page.getByRole("heading", { name: "Sign in" }).waitFor();
}

test("a stranger gets into the workspace by code with the keyboard alone", async () => {
  const { page } = await welcomePage();
  await page.keyboard.type("demo@example.com");
  await page.keyboard.press("Enter");
  await agree(page);
  await page.getByRole("textbox", { name: "Code" }).waitFor();
  await page.keyboard.type("246810");
  await inWorkspace(page);
  await page.getByText("Robin Vale").waitFor();
});

/** The desktop application, and what it hands to the system's browser. */
async function desktopApplication() {
  const home = await homeForTest();
  const folder = userFolder();
  const opener = join(folder, "xdg-open");
  const opened = join(folder, "opened");
  writeFileSync(opener, `#!/bin/sh\nprintf '%s\\n' "$1" >> '${opened}'\n`, { mode: 0o755 });
  const settings = { ...home.settings, PATH: `${folder}:${process.env["PATH"]}` };
  const application = await startApplication(folder, settings);
  const page = await application.page();
  const startAgain = async () => {
    await application.end();
    return (await startApplication(folder, settings)).page();
  };
  const inBrowser = async () => {
    await expect.poll(() => existsSync(opened)).toBe(true);
    const outside = await (await openProfile()).newPage();
    await outside.goto(readFileSync(opened, "utf8").trim().split("\n").at(-1) ?? "");
    rmSync(opened);
    return outside;
  };
  return { home, page, application, inBrowser, startAgain };
}

test("Google signs in through the system's browser, and a restart keeps the sign-in", async () => {
  const { page, inBrowser, startAgain } = await desktopApplication();
  await page.getByRole("button", { name: "Continue with Google" }).click();
  await agree(page);
  const outside = await inBrowser();
  await outside.getByRole("button", { name: "Continue as demo@example.com" }).click();
  await outside.getByText("You’re signed in").waitFor();
  await inWorkspace(page);
  const next = await startAgain();
  await inWorkspace(next);
  await signOut(next);
});

test("an address that has an account already is merged with its owner's word", async () => {
  const { page, inBrowser, home } = await desktopApplication();
  const answerAs = async (name: string) => (await inBrowser()).getByRole("button", { name }).click();
  await page.getByRole("checkbox").check();
  await page.getByRole("button", { name: "Continue with Google" }).click();
  await answerAs("Cancel");
  await page.getByRole("button", { name: "Continue with Google" }).click();
  await answerAs("Continue as slider@example.com");
  await page.getByRole("button", { name: "Merge" }).click();
  await answerAs("Continue as slider@example.com");
  await page.waitForURL(/#\/onboarding\/setup$/);
  expect(home.clouds.Global.outbox).toEqual([]);
});

test("WeChat signs in through a window of its own", async () => {
  const { page, application, home } = await desktopApplication();
  await page.getByRole("button", { name: /^Region/ }).click();
  await page.getByRole("option", { name: /Mainland China/ }).click();
  await page.getByRole("button", { name: "Continue with WeChat" }).click();
  await agree(page);
  const outside = await application.foreignPage(home.clouds.CN.url);
  await outside.getByRole("button", { name: "使用尚未绑定的微信" }).click();
  await page.getByRole("heading", { name: "Your mobile number" }).waitFor();
  await page.getByRole("textbox", { name: "Mobile number" }).fill("138 0000 0000");
  await page.keyboard.press("Enter");
  await page.getByRole("textbox", { name: "Code" }).fill("246810");
  await page.getByText("This WeChat belongs to another account").waitFor();
  await page.getByRole("button", { name: "Use another number" }).click();
  await page.getByRole("textbox", { name: "Mobile number" }).fill("137 0000 0000");
  await page.keyboard.press("Enter");
  await expect.poll(() => home.clouds.CN.outbox.length).toBe(2);
  await page.getByRole("textbox", { name: "Code" }).waitFor();
  await page.keyboard.type("000000");
  await page.getByText("This code isn’t right").waitFor();
  await page.keyboard.type(home.clouds.CN.outbox[1]?.code ?? "");
  await page.waitForURL(/#\/onboarding\/setup$/);
});

test("a forgotten password, a puzzle and an authenticator's code, all by keyboard", async () => {
  const { page } = await welcomePage();
  const { keyboard } = page;
  await page.getByRole("button", { name: "Use a password instead" }).press("Enter");
  await page.getByRole("textbox", { name: "E-mail" }).fill("demo@example.com");
  await page.getByRole("button", { name: "Forgot your password?" }).press("Enter");
  await page.getByRole("heading", { name: "New password" }).waitFor();
  await keyboard.press("Enter");
  await page.getByRole("radio", { name: "de••@example.com" }).waitFor();
  await keyboard.press("Enter");
  await page.getByRole("textbox", { name: "Code" }).waitFor();
  await keyboard.type("246810");
  await page.getByRole("textbox", { name: "New password" }).fill("a new one 2");
  await page.getByRole("textbox", { name: "Once more" }).fill("a new one 2");
  await keyboard.press("Enter");
  await page.getByRole("heading", { name: "Your new password is saved" }).waitFor();
  await keyboard.press("Enter");

  const signIn = async (identifier: string, password: string) => {
    await page.getByRole("textbox", { name: "E-mail" }).fill(identifier);
    await page.getByRole("textbox", { name: "Password" }).fill(password);
    await keyboard.press("Enter");
  };
  await signIn("demo@example.com", "tolv-demo-1");
  await agree(page);
  await page.getByText("your password isn’t right").waitFor();

  await signIn("slider@example.com", "tolv-demo-1");
  const slider = page.getByRole("slider");
  await slider.waitFor();
  await slider.press("ArrowRight");
  await slider.press("Enter");
  await page.getByText("Not quite").waitFor();
  const gap = await page.evaluate(() => {
    const picture = decodeURIComponent(document.querySelector<HTMLImageElement>("[role=dialog] img")?.src ?? "");
    return Number(/<rect x="(\d+)" y="62"/.exec(picture)?.[1]);
  });
  for (let x = 0; x < gap; x++) await slider.press("ArrowRight");
  await slider.press("Enter");
  await page.waitForURL("**/onboarding/setup");

  await page.evaluate(() => localStorage.clear());
  await page.goto("/");
  await page.getByRole("checkbox").check();
  await page.getByRole("button", { name: "Use a password instead" }).press("Enter");
  await signIn("authenticator@example.com", "tolv-demo-1");
  await page.getByRole("textbox", { name: "Code" }).waitFor();
  await keyboard.type("111111");
  await page.getByText("Try the one that shows now").waitFor();
  await keyboard.type("246810");
  await page.waitForURL("**/onboarding/setup");
});

test("signing out in one window ends the session in all, and the next sign-in reaches them, too", async () => {
  const { page, home } = await welcomePage();
  const signIn = async () => {
    await page.getByRole("button", { name: "Use a password instead" }).click();
    await page.getByRole("textbox", { name: "E-mail" }).fill("demo@example.com");
    await page.getByRole("textbox", { name: "Password" }).fill("tolv-demo-1");
    await page.keyboard.press("Enter");
    await inWorkspace(page);
  };
  await page.getByRole("checkbox").check();
  await signIn();
  const other = await page.context().newPage();
  await other.goto("/");
  await inWorkspace(other);

  home.clouds.Global.fail("POST /api/vorn/v1/auth/logout", { hold: "sign-out" });
  await signOut(page);
  await other.getByRole("heading", { name: "Sign in" }).waitFor();
  // What the device granted is named until the device has taken it back.
  const left = () => other.evaluate(() => JSON.stringify(Object.entries(localStorage)));
  await expect.poll(left).not.toMatch(/demo@example|Robin|rt_|MVT0/);
  home.world.holds.release("sign-out");

  await signIn();
  await inWorkspace(other);
});

test("in a plain browser WeChat's page reports to the window that opened it", async () => {
  const home = await homeForTest({ pages, port: 0 });
  const profile = await openProfile({ baseURL: "https://tolv.example/" });
  onTestFinished(() => profile.unrouteAll({ behavior: "ignoreErrors" }));
  // The same pages under an address that WeChat may call.
  await profile.route("https://tolv.example/**", async (route) => {
    const address = route
      .request()
      .url()
      .replace("https://tolv.example/", home.ready.url ?? "");
    const answer = await route.fetch({ url: address });
    const isStart = (answer.headers()["content-type"] ?? "").includes("html");
    const mark = '<head><meta name="wechat-app-id" content="wx0123456789abcdef" />';
    await route.fulfill({
      response: answer,
      ...(isStart && { body: (await answer.text()).replace("<head>", mark) }),
    });
  });
  await profile.route("https://open.weixin.qq.com/**", async (route) => {
    const query = new URL(route.request().url()).search;
    const address = `${home.clouds.CN.url}/sim/wechat/confirm${query}&as=wechat-demo`;
    const { headers } = await fetch(address, { redirect: "manual" });
    await route.fulfill({ status: 302, headers: { location: headers.get("location") ?? "" } });
  });
  const page = await profile.newPage();
  await page.goto("/#/signin-cn");
  await page.getByRole("checkbox").check();
  await page.getByRole("button", { name: "Continue with WeChat" }).click();
  await inWorkspace(page);
  expect(profile.pages()).toHaveLength(1);
});
