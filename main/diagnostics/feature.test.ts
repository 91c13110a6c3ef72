import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { hostForTest } from "#test/support/host.ts";
import { homeForTest } from "#test/support/simulated-home.ts";
import { captureMainOperationalFailure } from "./failures.ts";
import { recordMainDiagnosticAction } from "./recent-actions.ts";

const robin = { accountId: "robin", edition: "global", accountRegion: "global" } as const;

test("what nobody has handled in the host is reported once, with how the application stands and no word of it", async () => {
  const home = await homeForTest();
  const { crashReports } = home.clouds.Global;
  // Whoever else listens in this process would take it for a crash of its own.
  const others = process.listeners("uncaughtExceptionMonitor");
  const { open } = hostForTest({ settings: home.settings });
  const page = await open();
  const fail = () => {
    const own = process.listeners("uncaughtExceptionMonitor").filter((listener) => !others.includes(listener));
    for (const hear of [...own, ...own]) hear(new TypeError("can't read Dear Anna"), "uncaughtException");
  };
  fail();
  await page.crashReports?.setConsent?.(true, robin);
  recordMainDiagnosticAction("task.enqueue", { type: "upload", title: "Dear Anna" });
  fail();
  captureMainOperationalFailure({ operation: "renderer_ota", stage: "verify", reason: "hash_mismatch" });
  await expect.poll(() => crashReports).toHaveLength(2);
  // They are sent side by side, and either may arrive first.
  const crash = crashReports.find(({ event }) => event["level"] === "fatal");
  const failure = crashReports.find((one) => one !== crash);
  expect(crash?.event).toMatchObject({
    level: "fatal",
    user: { id: "robin" },
    exception: { values: [{ type: "TypeError", value: "can't read …" }] },
    contexts: {
      desktop_window: { count: 1 },
      desktop_task_center: { running_count: 0 },
      desktop_update: { phase: expect.any(String) as string },
      desktop_performance: { available: true, epoch: 1 },
      desktop_recent_actions: expect.objectContaining({ action_0: expect.any(String) as string }) as object,
    },
  });
  expect(failure?.event["message"]).toBe("Operational failure: renderer_ota.hash_mismatch");
  expect(JSON.stringify(crashReports)).not.toContain("Anna");

  // A collection that is away changes nothing.
  const away = hostForTest({ settings: { ...home.settings, MORVANE_CRASH_ENDPOINT: "http://127.0.0.1:9/" } });
  const other = await away.open();
  expect(await other.crashReports?.setConsent?.(true, robin)).toEqual({ enabled: true, revision: 1 });
  fail();
  expect(away.logged.filter((line) => line.startsWith("error"))).toEqual([]);
});

test("a report that is under way goes no further once the user has taken back their consent", async () => {
  const arrived = Promise.withResolvers<void>();
  const ended = Promise.withResolvers<void>();
  const server = createServer((request) => {
    request.socket.on("close", () => ended.resolve());
    arrived.resolve();
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
  });
  const MORVANE_CRASH_ENDPOINT = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const page = await hostForTest({ settings: { MORVANE_CRASH_ENDPOINT } }).open();
  await page.crashReports?.setConsent?.(true, robin);
  captureMainOperationalFailure({ operation: "renderer_ota", stage: "verify", reason: "download_failed" });
  await arrived.promise;
  await page.crashReports?.setConsent?.(false, robin);
  const withdrawn = performance.now();
  await ended.promise;
  // Ten seconds later it would have been given up in any case.
  expect(performance.now() - withdrawn).toBeLessThan(9000);
});
