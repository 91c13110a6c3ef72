import { isRecord } from "../readers.ts";

/** A failure of something in the background: fixed words, and a few facts that can't be anybody's. */
export type OperationalFailure = {
  operation: string;
  stage: string;
  reason: string;
  details?: Readonly<Record<string, unknown>> | undefined;
};
export type SafeDetails = Record<string, number | boolean | string | null>;

const NAME = /^[a-z][a-z0-9_]{0,63}$/;
const SENSITIVE_KEY = /token|secret|passw|credential|cookie|phone|mail|path|url|address|content|text|title|person|user/;
const VALUE = /^[\w.+-]{1,64}$/;
/** Phone numbers, keys and tokens. */
const SENSITIVE_VALUE = /\d{7}|^eyJ|^(?:sk|pk|ghp|xox)[-_]|[A-Za-z\d]{24}/;

export const safeWord = (word: string): string => (NAME.test(word) ? word : "unknown");

/** The one rule for what may be told of a failure. It holds where one is raised, and again where it leaves. */
export function safeOperationalDetails(details: unknown): SafeDetails {
  const safe: SafeDetails = {};
  for (const [key, value] of Object.entries(isRecord(details) ? details : {})) {
    if (!NAME.test(key) || SENSITIVE_KEY.test(key)) continue;
    if (typeof value === "boolean" || value === null || Number.isFinite(value)) safe[key] = value as number;
    else if (typeof value === "string" && VALUE.test(value) && !SENSITIVE_VALUE.test(value)) safe[key] = value;
  }
  return safe;
}

export function createOperationalFailureEvent({ operation, stage, reason, details }: OperationalFailure) {
  const words = [operation, stage, reason].map(safeWord) as [string, string, string];
  const safe = safeOperationalDetails(details);
  const more = [safe["status"], safe["asset_id"]].filter((one) => one !== undefined && one !== null).map(String);
  return {
    level: "error" as const,
    message: `Operational failure: ${words[0]}.${words[2]}`,
    fingerprint: ["operational", ...words, ...more],
    tags: { "failure.operation": words[0], "failure.stage": words[1], "failure.reason": words[2] },
    contexts: { operational_failure: safe },
  };
}
export type OperationalFailureEvent = ReturnType<typeof createOperationalFailureEvent>;

type EmitterOptions = { rateLimitMs?: number; maxEntries?: number; now?: () => number };

/** Tells of each kind of failure once in a while. It never fails, whatever becomes of the telling. */
export function createOperationalFailureEmitter(
  capture: (event: OperationalFailureEvent, failure: OperationalFailure) => void,
  { rateLimitMs = 60_000, maxEntries = 100, now = Date.now }: EmitterOptions = {},
): (failure: OperationalFailure) => void {
  // In the order in which they were first told; telling one again doesn't move it.
  const last = new Map<string, number>();
  return (failure) => {
    try {
      const event = createOperationalFailureEvent(failure);
      const key = event.fingerprint.join(":");
      const before = last.get(key);
      if (before !== undefined && now() - before < rateLimitMs) return;
      last.set(key, now());
      for (const oldest of last.keys()) if (last.size > Math.max(1, maxEntries)) last.delete(oldest);
      capture(event, failure);
    } catch {
      // A failure to report changes nothing.
    }
  };
}

const METHODS = ["GET", "POST", "PUT", "PATCH", "DELETE", "HEAD", "OPTIONS"];
const AREAS = ["chat", "connectors", "file", "meetings", "photos", "apps", "auth", "devices", "notifications"];
const BUCKETS = [100, 500, 1000, 5000, 10_000, 30_000];

const bucketOf = (most: number | undefined) => (most === undefined ? "longer" : `below_${most}_ms`);

const PAGE_KEYS = ["status", "method", "api_namespace", "duration_bucket", "socket_status", "connection_mode"];
const PAGE_WORDS = new Set([
  ..."device_connection connect all_strategies_failed cloud_http request server_error timed_out unreachable".split(" "),
  ..."connecting connected disconnected error lan p2p cloud OTHER other".split(" "),
  ...METHODS,
  ...AREAS,
  ...[...BUCKETS, undefined].map(bucketOf),
]);
const pageWord = (word: string): string => (PAGE_WORDS.has(word) ? word : "unknown");

/** Pages fail in few ways, and whatever else one is made to say may be somebody's. */
export function pageFailure({ operation, stage, reason, details }: OperationalFailure): OperationalFailure {
  const known = Object.entries(safeOperationalDetails(details)).filter(
    ([key, value]) => PAGE_KEYS.includes(key) && (typeof value !== "string" || PAGE_WORDS.has(value)),
  );
  return {
    operation: pageWord(operation),
    stage: pageWord(stage),
    reason: pageWord(reason),
    details: Object.fromEntries(known),
  };
}

type HttpFailure = {
  method?: string | undefined;
  reason: string;
  status?: number | undefined;
  path: string;
  durationMs: number;
};
/** A request to the cloud that has failed; of its address only the area is told. */
export function createHttpOperationalFailure(input: HttpFailure): OperationalFailure {
  const { method = "GET", reason, status = null, path, durationMs } = input;
  const parts = path.split(/[/?#]/);
  const bound = BUCKETS.find((most) => Math.max(0, durationMs) < most);
  return {
    operation: "cloud_http",
    stage: "request",
    reason,
    details: {
      method: METHODS.includes(method.toUpperCase()) ? method.toUpperCase() : "OTHER",
      status,
      api_namespace: AREAS.find((area) => parts.includes(area)) ?? "other",
      duration_bucket: bucketOf(bound),
    },
  };
}
