import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Row } from "../row.ts";
import { openWorkspace } from "../signed-in.ts";

declare const pauses: { longest: number };

/** A message takes eight files. */
const LOTS = [8, 8, 4];

export default {
  name: "Longest pause of the page while 20 pictures of 12 megapixels are attached",
  unit: "ms",
  goal: { value: 50 },
  rounds: 3,
  async prepare(scope) {
    const page = await openWorkspace(scope);
    const picture = await page.evaluate(async () => {
      const canvas = new OffscreenCanvas(4000, 3000);
      const context = canvas.getContext("2d")!;
      for (let at = 0; at < 60_000; at++) {
        context.fillStyle = `hsl(${at % 360} ${at % 100}% ${at % 90}%)`;
        context.fillRect((at * 7919) % 4000, (at * 104_729) % 3000, 40, 30);
      }
      const bytes = await (await canvas.convertToBlob({ type: "image/jpeg", quality: 0.9 })).arrayBuffer();
      return Array.from(new Uint8Array(bytes));
    });
    const folder = mkdtempSync(join(tmpdir(), "pictures-"));
    scope.add(() => rmSync(folder, { recursive: true, force: true }));
    const files = Array.from({ length: Math.max(...LOTS) }, (_, at) => join(folder, `Lake ${at}.jpg`));
    for (const file of files) writeFileSync(file, Buffer.from(picture));
    await page.evaluate(() => {
      Object.assign(globalThis, { pauses: { longest: 0 } });
      // Hears of work that takes more than 50 ms; anything shorter counts as none.
      new PerformanceObserver((list) => {
        for (const { duration } of list.getEntries()) pauses.longest = Math.max(pauses.longest, duration);
      }).observe({ type: "longtask" });
    });

    let sent = 0;
    async function attach(count: number): Promise<number> {
      const text = `Lot ${sent++} of pictures`;
      await page.evaluate(() => (pauses.longest = 0));
      const chooser = page.waitForEvent("filechooser");
      await page.getByRole("button", { name: "Attach files" }).click();
      await (await chooser).setFiles(files.slice(0, count));
      const list = page.getByRole("list", { name: "Files for this message" });
      await list
        .getByRole("listitem")
        .nth(count - 1)
        .waitFor();
      // Something turns on each of them until it has arrived on the device.
      await page.waitForFunction(() => !document.querySelector("ul .motion-turn"));
      const longest = await page.evaluate(() => pauses.longest);
      await page.locator("[data-chat-composer]").fill(text);
      await page.keyboard.press("Enter");
      await page.getByText(`You said: ${text}`).waitFor();
      return longest;
    }
    return {
      async ours() {
        let longest = 0;
        for (const count of LOTS) longest = Math.max(longest, await attach(count));
        return longest;
      },
    };
  },
} satisfies Row;
