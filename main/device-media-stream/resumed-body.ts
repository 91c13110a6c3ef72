import type { IncomingMessage } from "node:http";
import { setTimeout as after } from "node:timers/promises";
import { continues, type ResumePlan } from "./resume-plan.ts";

type Resume = {
  /** Undefined for a response that can't be continued. */
  plan: ResumePlan | undefined;
  /** Opens the bytes from `at` to the plan's end. */
  reopen: (at: number, plan: ResumePlan, budgetMs: number) => Promise<IncomingMessage>;
  /** How long a broken response may take until its next byte. */
  resumeBudgetMs: number;
  /** The longest silence while somebody waits for the next bytes. */
  idleTimeoutMs: number;
  onLife: () => void;
};

const RETRY_MS = 500;

/**
 * The bytes of a response. When it breaks off, the rest comes from another one; the reader notices nothing. If that
 * can't be, or the file isn't provably the same, the stream fails, so that nobody takes a part for the whole.
 */
export async function* resumedBody(
  first: IncomingMessage,
  { plan, reopen, resumeBudgetMs, idleTimeoutMs, onLife }: Resume,
): AsyncGenerator<Uint8Array<ArrayBuffer>> {
  let upstream = first;
  let at = plan?.start ?? 0;
  let begunAt = at;
  let lastByte = Date.now();
  for (;;) {
    try {
      for await (const chunk of unlessSilent(upstream, idleTimeoutMs)) {
        onLife();
        at += chunk.length;
        yield chunk;
        lastByte = Date.now();
      }
      return;
    } catch (error) {
      if (!plan) throw error;
      if (at > plan.end) return;
      if (at === begunAt) await after(RETRY_MS);
    }
    begunAt = at;
    upstream = await untilContinued(plan, at, lastByte + resumeBudgetMs, reopen);
  }
}

/** A device that starts its services again answers with errors for a while; any other answer than the rest is final. */
async function untilContinued(
  plan: ResumePlan,
  at: number,
  deadline: number,
  reopen: Resume["reopen"],
): Promise<IncomingMessage> {
  for (;;) {
    const left = deadline - Date.now();
    if (left <= 0) throw new Error("The device doesn't send the rest");
    const upstream = await reopen(at, plan, left);
    if (continues(plan, at, upstream)) return upstream;
    upstream.destroy();
    if ((upstream.statusCode ?? 0) < 500) throw new Error("The file on the device has changed");
    await after(RETRY_MS);
  }
}

/** Fails when the response says nothing for too long; the time during which nobody reads doesn't count. */
async function* unlessSilent(upstream: IncomingMessage, idleTimeoutMs: number): AsyncGenerator<Buffer<ArrayBuffer>> {
  let waiting = true;
  const timer = setTimeout(() => {
    if (waiting) upstream.destroy(new Error("The device fell silent"));
  }, idleTimeoutMs);
  try {
    for await (const chunk of upstream as AsyncIterable<Buffer<ArrayBuffer>>) {
      waiting = false;
      yield chunk;
      waiting = true;
      timer.refresh();
    }
  } finally {
    clearTimeout(timer);
  }
}
