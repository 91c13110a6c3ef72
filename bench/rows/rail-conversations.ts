import { fileURLToPath } from "node:url";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { build } from "vite";
import { openBrowser, serveFolder } from "../browser.ts";
import type { Row } from "../row.ts";

declare const openRail: (count: number) => number;

export default {
  name: "5,000 conversations in the rail",
  unit: "ms",
  reference: "50 conversations",
  goal: { ratio: 1.5 },
  rounds: 20,
  async prepare(scope) {
    await build({
      configFile: false,
      root: fileURLToPath(new URL("../rail", import.meta.url)),
      base: "./",
      logLevel: "warn",
      plugins: [react(), tailwindcss()],
      build: { outDir: "../../out/bench-rail", emptyOutDir: true, target: "chrome120", chunkSizeWarningLimit: 5000 },
    });
    const browser = await openBrowser(scope);
    const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
    await page.goto(`${await serveFolder(scope, "out/bench-rail")}/`);
    await page.waitForSelector("[data-conversation-list-scroll]");
    const open = (count: number) => () => page.evaluate((n) => openRail(n), count);
    return { ours: open(5000), reference: open(50) };
  },
} satisfies Row;
