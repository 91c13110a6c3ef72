import type { Page } from "playwright-core";
import { test } from "vitest";
import { openProfile } from "../support/pages.ts";
import { homeForTest } from "../support/simulated-home.ts";

const pages = "out/pages";

async function welcomePage() {
  const home = await homeForTest({ pages, port: 0 });
  const profile = await openProfile({ baseURL: home.ready.url ?? "" });
  const page = await profile.newPage();
  await page.goto("/");
  await page.getByRole("heading", { name: "Sign in" }).waitFor();
  return { home, page };
}

/** Enter answers the question that comes before the first sign-in. */
async function agree(page: Page) {
  const answer = page.getByRole("button", { name: "Agree and continue" });
  await answer.waitFor();
  await page.keyboard.press("Enter");
  await answer.waitFor({ state: "hidden" });
}
const inWorkspace = (page: Page) => page.waitForURL("**/#/workspace/chat");

test("a stranger gets into the workspace by code with the keyboard alone", async () => {
  const { page } = await welcomePage();
  await page.keyboard.type("demo@example.com");
  await page.keyboard.press("Enter");
  await agree(page);
  await page.getByRole("textbox", { name: "Code" }).waitFor();
  await page.keyboard.type("246810");
  await inWorkspace(page);
  await page.getByText("Robin Vale").waitFor();
});
