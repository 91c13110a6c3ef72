import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { startHome } from "#sim/home.ts";
import { launchApplication } from "#test/support/launch-application.ts";
import { signIn } from "#test/support/sign-in.ts";
import { build } from "#tools/build.ts";
import { openBrowser } from "../browser.ts";
import { firstProcessOf, workBelow } from "../processor.ts";
import type { Row } from "../row.ts";

const SECONDS = 40;
/** Until a page takes its user for away, and what a start leaves to do is done. */
const LEFT_ALONE_MS = 130_000;

async function workEachSecond(pid: number): Promise<number> {
  const before = workBelow(pid);
  await pause(SECONDS * 1000);
  return (workBelow(pid) - before) / SECONDS;
}

export default {
  name: "Signed in and left alone, in sight or minimised: work for each second",
  unit: "ms",
  reference: "a browser with an empty page",
  goal: { value: 12 },
  rounds: 1,
  isWarm: true,
  async prepare(scope) {
    if (process.platform !== "linux") throw new Error("This row needs Linux");
    await build();
    const folder = mkdtempSync(join(tmpdir(), "bench-rest-"));
    scope.add(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
    const home = await startHome();
    scope.add(() => void home.close());
    const { pid, pages, end } = await launchApplication(folder, home.settings);
    scope.add(() => void end());
    const page = pages().find((one) => one.url().includes("/index.html"));
    if (!page) throw new Error("the main window shows no page");
    await signIn(page);
    const bare = await openBrowser(scope);
    await bare.newPage();
    const barePid = await firstProcessOf(bare);
    return {
      ours: async () => {
        await pause(LEFT_ALONE_MS);
        const inSight = await workEachSecond(pid);
        await page.evaluate(() => globalThis.desktop?.window?.minimize?.());
        return Math.max(inSight, await workEachSecond(pid));
      },
      reference: () => workEachSecond(barePid),
    };
  },
} satisfies Row;
