import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startApplication } from "./support/application.ts";
import { updateServerForTest } from "./support/update-server.ts";
import { zipOf } from "#sim/zip.ts";
import { temporaryFolder } from "./support/temporary-folder.ts";

/** A build takes less. */
const BUILD_MS = 180_000;

test("the application shows newer pages from its second start on, also after it was killed", async () => {
  const server = await updateServerForTest();
  const settings = { MORVANE_PAGE_UPDATE_SERVERS: server.address, MORVANE_PAGE_UPDATE_KEYS: server.key };
  // Earlier builds leave their scripts there, with the days more than a bundle may hold.
  const built = statSync("out/pages/index.html").mtimeMs;
  const isOfThisBuild = (name: string) =>
    !name.startsWith(join("out/pages", "assets")) ||
    (!name.endsWith(".map") && statSync(name).mtimeMs > built - BUILD_MS);
  const names = readdirSync("out/pages", { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter(isOfThisBuild);
  const files = names.map((name) => {
    const content = readFileSync(name);
    const isEntry = name === join("out/pages", "index.html");
    return {
      name: name.slice("out/pages/".length),
      content: isEntry ? content.toString().replace("<body>", '<body data-newer="yes">') : content,
    };
  });
  server.offer("9.0.0", zipOf(files));

  const folder = temporaryFolder();
  const state = () => JSON.parse(readFileSync(join(folder, "pages/state.json"), "utf8")) as unknown;
  const first = await startApplication(folder, settings);
  const pending = await (
    await first.page()
  ).evaluate(async () => {
    const { desktop } = globalThis;
    const ready = new Promise((resolve) => desktop?.onPendingRendererUpdateChanged?.(resolve));
    const now = await desktop?.getPendingRendererUpdate?.();
    return now?.pending ? now : ready;
  });
  expect(pending).toEqual({ pending: true, version: "9.0.0" });
  process.kill(first.pid, "SIGKILL");
  await first.ended;

  const second = await startApplication(folder, settings);
  const page = await second.page();
  expect(await page.evaluate(() => document.body.dataset["newer"])).toBe("yes");
  expect(await page.evaluate(() => globalThis.desktop?.getRendererInfo?.())).toMatchObject({ current: "9.0.0" });
  await expect.poll(state).toMatchObject({ good: "9.0.0", silentStarts: {} });
});
