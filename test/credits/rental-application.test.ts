import { expect, test } from "vitest";
import { startApplication } from "../support/application.ts";
import { composerOf, signIn } from "../support/sign-in.ts";
import { homeForTest } from "../support/simulated-home.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";
import { holdSetUp } from "./set-up.ts";

test("an application that is killed after the payment finds the device at its next start, and works with it", async () => {
  const home = await homeForTest();
  const cloud = home.clouds.Global;
  const owner = cloud.accountId("demo@example.com");
  const folder = temporaryFolder();
  const start = () => startApplication(folder, home.settings);
  const first = await start();
  await signIn(await first.page());
  for (const { sn } of home.devices) cloud.unbind(sn);

  const isReady = holdSetUp(cloud, owner);
  const wish = { product_type: "cloud_host", intent: "create", product_code: "cloud-s" };
  cloud.purchases.pay(cloud.purchases.orderElsewhere(owner, wish));
  process.kill(first.pid, "SIGKILL");
  await first.ended;

  const page = await (await start()).page();
  await page.getByText("Your device is being set up").waitFor();
  isReady();
  await composerOf(page).waitFor();
  const [rented, ...more] = cloud.hosts.ofAccount(owner);
  expect(more).toEqual([]);
  await composerOf(page).fill("Hello");
  await composerOf(page).press("Enter");
  await expect
    .poll(() => home.world.journal.entries.some(({ at, frame }) => at === rented!.sn && frame?.type === "chat.send"))
    .toBe(true);
});
