import { fileURLToPath } from "node:url";
import type { Browser, Page } from "playwright-core";
import type { Scope } from "#shared/scope.ts";
import { serveComponentPage } from "#test/support/component-page.ts";

/** A page that draws the same conversation with ours or with another list. */
export async function conversationPage(scope: Scope, browser: Browser, script: string): Promise<Page> {
  const page = await browser.newPage({ viewport: { width: 900, height: 800 } });
  await page.goto(await serveComponentPage(fileURLToPath(new URL(script, import.meta.url)), scope));
  await page.waitForFunction(() => "openList" in globalThis);
  return page;
}
