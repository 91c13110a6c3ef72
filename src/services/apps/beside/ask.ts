import type { CallLimits } from "#src/services/local-server/device-call.ts";
import { call, run } from "#src/services/local-server/device-call.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { Reader } from "#shared/readers.ts";

const PATIENCE_MS = 15_000;

export const addressOf = (app: string, step: string): string => `/api/v1/apps/${encodeURIComponent(app)}${step}`;

type More = CallLimits & { method?: "GET" | "POST" | "PUT"; body?: unknown };

/** One question about an app. What stands beside apps is asked so seldom that the client has no methods for it. */
export const ask = <Answer>(
  client: LocalServerClient,
  path: string,
  reads: Reader<Answer>,
  { method = "GET", ...more }: More = {},
): Promise<Answer> => run(client, call(method, path, { timeoutMs: PATIENCE_MS, reads, ...more }));
