import { ownPages } from "#sim/http/own-pages.ts";
import { expect, onTestFinished, test } from "vitest";
import { expectAccessible } from "../support/accessible.ts";
import { chatPage } from "../support/chat-page.ts";
import { openProfile } from "../support/pages.ts";
import { homeForTest } from "../support/simulated-home.ts";
import { agree, inWorkspace, signOut, welcomePage } from "./walk.ts";

test("a stranger gets into the workspace by code with the keyboard alone, over a reload", async () => {
  const { page } = await welcomePage();
  await page.keyboard.type("demo@example.com");
  await page.keyboard.press("Enter");
  await agree(page);
  await page.getByRole("textbox", { name: "Code" }).waitFor();
  await page.reload();
  await page.getByRole("textbox", { name: "Code" }).waitFor();
  // The empty field shows that it has the keyboard again.
  for (const key of ["Shift+Tab", "Tab"]) await page.keyboard.press(key);
  await page.locator(".motion-blink").waitFor();
  await page.keyboard.type("246810");
  await inWorkspace(page);
  await page.getByText("Robin Vale").waitFor();
});

test("a new account waits for its device, which shows as soon as it is set up", async () => {
  const { home, page } = await welcomePage();
  const { Global: cloud } = home.clouds;
  await page.goto("/#/onboarding/welcome?identifier=new@example.com");
  await expect.poll(() => page.getByRole("textbox", { name: "Email" }).inputValue()).toBe("new@example.com");
  await page.keyboard.press("Enter");
  await agree(page);
  const code = page.getByRole("textbox", { name: "Code" });
  cloud.fail("POST /api/vorn/v1/auth/sign-in-or-up/verify", { hold: "check" });
  await code.fill("000000");
  await home.world.holds.held("check");
  await page.keyboard.press("Backspace");
  home.world.holds.release("check");
  await page.getByText("This code isn’t right").waitFor();
  await expect.poll(() => code.inputValue()).toBe("000000");
  await code.fill(cloud.outbox[0]?.code ?? "");
  await page.getByText("Set it up with new@example.com").waitFor();

  const [{ sn } = { sn: "" }] = home.devices;
  cloud.unbind(sn);
  cloud.bind("new@example.com", sn);
  await page.getByRole("button", { name: "Search again" }).click();
  await page.getByRole("button", { name: "Connect" }).click();
  await inWorkspace(page);
  await page.getByRole("textbox").first().waitFor();
  await expectAccessible(page);
});

test("signing out in one window ends the session in all, and the next sign-in reaches them, too", async () => {
  const { page, home } = await welcomePage();
  const signIn = async () => {
    await page.getByRole("button", { name: "Use a password instead" }).click();
    await page.getByRole("textbox", { name: "Email" }).fill("demo@example.com");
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

test("a browser that has lost its network still opens the settings and asks before it signs out", async () => {
  const { page } = await chatPage({});
  const modules = ["settings-modal", "shortcut-settings-page", "application-page", "confirm-dialog"];
  await page.waitForFunction((names) => {
    const loaded = performance.getEntriesByType("resource").map(({ name }) => name);
    return names.every((name) => loaded.some((address) => address.includes(name)));
  }, modules);
  await page.getByRole("button", { name: "Skills and connections" }).waitFor();
  await page.context().setOffline(true);
  await page.keyboard.press("Control+Comma");
  await page.getByRole("button", { name: "Keyboard shortcuts" }).click();
  await page.getByText("Stop the answer").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Robin Vale" }).click();
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await page.getByRole("alertdialog", { name: "Sign out?" }).waitFor();
});

test("WeChat signs in to a simulated home in a plain browser, too", async () => {
  const { page } = await welcomePage();
  await page.getByRole("button", { name: /^Region/ }).click();
  await page.getByRole("option", { name: /Mainland China/ }).click();
  await page.getByRole("checkbox").check();
  const opened = page.waitForEvent("popup");
  await page.getByRole("button", { name: "Continue with WeChat" }).click();
  await (await opened).getByRole("button", { name: "以 林晓 登录" }).click();
  await inWorkspace(page);
});

test("in a plain browser WeChat's own page reports to the window that opened it", async () => {
  const home = await homeForTest({ pages: "out/pages", port: 0 });
  ownPages.add("https://tolv.example");
  const profile = await openProfile({ baseURL: "https://tolv.example/" });
  onTestFinished(() => profile.unrouteAll({ behavior: "ignoreErrors" }));
  // The same pages under an address that WeChat may call.
  await profile.route("https://tolv.example/**", async (route) => {
    const address = route
      .request()
      .url()
      .replace("https://tolv.example/", home.ready.url ?? "");
    const { host, origin } = new URL(address);
    const headers = { ...route.request().headers(), host, origin };
    const answer = await route.fetch({ url: address, headers });
    const isStart = (answer.headers()["content-type"] ?? "").includes("html");
    await route.fulfill({
      response: answer,
      ...(isStart && { body: (await answer.text()).replace("simulated-wechat-page", "no-page") }),
    });
  });
  await profile.route("https://open.weixin.qq.com/**", async (route) => {
    const query = new URL(route.request().url()).search;
    const address = `${home.clouds.CN.url}/sim/wechat/confirm${query}&as=wechat-demo`;
    const { headers } = await fetch(address, { redirect: "manual" });
    // Its page waits for the phone and then goes on by itself.
    const script = `location.replace(${JSON.stringify(headers.get("location"))})`;
    await route.fulfill({ contentType: "text/html", body: `<script>${script}</script>` });
  });
  const page = await profile.newPage();
  await page.goto("/#/signin-cn");
  await page.getByRole("checkbox").check();
  await page.getByRole("button", { name: "Continue with WeChat" }).click();
  await inWorkspace(page);
  await expect.poll(() => profile.pages().length).toBe(1);
});

test.each(["onboarding/welcome", "signin"])(
  "a number of the other region leads there, and comes along: %s",
  async (at) => {
    const { page } = await welcomePage();
    await page.goto(`/#/${at}`);
    await page.getByRole("textbox", { name: "Email" }).fill("13800000000");
    await page.keyboard.press("Enter");
    await agree(page);
    await page.getByRole("alert").getByRole("button", { name: "Use a mainland China account" }).click();
    await expect.poll(() => page.getByRole("textbox", { name: "Mobile number" }).inputValue()).toBe("13800000000");
  },
);
