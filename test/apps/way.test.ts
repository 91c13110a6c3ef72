import { expect, onTestFinished, test } from "vitest";
import { deviceLabelFor } from "#main/generated-apps/addresses.ts";
import { AppGateway } from "#main/generated-apps/gateway.ts";
import { chatPage } from "../support/chat-page.ts";
import { deviceForTest } from "../support/device-for-test.ts";
import { openProfile } from "../support/pages.ts";
import { signedInApplication } from "../support/signed-in-application.ts";

test("an app streams on when the way to its device changes, at the same address and with its storage", async () => {
  const { home, page } = await signedInApplication();
  const [device] = home.devices;
  await page.getByRole("button", { name: "Apps", exact: true }).click();
  await page.getByRole("button", { name: "Open Notes" }).click();
  const app = page.frameLocator("iframe[title=Notes]");
  await app.getByText("Connected").waitFor();
  const before = await app.locator("html").evaluate(() => {
    const heard: string[] = [];
    const stream = new EventSource("stream");
    stream.addEventListener("message", ({ data }) => heard.push(String(data)));
    Object.assign(globalThis, { heard });
    return location.href;
  });
  const heard = () => app.locator("html").evaluate(() => (globalThis as unknown as { heard: string[] }).heard.length);
  await expect.poll(heard).toBeGreaterThan(2);
  const waysOf = () =>
    new Set(home.world.journal.entries.filter(({ path }) => path.endsWith("/stream")).map(({ route }) => route));
  expect(waysOf()).toEqual(new Set(["lan"]));
  if (device) device.lan = false;
  await expect.poll(waysOf).toContain("tunnel");
  const sofar = await heard();
  await expect.poll(heard).toBeGreaterThan(sofar);
  const after = await app.locator("html").evaluate(() => [location.href, String(localStorage["visits"])]);
  expect(after).toEqual([before, "1"]);
});

test("where the workspace itself runs in a browser, apps open in it, too", async () => {
  const { page } = await chatPage({});
  await page.getByRole("button", { name: "Apps", exact: true }).click();
  await page.getByRole("button", { name: "Open Notes" }).click();
  await page.frameLocator("iframe[title=Notes]").getByText("Connected").waitFor();
});

test("another browser of this computer opens an app under a name of its own", async () => {
  const { device } = await deviceForTest({ clientAccess: false });
  const gateway = new AppGateway({ log: () => {}, ports: [0] });
  onTestFinished(() => gateway.stop());
  const { port } = await gateway.start();
  gateway.setTarget({ baseUrl: `http://${device.host}:${device.port}`, deviceSn: device.sn });
  const addressOf = (app: string) => `http://${app}.${deviceLabelFor(device.sn)}.localhost:${port}/`;
  const page = await (await openProfile()).newPage();
  await page.goto(addressOf("notes"));
  await page.getByText("Connected").waitFor();
  const kept = page.waitForResponse(/data\/text$/);
  await page.getByLabel("Text").fill("milk");
  await kept;
  await page.getByRole("link", { name: "Moved" }).click();
  await page.waitForURL(`${addressOf("notes")}second.html`);

  // Another app, and a page of somewhere else.
  await page.goto(addressOf("household-budget"));
  const blind = (address: string) =>
    page.evaluate(async (at) => {
      const answers = await Promise.allSettled([
        fetch(at),
        fetch(at, { method: "POST", mode: "no-cors", credentials: "include", body: "gone" }),
      ]);
      return answers.map(({ status }) => status);
    }, address);
  await blind(`${addressOf("notes")}data/text`);
  const socket = page.evaluate(
    (at) =>
      new Promise((done) =>
        Object.assign(new WebSocket(at), { onopen: () => done("open"), onerror: () => done("refused") }),
      ),
    `${addressOf("notes").replace("http", "ws")}live`,
  );
  expect(await socket).toBe("refused");
  await page.goto(addressOf("notes"));
  await expect.poll(() => page.getByLabel("Text").inputValue()).toBe("milk");
  gateway.setTarget(null);
  const [answer] = await Promise.all([page.waitForResponse(addressOf("notes")), page.reload()]);
  expect(answer.status()).toBe(503);
});
