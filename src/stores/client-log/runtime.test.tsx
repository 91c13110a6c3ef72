import { expect, onTestFinished, test, vi } from "vitest";
import { captureClientLogScope, recordCapturedClientLog } from "#src/services/client-log/index.ts";
import type { ClientLogSnapshot } from "#src/services/client-log/record.ts";
import { setAnalysisPlan } from "#src/services/local-server/diagnostics.ts";
import * as download from "#src/utils/offer-download.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { until } from "#test/support/until.ts";
import { useConnectionStore } from "../connection/index.ts";
import { exportClientLogs, startClientLogRuntime } from "./runtime.ts";

const PLAN = "GET /api/v1/diagnostics/analysis-plan 200";

test("the log goes to the device only with consent, and a saved file holds the same", async () => {
  const { device, asked } = await connectedPage();
  const client = useConnectionStore.getState().result!.client;
  onTestFinished(startClientLogRuntime(true));
  const note = (duration_ms: number) =>
    recordCapturedClientLog(captureClientLogScope(), "info", "http", "request.completed", { duration_ms });
  const looks = () => document.dispatchEvent(new Event("visibilitychange"));
  const plansRead = () => asked().filter((line) => line === PLAN).length;

  await setAnalysisPlan(client, false);
  note(98_765);
  looks();
  await until(() => plansRead() === 1);
  // The next look begins only when the first has ended.
  await until(() => (looks(), plansRead() > 1));
  expect(device.logs.clients.size).toBe(0);

  await setAnalysisPlan(client, true);
  await until(() => (looks(), device.logs.clients.size === 1));
  const save = vi.spyOn(download, "offerDownload").mockReturnValue(true);
  onTestFinished(() => save.mockRestore());
  await exportClientLogs(device.sn);
  const saved = JSON.parse(await save.mock.lastCall![0].text()) as ClientLogSnapshot;
  // On a busy computer other tests of this process may still write into the log.
  const [sent, ...others] = [...device.logs.clients.values()] as ClientLogSnapshot[];
  expect([sent, others]).toEqual([{ ...saved, captured_at: expect.any(String), entries: expect.any(Array) }, []]);
  expect(saved.entries).toEqual(expect.arrayContaining(sent!.entries));
  expect(sent!.entries.filter(({ data }) => data?.["duration_ms"] === 98_765)).toHaveLength(1);
});
