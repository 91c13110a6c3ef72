import { onTestFinished } from "vitest";
import { gatewaySettings } from "#shared/cloud-addresses.ts";
import { startCloud, type CloudOptions } from "#sim/cloud/start.ts";
import { newWorld } from "#sim/world.ts";
import { hostForTest } from "./host.ts";

const demo = { identifier: "demo@example.com", password: "tolv-demo-1", devices: ["MVT1"] };

/** A simulated cloud, and a window of the application for the code under test. Both end with the test. */
export async function cloudForTest(options: Partial<CloudOptions> = {}) {
  const world = newWorld(() => Date.now());
  const cloud = await startCloud({ region: "Global", world, accounts: [demo], ...options });
  globalThis.desktop = await hostForTest({ settings: gatewaySettings({ CN: "", Global: cloud.url }) }).open();
  onTestFinished(async () => {
    globalThis.desktop = undefined;
    await cloud.close();
  });
  return {
    cloud,
    world,
    /** The requests so far: method, path and why one was refused. */
    asked: () => world.journal.entries.map(({ method, path, reason = "" }) => `${method} ${path} ${reason}`.trim()),
  };
}

/** Changes the data of the cloud's answers before the application sees them. Those about money are nothing but data. */
export function cloudAnswersWith(change: (path: string, data: unknown) => unknown): void {
  const { netFetch } = globalThis.desktop ?? {};
  globalThis.desktop = {
    ...globalThis.desktop,
    netFetch: async (request) => {
      const answer = await netFetch!(request);
      const said = JSON.parse(answer.body) as { data?: unknown };
      const path = new URL(request.url).pathname;
      const changed = "data" in said ? { ...said, data: change(path, said.data) } : change(path, said);
      return { ...answer, body: JSON.stringify(changed ?? {}) };
    },
  };
}
