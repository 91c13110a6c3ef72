import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startApplication } from "./support/application.ts";
import { updateServerForTest } from "./support/update-server.ts";
import { zipOf } from "#sim/zip.ts";
import { temporaryFolder } from "./support/temporary-folder.ts";

test("the application shows newer pages from its second start on, also after it was killed", async () => {
  const server = await updateServerForTest();
  const settings = { MORVANE_PAGE_UPDATE_SERVERS: server.address, MORVANE_PAGE_UPDATE_KEYS: server.key };
  const writtenAt = (name: string) => statSync(name).mtimeMs;
  // What earlier builds have left there belongs to no bundle, and makes it too large one day.
  const builtAt = writtenAt("out/pages/index.html") - 5 * 60_000;
  const names = readdirSync("out/pages", { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((name) => writtenAt(name) > builtAt);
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
