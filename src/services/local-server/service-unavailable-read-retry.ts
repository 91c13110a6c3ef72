import { isRead, type LocalHttpResult } from "#shared/local-http.ts";
import { pause } from "#src/utils/pause.ts";
import { SessionBoundaryError } from "#src/utils/session/index.ts";
import { timeBudget } from "#src/utils/time-budget.ts";

const BACKOFF_MS = [250, 750, 1500];
const JITTER_MS = 150;

export type UnavailableRead = {
  /** For all attempts and waits together. */
  timeoutMs: number;
  attempt: (remainingMs: number) => Promise<LocalHttpResult>;
  retry?: boolean | undefined;
  authenticated?: boolean | undefined;
  method: string;
  isCurrent: () => boolean;
  signal?: AbortSignal | undefined;
};

/**
 * A device that starts or is busy answers 503 for a moment. Reads wait that out; a write that was answered 503 may
 * have run.
 */
export async function retryUnavailableRead(read: UnavailableRead): Promise<LocalHttpResult> {
  const timeLeft = timeBudget(read.timeoutMs);
  let result = await read.attempt(read.timeoutMs);
  if (!read.authenticated || read.retry === false || !isRead(read.method)) return result;
  for (const backoff of BACKOFF_MS) {
    if (!result.ok || result.status !== 503) break;
    requireCurrent(read);
    const delay = backoff + Math.floor(Math.random() * JITTER_MS);
    if (delay >= timeLeft()) break;
    await pause(delay, read.signal).finally(() => requireCurrent(read));
    result = await read.attempt(timeLeft());
  }
  return result;
}

function requireCurrent({ isCurrent }: UnavailableRead): void {
  if (!isCurrent()) throw new SessionBoundaryError();
}

/** The delay that a "Retry-After" header asks for: seconds, or an HTTP date. Undefined for anything else. */
export function parseRetryAfter(value: string | undefined, nowMs: number): number | undefined {
  const text = value?.trim();
  if (!text || !Number.isSafeInteger(nowMs)) return undefined;
  if (/^\d+$/.test(text)) {
    const delay = Number(text) * 1000;
    return Number.isSafeInteger(delay) && Number.isSafeInteger(nowMs + delay) ? delay : undefined;
  }
  if (!/^[a-z]{3,9}[, ]/i.test(text)) return undefined;
  const date = Date.parse(text);
  return Number.isNaN(date) ? undefined : Math.max(0, date - nowMs);
}
