import { expect, test } from "vitest";
import { chatPage } from "../support/chat-page.ts";

test("what was written for a device is named before it is removed, and found after that", async () => {
  const { page, composer, home } = await chatPage({});
  const [device] = home.devices;
  await composer.fill("The roof needs slates");
  await page.goto("/#/workspace/chat?settings=devices");
  await page.getByRole("button", { name: `More about ${device!.name}` }).click();
  await page.getByRole("button", { name: "Remove", exact: true }).click();
  const question = page.getByRole("alertdialog");
  await question.getByText("Not sent yet: 1 text.").waitFor();
  await question.getByRole("button", { name: "Remove" }).click();
  await page.getByText("No longer one of your devices").waitFor();
  const download = page.waitForEvent("download");
  await page.getByRole("button", { name: `Save: ${device!.name}` }).click();
  expect((await download).suggestedFilename()).toBe(`${device!.name}.txt`);
});
