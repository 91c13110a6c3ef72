import { isRecord } from "#shared/readers.ts";
import type { ClientLogLevel } from "./index.ts";

export type ClientLogEntry = {
  timestamp: string;
  level: ClientLogLevel;
  category: string;
  event: string;
  data?: Record<string, string | number | boolean>;
};

const LEVELS: readonly string[] = ["debug", "info", "warn", "error"];
const MOST_KEYS = 16;
const NUMBERS = new Set(["duration_ms", "success", "status_code"]);
const WORDS = new Set(["method", "error_code", "request_id", "trace_id"]);

/** No dots and colons: they are in the names of hosts, in addresses and in tokens. */
const IDENTIFIER = /^[A-Za-z0-9][\w-]{0,127}$/;
/** What begins like a key, a password or an encoded record. */
const CREDENTIAL = /^(sk-|sk_|ghp_|gho_|ghu_|ghs_|ghr_|github_pat_|glpat-|bearer|basic|eyj)/i;

export const safeStringValue = (value: unknown): value is string =>
  typeof value === "string" && IDENTIFIER.test(value) && !CREDENTIAL.test(value);

/** Of all that is known about an event only figures, and the words of a few known fields. */
export function sanitizeClientLogData(data: unknown): ClientLogEntry["data"] {
  if (!isRecord(data)) return undefined;
  const kept = Object.entries(data).filter(([key, value]) =>
    NUMBERS.has(key) ? typeof value === "boolean" || Number.isFinite(value) : WORDS.has(key) && safeStringValue(value),
  );
  return kept.length ? (Object.fromEntries(kept.slice(0, MOST_KEYS)) as ClientLogEntry["data"]) : undefined;
}

const isStaticName = (value: unknown, longest: number): value is string =>
  typeof value === "string" && value.length <= longest && /^[a-z][\w.-]*$/i.test(value);

export function createClientLogEntry(
  level: unknown,
  category: unknown,
  event: unknown,
  data?: unknown,
  at = Date.now(),
): ClientLogEntry | undefined {
  if (!LEVELS.includes(level as string) || !isStaticName(category, 64) || !isStaticName(event, 96)) return undefined;
  if (!Number.isFinite(at)) return undefined;
  const kept = sanitizeClientLogData(data);
  return {
    timestamp: new Date(at).toISOString(),
    level: level as ClientLogLevel,
    category,
    event,
    ...(kept && { data: kept }),
  };
}
