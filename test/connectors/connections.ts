import type { Page } from "playwright-core";
import { chatPage } from "../support/chat-page.ts";

export const BASE = "/agent/v1/api/connectors";

/** Shows the page over whatever the user sees. */
export async function openConnections(page: Page, extra = ""): Promise<void> {
  await page.getByRole("button", { name: "Skills and connections" }).waitFor();
  await page.evaluate((more) => void (location.hash += `?settings=connectors${more}`), extra);
}

/** The settings' page over a chat, in a browser with the user signed in. */
export async function connectionsPage(extra = "") {
  const opened = await chatPage({});
  const { page, home } = opened;
  await openConnections(page, extra);
  const cloud = home.clouds.Global;
  /** The row of a service or of an account. */
  const row = (text: string) => page.locator("[data-service]", { hasText: text }).locator("xpath=../..");
  return { ...opened, cloud, row };
}

/** Presses a button that opens a window, and answers that. */
export async function pressed(page: Page, name: string | RegExp): Promise<Page> {
  const [popup] = await Promise.all([page.waitForEvent("popup"), page.getByRole("button", { name }).click()]);
  return popup;
}
