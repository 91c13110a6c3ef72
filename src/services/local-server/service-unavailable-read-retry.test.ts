import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { SessionBoundaryError } from "#src/utils/session/index.ts";
import { parseRetryAfter, retryUnavailableRead, type UnavailableRead } from "./service-unavailable-read-retry.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const busy = { ok: true, status: 503, headers: {}, body: "", elapsedMs: 0 } as const;

/** Every attempt takes 100 ms and finds the device busy. Answers the time that each had left. */
async function attempts(options: Partial<UnavailableRead>): Promise<number[]> {
  const left: number[] = [];
  const attempt = (remainingMs: number) => {
    left.push(remainingMs);
    return new Promise<typeof busy>((resolve) => setTimeout(resolve, 100, busy));
  };
  const read = retryUnavailableRead({
    timeoutMs: 10_000,
    authenticated: true,
    method: "GET",
    isCurrent: () => true,
    ...options,
    attempt,
  });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await read).toBe(busy);
  return left;
}

test("a busy device is asked four times, within the one deadline", async () => {
  vi.spyOn(Math, "random").mockReturnValue(0);
  expect(await attempts({})).toEqual([10_000, 9650, 8800, 7200]);
  expect(await attempts({ timeoutMs: 1200 })).toEqual([1200, 850]);
  for (const once of [{ method: "POST" }, { authenticated: false }, { retry: false }])
    expect(await attempts(once)).toHaveLength(1);
  vi.restoreAllMocks();
});

test("a wait ends with the session, and that is what is told", async () => {
  let isCurrent = true;
  const end = new AbortController();
  const read = retryUnavailableRead({
    timeoutMs: 10_000,
    authenticated: true,
    method: "GET",
    isCurrent: () => isCurrent,
    signal: end.signal,
    attempt: () => Promise.resolve(busy),
  });
  const outcome = expect(read).rejects.toBeInstanceOf(SessionBoundaryError);
  await vi.advanceTimersByTimeAsync(10);
  isCurrent = false;
  end.abort("device-switch");
  await outcome;
  expect(vi.getTimerCount()).toBe(0);
});

test("a device names the pause that it needs in seconds or by date", () => {
  const now = Date.parse("2026-12-01T08:00:00Z");
  const delays = ["5", " 0 ", "Tue, 01 Dec 2026 08:00:09 GMT", "Tue, 01 Dec 2026 07:00:00 GMT"];
  expect(delays.map((value) => parseRetryAfter(value, now))).toEqual([5000, 0, 9000, 0]);
  for (const value of [undefined, "", "-1", "5.5", "soon", "2026-12-01", "9".repeat(16)])
    expect(parseRetryAfter(value, now)).toBeUndefined();
});
