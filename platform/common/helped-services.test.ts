import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { until } from "#test/support/until.ts";
import type { Elsewhere } from "./elsewhere.ts";
import { type HeldCalls, type HeldEvents, HelpingProcess, helpedShortcuts } from "./helped-services.ts";

/** Claims every key, and ends when one is released. */
const HELPER = `process.on("message", ({ id, name }) => {
  if (name === "releaseKey") process.exit(1);
  process.send({ id, value: true });
});
process.on("disconnect", () => process.exit());`;

test("keys survive their process as often as it was sound, and a broken one isn't started for ever", async () => {
  vi.useFakeTimers({ toFake: ["performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const folder = temporaryFolder();
  writeFileSync(join(folder, "helper.worker.js"), HELPER);
  const logged: string[] = [];
  const helping = new HelpingProcess(folder, "helper", (_, message) => logged.push(message));
  const begun: Elsewhere<HeldCalls, HeldEvents>[] = [];
  helping.onBegun((helper) => begun.push(helper));
  onTestFinished(() => begun.at(-1)?.end());
  await helpedShortcuts(helping).register("Control+K", () => {});
  const dies = () =>
    begun
      .at(-1)!
      .ask("releaseKey", 1)
      .catch(() => {});

  for (let day = 1; day <= 2; day++) {
    vi.advanceTimersByTime(86_400_000);
    await dies();
    await until(() => begun.length === day + 1);
  }
  expect(logged).toHaveLength(2);
  for (const starts of [4, 5]) {
    await dies();
    await until(() => begun.length === starts);
  }
  await dies();
  await until(() => logged.length === 3);
  expect(logged.at(-1)).toContain("for good");
});
