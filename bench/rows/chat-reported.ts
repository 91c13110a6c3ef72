import { fileURLToPath } from "node:url";
import type { Page } from "playwright-core";
import { serveComponentPage } from "#test/support/component-page.ts";
import { openBrowser } from "../browser.ts";
import type { Row } from "../row.ts";

declare const stream: (turnId: string, seconds: number) => Promise<number>;

const SECONDS = 3;

/** The page object of an application whose user agrees, or doesn't. */
function beginPage(isOn: boolean): void {
  const snapshot = { active: isOn, epoch: isOn ? 1 : null, revision: 1 };
  const consent = { enabled: isOn, revision: 1 };
  const given = () => () => {};
  Object.assign(globalThis, {
    desktop: {
      performanceMetrics: { get: async () => snapshot, onChanged: given, record: () => {} },
      crashReports: { consent: async () => consent, onConsentChanged: given, onAsked: given, report: () => {} },
    },
    isReported: isOn,
  });
}

async function open(address: string, page: Page, isOn: boolean) {
  await page.addInitScript(beginPage, isOn);
  await page.goto(address);
  await page.locator("[data-chat-message-row]").last().waitFor();
  const inspector = await page.context().newCDPSession(page);
  await inspector.send("Performance.enable", { timeDomain: "threadTicks" });
  const worked = async () => {
    const { metrics } = await inspector.send("Performance.getMetrics");
    return (metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN) * 1000;
  };
  let turns = 0;
  return async () => {
    const before = await worked();
    await page.evaluate(([turn, seconds]) => stream(turn, seconds), [`new-${turns++}`, SECONDS] as const);
    return ((await worked()) - before) / SECONDS;
  };
}

export default {
  name: "A chat that streams with reports and figures switched on: work of the page for each second",
  unit: "ms",
  goal: { ratio: 1.1 },
  rounds: 5,
  reference: "the same with nothing",
  async prepare(scope) {
    const browser = await openBrowser(scope);
    const script = fileURLToPath(new URL("../chat/streaming.tsx", import.meta.url));
    const address = await serveComponentPage(script, scope);
    return {
      ours: await open(address, await browser.newPage(), true),
      reference: await open(address, await browser.newPage(), false),
    };
  },
} satisfies Row;
