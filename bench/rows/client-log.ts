import { TestClient } from "#sim/device/test-client.ts";
import { openBrowser, servePage } from "../browser.ts";
import type { Row } from "../row.ts";

declare const connect: (sn: string, address: string) => void;
declare const ask: (count: number, logs: boolean) => Promise<number>;

export default {
  name: "1,000 requests to the device, each noted in the log",
  unit: "ms",
  reference: "the same without the log",
  goal: { ratio: 1.1 },
  rounds: 5,
  async prepare(scope) {
    const home = await TestClient.start({});
    scope.add(() => void home.close());
    const page = await (await openBrowser(scope)).newPage();
    await page.goto(await servePage(scope, "log"));
    await page.waitForFunction(() => "connect" in globalThis);
    const { sn, host, port } = home.device;
    await page.evaluate(([sn, address]) => connect(sn, address), [sn, `http://${host}:${port}`] as const);
    const asked = (logs: boolean) => () => page.evaluate((logs) => ask(1000, logs), logs);
    return { ours: asked(true), reference: asked(false) };
  },
} satisfies Row;
