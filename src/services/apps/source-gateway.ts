import { getAiAccessTokenOptional } from "#src/services/account/index.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { pause } from "#src/utils/pause.ts";
import { standingNow } from "#src/utils/session/index.ts";
import { withinTime } from "#shared/within-time.ts";

const TOKEN_MS = 5000;
const PRIME_MS = 10_000;

const AGAIN_MS = [500, 1000];
/** A page doesn't wait longer for another try. */
const PATIENCE_MS = 5000;

/** Tries it three times: a hiccup at the start would leave the app without the user's data until it is loaded again. */
export async function primeSourceGateway(
  client: LocalServerClient,
  app: Pick<DeviceApp, "name" | "source_gateway_read">,
): Promise<void> {
  const until = performance.now() + PATIENCE_MS;
  const { isOver } = standingNow();
  for (const wait of [0, ...AGAIN_MS]) {
    await pause(wait);
    if (performance.now() > until || isOver() || (await primeSourceGatewaySession(client, app)) !== "degraded") return;
  }
}

/**
 * An app that reads the user's data through the device needs a session for that. The account's token travels in the
 * body of this one request, and nowhere else. Never fails: an app without a session says so itself.
 */
export async function primeSourceGatewaySession(
  client: LocalServerClient,
  { name, source_gateway_read }: Pick<DeviceApp, "name" | "source_gateway_read">,
): Promise<"ready" | "degraded" | "unsupported"> {
  if (!source_gateway_read) return "unsupported";
  const { isOver } = standingNow();
  try {
    const token = await withinTime(TOKEN_MS, getAiAccessTokenOptional(), () => new Error("no token in time"));
    if (!token || isOver()) return "degraded";
    await client.rawFetch({
      path: `/api/v1/apps/${encodeURIComponent(name)}/source-gateway/session`,
      method: "POST",
      body: { cloud_agent_token: token },
      timeoutMs: PRIME_MS,
      withAuth: true,
    });
    return isOver() ? "degraded" : "ready";
  } catch {
    return "degraded";
  }
}
