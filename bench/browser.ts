import { fileURLToPath } from "node:url";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { type Browser, chromium } from "playwright-core";
import { build } from "vite";
import { findBrowser } from "#platform/find-browser.ts";
import type { Scope } from "#shared/scope.ts";
import { servePages } from "#sim/pages.ts";

const nowhere = { CN: "http://127.0.0.1:9", Global: "http://127.0.0.1:9" };

/** Serves a folder of this repository on loopback, the same way for ours and for a reference. */
export async function serveFolder(scope: Scope, folder: string): Promise<string> {
  const server = await servePages(fileURLToPath(new URL(`../${folder}`, import.meta.url)), 0, nowhere);
  scope.add(() => void server.close());
  return server.url;
}

/** Builds a page that stands in a folder here, and serves it. */
export async function servePage(scope: Scope, name: string): Promise<string> {
  await build({
    configFile: false,
    root: fileURLToPath(new URL(name, import.meta.url)),
    base: "./",
    logLevel: "warn",
    plugins: [react(), tailwindcss()],
    build: {
      outDir: `../../out/bench-${name}`,
      emptyOutDir: true,
      target: "chrome120",
      chunkSizeWarningLimit: 5000,
    },
  });
  return `${await serveFolder(scope, `out/bench-${name}`)}/`;
}

export async function openBrowser(scope: Scope, ...flags: string[]): Promise<Browser> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error("This row needs Chromium, Chrome or Edge");
  const browser = await chromium.launch({ executablePath, args: ["--no-sandbox", ...flags] });
  scope.add(() => void browser.close());
  return browser;
}

/** Milliseconds from navigation until something that matches is painted, in a fresh profile. */
export async function timeToShow(browser: Browser, address: string, selector: string): Promise<number> {
  const profile = await browser.newContext({ viewport: { width: 1280, height: 800 } });
  try {
    const page = await profile.newPage();
    await page.addInitScript((wanted) => {
      const look = () => {
        if (document.querySelector(wanted)) requestAnimationFrame(() => performance.mark("shown"));
        else requestAnimationFrame(look);
      };
      look();
    }, selector);
    await page.goto(address, { waitUntil: "commit" });
    const shown = await page.waitForFunction(() => performance.getEntriesByName("shown")[0]?.startTime);
    return (await shown.jsonValue()) ?? Number.NaN;
  } finally {
    await profile.close();
  }
}
