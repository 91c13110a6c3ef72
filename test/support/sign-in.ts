import type { Page } from "playwright-core";

/** Signs the demo account of a simulated home in, and waits for the first chat. */
export async function signIn(page: Page): Promise<void> {
  await page.getByRole("heading", { name: "Sign in" }).waitFor();
  await page.keyboard.type("demo@example.com");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Agree and continue" }).click();
  await page.getByRole("textbox", { name: "Code" }).fill("246810");
  await composerOf(page).waitFor();
}

export const composerOf = (page: Page) => page.locator("[data-chat-composer]");
