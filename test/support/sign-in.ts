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

/** Signs the home's user in as a newcomer does who follows the hints of the welcome page. */
export async function signInWithHints(page: Page): Promise<void> {
  await page.getByText("demo@example.com").click();
  await page.getByRole("checkbox").click();
  await page.getByRole("button", { name: /code/i }).first().click();
  await page.getByRole("button", { name: "246810" }).click();
  await composerOf(page).waitFor();
}

export async function ask(page: Page, text: string): Promise<void> {
  await composerOf(page).fill(text);
  await page.keyboard.press("Enter");
}
