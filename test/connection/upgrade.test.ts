import { test } from "vitest";
import type { SimulatedDevice } from "#sim/device-and-cloud.ts";
import { chatPage } from "../support/chat-page.ts";
import { ask } from "../support/sign-in.ts";

test("what tells of a device's update, for minutes, leaves the composer free, and comes back after a reload", async () => {
  const { home, page, composer } = await chatPage({}, { viewport: { width: 1024, height: 700 } });
  const [device] = home.devices as [SimulatedDevice];
  await page.clock.install();
  await page.reload();
  await ask(page, "Hello");
  await page.getByText("You said: Hello").waitFor();
  await composer.fill("Half a thought");
  device.upgrade = "upgrading";
  device.services = "starting";
  await page.clock.runFor(16_000);
  await page.getByText("is installing an update").waitFor();
  // Only what nothing lies on can be pressed.
  await page.getByRole("button", { name: "Send" }).click({ trial: true });

  // Whoever read that the device isn't answering would look after its plug.
  await page.reload();
  await page.getByText("is installing an update").waitFor();
});
