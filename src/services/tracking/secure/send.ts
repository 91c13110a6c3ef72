import { getWebInstallId, httpFetch } from "#src/utils/qcap/index.ts";
import { sessionNumber, tokenStorage } from "#src/utils/session/index.ts";
import { getCloudDirectConfig } from "./config.ts";
import { buildEnvelope, type TrackedEvent } from "./envelope.ts";
import { buildSecurePayload } from "./payload.ts";

const SEND_TIMEOUT_MS = 10_000;

/** Holds together what happens between a start of the page and its end, or another sign-in. */
const page = crypto.randomUUID();

/** Sends an event to the makers' gateway. It always settles, and what can't be sent is lost. */
export async function sendCloudDirectEvent(event: TrackedEvent): Promise<void> {
  const config = getCloudDirectConfig();
  if (!config.enabled) return;
  try {
    const identity = {
      userId: tokenStorage.getUserSub(),
      sessionId: `${page}-${sessionNumber()}`,
      deviceId: getWebInstallId(),
    };
    const { body, headers } = await buildSecurePayload(buildEnvelope(event, config.appId, identity), config);
    const signal = AbortSignal.timeout(SEND_TIMEOUT_MS);
    await httpFetch(config.endpoint, { method: "POST", headers, body, signal });
  } catch {
    // A gateway that is away changes nothing for anybody.
  }
}
