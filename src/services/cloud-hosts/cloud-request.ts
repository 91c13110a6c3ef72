import { raceWithAbortSignal } from "#src/utils/qcap/index.ts";
import { standingNow } from "#src/utils/session/index.ts";
import { ensureAiCloudSession, request } from "../account/index.ts";

const TIME_LIMIT_MS = 20_000;

type CloudInit = { method?: "GET" | "POST"; body?: Record<string, unknown>; signal?: AbortSignal | undefined };

/** Asks the service that runs the devices in the cloud, for as long as session and region stay the same. */
export async function cloudRequest(path: string, { signal: given, ...options }: CloudInit = {}): Promise<unknown> {
  const { check } = standingNow();
  const limit = AbortSignal.timeout(TIME_LIMIT_MS);
  const signal = given ? AbortSignal.any([given, limit]) : limit;
  if (!(await raceWithAbortSignal(ensureAiCloudSession(), signal))) throw new Error("SESSION_EXPIRED");
  check();
  try {
    const { data } = await request(path, {
      ...options,
      signal,
      authToken: "agent",
      markSessionExpiredOn401: false,
      timeoutMs: TIME_LIMIT_MS,
    });
    return data;
  } finally {
    check();
  }
}
