import type { Page } from "playwright-core";

export const composerOf = (page: Page) => page.locator("[data-chat-composer]");

/** What a newcomer does who follows the hints of the welcome page. */
export async function enterCode(page: Page, account = "demo@example.com"): Promise<void> {
  await page.getByText(account).click();
  await page.getByRole("checkbox").click();
  await page.getByRole("button", { name: /code/i }).first().click();
  await page.getByRole("button", { name: "246810" }).click();
}

/** A newcomer who connects nothing more before the first talk. */
export async function enterWithoutServices(page: Page): Promise<void> {
  await enterCode(page);
  await connectNothing(page);
}

export async function connectNothing(page: Page): Promise<void> {
  await page.getByRole("heading", { name: "Which of these do you use?" }).waitFor();
  await page.getByRole("button", { name: /^(Not now|Continue)$/ }).click();
}

/** Signs the home's user in, and answers the page. */
export async function signIn(page: Page): Promise<Page> {
  await enterCode(page);
  await composerOf(page).waitFor();
  return page;
}

export async function ask(page: Page, text: string): Promise<void> {
  await composerOf(page).fill(text);
  await page.keyboard.press("Enter");
}

/** The home's user comes back. A second code within a minute isn't sent. */
export async function signInByPassword(page: Page): Promise<void> {
  await page.getByRole("button", { name: "Use a password instead" }).click();
  await page.getByRole("textbox", { name: "Email" }).fill("demo@example.com");
  await page.getByRole("textbox", { name: "Password" }).fill("tolv-demo-1");
  const agrees = page.getByRole("checkbox");
  if (await agrees.count()) await agrees.check();
  await page.getByRole("button", { name: "Sign in", exact: true }).click();
  await page.getByRole("button", { name: "Meetings" }).waitFor();
}
