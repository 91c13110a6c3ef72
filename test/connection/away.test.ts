import { expect, test } from "vitest";
import type { SimulatedDevice } from "#sim/device-and-cloud.ts";
import { signedInApplication } from "../support/signed-in-application.ts";
import { ask, composerOf } from "../support/sign-in.ts";

test("what is sent while the device is away waits in sight, and leaves by itself when it is back", async () => {
  const { home, page, application } = await signedInApplication({ scenario: { name: "away", turns: [] } });
  const [device] = home.devices as [SimulatedDevice];
  await ask(page, "Good morning");
  await page.getByText("You said: Good morning").waitFor();

  device.power.cut();
  await expect.poll(() => application.log()).toContain(`${device.sn} is out of reach`);
  await ask(page, "Good night");
  await page.getByText("Sending").waitFor();
  expect(await composerOf(page).inputValue()).toBe("");
  device.power.back();
  await page.getByText("You said: Good night").waitFor();
});
