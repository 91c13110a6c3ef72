import { flag, isRecord, openRecord, optional, or, text } from "#shared/readers.ts";
import { TUNNEL_DOMAIN_MARK } from "#shared/cloud-addresses.ts";
import { getDeviceTunnelAddress } from "#src/services/devices/index.ts";
import { acquireDeviceTunnelAccess, tunnelRegion } from "#src/services/devices/tunnel-access.ts";
import { LocalServerError, type LocalServerClient } from "#src/services/local-server/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { buildFeishuPublicQrUrl, isFeishuSessionId } from "#src/utils/im-channel/scan/qr-payload.ts";
import { pause } from "#src/utils/pause.ts";
import { servedSetting } from "#src/utils/served-setting.ts";
import { timeBudget } from "#src/utils/time-budget.ts";

/*
 * Feishu's own address makes a code that few cameras like. The device lends the set-up a short one, on the local network
 * or, through its public tunnel, from anywhere.
 */

const LEASE = "/api/v1/channel/feishu/qr-tunnel";
const ENABLE_MS = 15_000;
const RELEASE_MS = 5000;
const ROUTE_MS = 10_000;
const PROBE_MS = 2000;

type Client = Pick<LocalServerClient, "deviceSn" | "request">;

const leaseState = openRecord({
  enabled: optional(flag),
  running: optional(flag),
  base_url: or(text(4096), ""),
  slug: or(text(256), ""),
});

const setLease = async (client: Client, enabled: boolean, body: object) =>
  leaseState(
    await client.request(LEASE, {
      method: "PUT",
      body: JSON.stringify({ enabled, ...body }),
      timeoutMs: enabled ? ENABLE_MS : RELEASE_MS,
    }),
  );

const tunnelDomains = (): string[] => {
  const domain = desktop()?.clouds?.tunnelDomain ?? servedSetting(TUNNEL_DOMAIN_MARK);
  return domain ? [domain] : [];
};

const needsGrant = (error: unknown): boolean =>
  error instanceof LocalServerError &&
  `${error.message} ${JSON.stringify(error.data)} ${error.errorCode}`.includes("TUNNEL_GRANT_REQUIRED");

/** A set-up that can't exist is answered with 410, by the device alone. */
const probeUrl = (address: string): string => address.replace(/fso_[0-9a-f]{32}$/, `fso_${"0".repeat(32)}`);

/** Whether the way from outside really leads to the device. */
async function isRouteReady(address: string, isCurrent: () => boolean): Promise<boolean> {
  const left = timeBudget(ROUTE_MS);
  while (isCurrent() && left() > 1) {
    const signal = AbortSignal.timeout(Math.min(PROBE_MS, left()));
    const answer = await fetch(probeUrl(address), {
      method: "HEAD",
      cache: "no-store",
      credentials: "omit",
      signal,
    }).catch(() => undefined);
    if (answer?.status === 410) return isCurrent();
    await pause(Math.min(500, left()));
  }
  return false;
}

async function openRoute(client: Client, sessionId: string, isCurrent: () => boolean): Promise<string> {
  const region = tunnelRegion();
  const lease = { session_id: sessionId, region };
  const plain = await setLease(client, true, lease).catch((error: unknown) => {
    if (needsGrant(error)) return undefined;
    throw error;
  });
  const access =
    plain || !isCurrent()
      ? undefined
      : await acquireDeviceTunnelAccess(client, { region, timeoutMs: ENABLE_MS, isCurrent });
  const state = plain ?? (isCurrent() ? await setLease(client, true, { ...lease, ...access?.grant }) : undefined);
  if (!state || !isCurrent() || state.enabled === false || state.running === false) return "";
  const slug = state.slug || access?.slug || "";
  const build = (base: string) => buildFeishuPublicQrUrl(base, slug, sessionId, tunnelDomains());
  return build(state.base_url || access?.base_url || "") || build(await getDeviceTunnelAddress(client.deviceSn));
}

/** The short address of this set-up from anywhere; empty when there is none. It never fails. */
export async function acquireFeishuPublicQrUrl(
  client: Client,
  sessionId: string,
  isCurrent: () => boolean,
): Promise<string> {
  if (!isFeishuSessionId(sessionId) || !tunnelDomains().length) return "";
  try {
    const address = await openRoute(client, sessionId, isCurrent);
    if (address && (await isRouteReady(address, isCurrent))) return address;
  } catch (error) {
    console.warn("[im-channel] no public way for a code:", isRecord(error) ? error["name"] : "");
  }
  void releaseFeishuPublicQrLease(client, sessionId);
  return "";
}

export async function releaseFeishuPublicQrLease(client: Client, sessionId: string): Promise<void> {
  for (const wait of [250, 500, 0]) {
    const isDone = await setLease(client, false, { session_id: sessionId }).then(
      () => true,
      () => false,
    );
    if (isDone) return;
    await pause(wait);
  }
}
