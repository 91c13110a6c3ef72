import { isRecord } from "#shared/readers.ts";
import type { Envelope } from "#src/utils/qcap/index.ts";
import { AuthProxyError } from "../auth-proxy-error.ts";

/** How the account page tells that the ways to prove oneself couldn't be loaded. */
export type PasswordMethodFailure =
  | { kind: "rate-limited"; retryAt: number }
  | { kind: "temporary" | "auth-required" | "unavailable" | "network" };

const RATE_LIMIT_REASONS = new Set(["RATE_LIMIT_EXCEEDED", "RATE_LIMITED_IP", "rate_limited"]);
const AUTH_REQUIRED = new Set(["ACCOUNT_DEACTIVATED", "SUBJECT_MISMATCH", "subject_mismatch"]);
const DEFAULT_RETRY_DELAY_MS = 60_000;
const MAX_RETRY_DELAY_MS = 10 * 60_000;

export function classifyPasswordMethodFailure(error: unknown, now = Date.now()): PasswordMethodFailure {
  const levels = levelsOf(error);
  const first = (name: string) => levels.map((level) => level[name]).find((value) => value !== undefined);
  const words = [first("reason"), levels[0]?.["code"] ?? levels[1]?.["code"] ?? levels[1]?.["error"]].map(String);
  const status = levels[0]?.["status"] ?? levels[1]?.["status"];
  const says = (known: Set<string>) => words.some((word) => known.has(word));

  if (status === 429 || says(RATE_LIMIT_REASONS)) {
    const wait = retryDelay(levels[0]?.["retryAt"], first("meta"), now);
    return { kind: "rate-limited", retryAt: now + Math.min(wait, MAX_RETRY_DELAY_MS) };
  }
  if (words.some((word) => word.startsWith("QCAP_"))) return { kind: "temporary" };
  if (status === 401 || says(AUTH_REQUIRED)) return { kind: "auth-required" };
  if (words.includes("NO_VERIFICATION_METHOD")) return { kind: "unavailable" };
  const isNetwork = error instanceof Error && ["TypeError", "AbortError", "TimeoutError"].includes(error.name);
  return { kind: isNetwork ? "network" : "temporary" };
}

/** The failure itself, its `data`, and the `data` in there. */
function levelsOf(error: unknown): Record<string, unknown>[] {
  const levels: Record<string, unknown>[] = [];
  for (let level = error; isRecord(level) && levels.length < 3; level = level["data"]) levels.push(level);
  return levels;
}

function retryDelay(retryAt: unknown, meta: unknown, now: number): number {
  if (typeof retryAt === "number") return retryAt - now;
  const { retry_after: seconds, retry_after_ms: milliseconds } = isRecord(meta) ? meta : {};
  if (typeof seconds === "number") return seconds * 1000;
  return typeof milliseconds === "number" ? milliseconds : DEFAULT_RETRY_DELAY_MS;
}

/** The remembered refusal, for everyone who asks before `retryAt`. */
export function passwordMethodRateLimitError(retryAt: number, source: unknown): AuthProxyError {
  const known = source instanceof AuthProxyError ? (source as Envelope) : undefined;
  const error = new AuthProxyError(429, known ?? { code: "rate_limited", reason: "RATE_LIMIT_EXCEEDED" });
  error.retryAt = retryAt;
  return error;
}
