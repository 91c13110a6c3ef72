import { expect, test } from "vitest";
import { signedInApplication } from "#test/support/signed-in-application.ts";

test("what the device couldn't make of its files is seen and tried again, and its light is set", async () => {
  const { page, home } = await signedInApplication();
  const device = home.devices[0]!;
  for (const name of ["Offer, new roof.pdf", "Bill.pdf"]) device.failProcessing("document", `/data/${name}`);
  await page.getByRole("button", { name: /^Transfers/ }).click();
  await page.getByRole("tab", { name: "On the device" }).click();
  const processing = page.getByRole("region", { name: "Done by the device itself" });
  await processing.getByRole("button", { name: /2 failed/ }).click();
  await processing.getByText("Offer, new roof.pdf").waitFor();
  if (process.env["SHOT"]) await page.screenshot({ path: `${process.env["SHOT"]}-processing.png` });
  await processing.getByRole("button", { name: /^Try .*Bill/ }).click();
  await processing.getByRole("button", { name: /1 failed/ }).waitFor();
  await processing.getByRole("button", { name: "Try the failed ones again" }).click();
  await processing.getByText("Failed", { exact: true }).waitFor({ state: "detached" });
  await page.keyboard.press("Escape");

  await page.evaluate((sn) => (location.hash = `#/workspace/chat?settings=device&deviceId=${sn}`), device.sn);
  await page.getByRole("button", { name: "Light", exact: true }).click();
  await page.getByRole("switch", { name: "A colour of your own" }).click();
  await page.getByLabel("Colour", { exact: true }).fill("#336699");
  if (process.env["SHOT"]) await page.screenshot({ path: `${process.env["SHOT"]}-light.png` });
  // It is what the device says when somebody looks again.
  await page.evaluate(() => (location.hash = "#/workspace/chat?settings=devices"));
  await page.getByLabel("Colour", { exact: true }).waitFor({ state: "detached" });
  await page.evaluate(
    (sn) => (location.hash = `#/workspace/chat?settings=device-ambient-light&deviceId=${sn}`),
    device.sn,
  );
  await expect.poll(() => page.getByLabel("Colour", { exact: true }).inputValue()).toBe("#336699");
});
