import { TestClient } from "#sim/device/test-client.ts";
import { openBrowser, servePage } from "../browser.ts";
import type { Row } from "../row.ts";

declare const connect: (sn: string, address: string, token: string) => void;
declare const openHistory: (id: string) => Promise<number>;

const [long, short] = ["morvane:u1:main:long", "morvane:u1:main:short"];
const session = (id: string, messages: number) => ({ agent: "main", id, title: id, filler: messages / 2 });

export default {
  name: "A conversation of 10,000 messages opens at its newest",
  unit: "ms",
  reference: "100 messages",
  goal: { ratio: 1.2 },
  rounds: 30,
  async prepare(scope) {
    const sessions = [session(long, 10_000), session(short, 100)];
    const home = await TestClient.start({ scenario: { name: "long", sessions, turns: [] } });
    scope.add(() => void home.close());
    const page = await (await openBrowser(scope)).newPage();
    await page.goto(await servePage(scope, "history"));
    await page.waitForFunction(() => "openHistory" in globalThis);
    const { sn, host, port } = home.device;
    const given = [sn, `http://${host}:${port}`, home.token] as const;
    await page.evaluate(([sn, address, token]) => connect(sn, address, token), given);
    const open = (id: string) => () => page.evaluate((id) => openHistory(id), id);
    return { ours: open(long), reference: open(short) };
  },
} satisfies Row;
