import { getAiAccessTokenOptional } from "#src/services/account/index.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { getSessionEpoch } from "#src/utils/session/index.ts";
import { withinTime } from "#shared/within-time.ts";

const TOKEN_MS = 5000;
const PRIME_MS = 10_000;

/**
 * An app that reads the user's data through the device needs a session for that. The account's token travels in the
 * body of this one request, and nowhere else. Never fails: an app without a session says so itself.
 */
export async function primeSourceGatewaySession(
  client: LocalServerClient,
  { name, source_gateway_read }: Pick<DeviceApp, "name" | "source_gateway_read">,
): Promise<"ready" | "degraded" | "unsupported"> {
  if (!source_gateway_read) return "unsupported";
  const epoch = getSessionEpoch();
  try {
    const token = await withinTime(TOKEN_MS, getAiAccessTokenOptional(), () => new Error("no token in time"));
    if (!token || getSessionEpoch() !== epoch) return "degraded";
    await client.rawFetch({
      path: `/api/v1/apps/${encodeURIComponent(name)}/source-gateway/session`,
      method: "POST",
      body: { cloud_agent_token: token },
      timeoutMs: PRIME_MS,
      withAuth: true,
    });
    return getSessionEpoch() === epoch ? "ready" : "degraded";
  } catch {
    return "degraded";
  }
}
