import type { Page } from "playwright-core";
import { openProfile } from "../support/pages.ts";
import { homeForTest } from "../support/simulated-home.ts";

/** Where a stranger begins in a browser. */
export async function welcomePage() {
  const home = await homeForTest({ pages: "out/pages", port: 0 });
  const profile = await openProfile({ baseURL: home.ready.url ?? "" });
  const page = await profile.newPage();
  await page.goto("/");
  await page.getByRole("heading", { name: "Sign in" }).waitFor();
  return { home, page };
}

/** Enter answers the question that comes before the first sign-in. */
export async function agree(page: Page) {
  const answer = page.getByRole("button", { name: "Agree and continue" });
  // It rests until its question can have been seen.
  await page.getByRole("button", { name: "Agree and continue", disabled: false }).waitFor();
  await page.keyboard.press("Enter");
  await answer.waitFor({ state: "hidden" });
}

export const inWorkspace = (page: Page) => page.waitForURL(/#\/workspace\/chat$/);

export async function signOut(page: Page) {
  await page.getByRole("button", { name: "Robin Vale" }).click();
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await page.getByRole("button", { name: "Sign out" }).click();
  await page.getByRole("heading", { name: "Sign in" }).waitFor();
}
