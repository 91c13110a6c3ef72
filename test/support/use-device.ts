import type { Page } from "playwright-core";

/** The user goes on with another of their devices. */
export async function useDevice(page: Page, device: string): Promise<void> {
  await page.getByRole("button", { name: "Robin Vale" }).click();
  await page.getByRole("menuitem", { name: "Settings" }).click();
  await page.getByText("Devices", { exact: true }).first().click();
  const choice = page.getByRole("button", { name: `Use this device: ${device}` });
  await choice.click();
  await choice.waitFor({ state: "hidden" });
  await page.keyboard.press("Escape");
}
