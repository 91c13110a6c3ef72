import { fileURLToPath } from "node:url";
import type { Browser } from "playwright-core";
import type { Scope } from "#shared/scope.ts";
import { serveComponentPage } from "#test/support/component-page.ts";
import { openBrowser } from "../browser.ts";
import { longReply } from "./long-reply.ts";

export const PIECE = 100;
const LENGTH = 60_000;

export type Streamed = {
  /** Milliseconds of the processor for the whole reply, which a busy computer leaves as they are. */
  total: number;
  /** Milliseconds until each piece was laid out. */
  pieces: number[];
};

/** Builds the page of ours or of a reference; what comes back streams a reply into it, each time in a fresh profile. */
export async function replyPage(scope: Scope, script: string): Promise<(length?: number) => Promise<Streamed>> {
  // Each frame comes as soon as it is drawn, so that nothing but work takes time.
  const browser = await openBrowser(scope, "--disable-frame-rate-limit", "--disable-gpu-vsync");
  const address = await serveComponentPage(fileURLToPath(new URL(`../${script}`, import.meta.url)), scope);
  return (length = LENGTH) => streamReply(browser, address, length);
}

/** Streams the reply piece by piece, each in a frame of its own. */
async function streamReply(browser: Browser, address: string, length: number): Promise<Streamed> {
  const profile = await browser.newContext({ viewport: { width: 1280, height: 800 } });
  try {
    const page = await profile.newPage();
    await page.goto(address);
    const metrics = await profile.newCDPSession(page);
    await metrics.send("Performance.enable");
    const work = async () => {
      const { metrics: values } = await metrics.send("Performance.getMetrics");
      return 1000 * (values.find(({ name }) => name === "ProcessTime")?.value ?? Number.NaN);
    };
    const stream = async ({ text, piece }: { text: string; piece: number }) => {
      const { draw } = globalThis as unknown as { draw: (text: string) => void };
      const times: number[] = [];
      for (let end = piece; end <= text.length; end += piece) {
        const begun = performance.now();
        draw(text.slice(0, end));
        document.body.getBoundingClientRect();
        times.push(performance.now() - begun);
        await new Promise(requestAnimationFrame);
      }
      return times;
    };
    // Once to load what comes on demand.
    await page.evaluate(stream, { text: longReply(3000), piece: PIECE });
    const before = await work();
    const pieces = await page.evaluate(stream, { text: longReply(length), piece: PIECE });
    return { total: (await work()) - before, pieces };
  } finally {
    await profile.close();
  }
}

/** Streams once more at each call, and answers the best time of each piece so far: the others only met a busy computer. */
export async function quickestPieces(scope: Scope): Promise<() => Promise<number[]>> {
  const stream = await replyPage(scope, "replies/ours.tsx");
  let quickest: number[] | undefined;
  return async () => {
    const { pieces } = await stream();
    quickest = pieces.map((time, at) => Math.min(time, quickest?.[at] ?? time));
    return quickest;
  };
}
