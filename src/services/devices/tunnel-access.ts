import { count, flag, isRecord, matching, openRecord, optional, text } from "#shared/readers.ts";
import { credentialFor, getVornDeviceAccessToken, refreshTokenViaAuthProxy } from "#src/services/account/index.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { prepareTunnelMintSignature } from "#src/utils/qcap/index.ts";
import { regionFacts, standingNow } from "#src/utils/session/index.ts";
import { type DeviceTunnelGrant, getDeviceTunnelAddress, mintDeviceTunnelGrant } from "./bindings.ts";

/*
 * The public address under which a device can be reached from anywhere. It holds only with a grant of the cloud, which
 * newer devices get and keep themselves. For older ones the page gets it, and its caller hands it on.
 */

const GRANT = "/api/v1/channel/tunnel-grant";
const NEEDS_AUTHORIZATION = "TUNNEL_GRANT_AUTHORIZATION_REQUIRED";
const ENSURE_MS = 30_000;

const grantState = openRecord({
  capability: matching(/^device_tunnel_grant_v1$/),
  ready: flag,
  /** A repair names the grant that it replaces. */
  revision: count,
  repair_required: optional(flag),
});
type GrantState = {
  ready: boolean;
  revision: number;
  repair_required?: boolean;
  base_url: string;
  slug: string;
  region: string;
};

export type DeviceTunnelAccess = {
  /** Made by this page: the caller gives it to the device with its own request. */
  grant?: DeviceTunnelGrant;
  /** The device has its grant already, and only has to go on using it. */
  reuseCurrentGrant: boolean;
  base_url: string;
  region: string;
  slug: string;
};

/** Where tunnels of this account begin. */
export const tunnelRegion = (): string => (regionFacts().market === "CN" ? "china" : "overseas");

type Client = Pick<LocalServerClient, "deviceSn" | "request">;
export type TunnelAccessOptions = {
  /** Where the tunnel begins: "china" or "overseas". */
  region: string;
  timeoutMs?: number;
  /** Whether the caller still wants it. */
  isCurrent?: () => boolean;
  /** Replaces the grant that the device has. */
  repair?: boolean;
  /** The same, but only if the device says that it has to be. */
  repairIfRequired?: boolean;
};

function readState(answer: unknown): GrantState {
  const state = grantState(answer);
  const texts = ["base_url", "slug", "region"].map((name) => (isRecord(answer) ? answer[name] : undefined) ?? "");
  const [base_url, slug, region] = texts.map((value) => text(4096)(value));
  if (!state || base_url === undefined || slug === undefined || region === undefined)
    throw new Error("TUNNEL_GRANT_PROTOCOL_ERROR");
  return { ...state, base_url, slug, region };
}

/** An address that doesn't belong to the device would hand the owner's files to somebody else. */
function accessFromState({ ready, base_url, slug, region }: GrantState, fallback = ""): DeviceTunnelAccess {
  if (!ready || !base_url || !slug) throw new Error("TUNNEL_GRANT_UNAVAILABLE");
  const url = URL.parse(base_url);
  const isOwn =
    url?.protocol === "https:" &&
    !(url.username || url.password || url.search || url.hash) &&
    url.host.startsWith(`${slug.toLowerCase()}.`) &&
    /^\/dav\/?$/.test(url.pathname);
  if (!isOwn) throw new Error("TUNNEL_GRANT_PROTOCOL_ERROR");
  return { reuseCurrentGrant: true, base_url, region: region || fallback, slug };
}

const isOldDevice = (error: unknown): boolean =>
  typeof error === "object" &&
  error !== null &&
  ["httpStatus", "status", "code"].some((name) => (error as Record<string, unknown>)[name] === 404);

function needsAuthorization(error: unknown): boolean {
  const { message = "", data = "" } = (error ?? {}) as { message?: string; data?: unknown };
  return `${message} ${typeof data === "string" ? data : JSON.stringify(data)}`.includes(NEEDS_AUTHORIZATION);
}

/** Throws once another account or device is worked with. */
function standingOf(client: Client, isCurrent: () => boolean = () => true) {
  const sn = client.deviceSn.trim();
  const { check } = standingNow(() => client.deviceSn.trim() === sn, isCurrent);
  check();
  if (!sn) throw new Error("TUNNEL_DEVICE_SN_REQUIRED");
  /** The result of the step, or its failure, counts only while all stands. */
  const during = async <T>(step: Promise<T>): Promise<T> => {
    try {
      return await step;
    } finally {
      check();
    }
  };
  return { sn, during };
}

const limited = (timeoutMs: number | undefined) => (timeoutMs === undefined ? {} : { timeoutMs });

/** Undefined where the page has to care for the grant. */
async function stateOf(client: Client, timeoutMs: number | undefined): Promise<GrantState | undefined> {
  try {
    return readState(await client.request(`${GRANT}/state`, limited(timeoutMs)));
  } catch (error) {
    if (isOldDevice(error)) return undefined;
    throw error;
  }
}

/** Opens the way to the device from anywhere, if it isn't open yet. */
export async function acquireDeviceTunnelAccess(
  client: Client,
  { region, timeoutMs, isCurrent, repair = false, repairIfRequired = false }: TunnelAccessOptions,
): Promise<DeviceTunnelAccess> {
  const { sn, during } = standingOf(client, isCurrent);
  const state = await during(stateOf(client, timeoutMs));
  if (!state) {
    const grant = await during(mintDeviceTunnelGrant(sn, limited(timeoutMs)));
    return { grant, reuseCurrentGrant: false, base_url: grant.base_url, region, slug: grant.slug };
  }
  const needsRepair = state.repair_required === true;
  if (needsRepair && !repair && !repairIfRequired) throw new Error("TUNNEL_GRANT_REPAIR_REQUIRED");
  const repairs = repair || (repairIfRequired && needsRepair);
  if (state.ready && !repairs) return accessFromState(state, region);

  const ensure = async (bearer: string) => {
    const signature = await during(prepareTunnelMintSignature(sn));
    const body = {
      device_sn: sn,
      region,
      authorization: { ...signature, authorization: `Bearer ${await during(credentialFor(sn, bearer))}` },
      ...(repairs && { expected_revision: state.revision }),
    };
    const limit = Math.max(timeoutMs ?? 0, ENSURE_MS);
    return client.request(`${GRANT}/ensure`, { method: "POST", body: JSON.stringify(body), timeoutMs: limit });
  };
  const bearer = await during(getVornDeviceAccessToken());
  const answer = await during(
    ensure(bearer).catch(async (refusal: unknown) => {
      if (!needsAuthorization(refusal)) throw refusal;
      const renewed = await during(refreshTokenViaAuthProxy());
      if (!renewed?.access_token) throw refusal;
      return ensure(renewed.access_token);
    }),
  );
  return accessFromState(readState(answer), region);
}

/** The public address that the device uses now; empty while it has none. It changes nothing. */
export async function getCurrentDeviceTunnelAddress(client: Client, { timeoutMs }: { timeoutMs?: number } = {}) {
  const { sn, during } = standingOf(client);
  const state = await during(stateOf(client, timeoutMs));
  if (!state) return during(getDeviceTunnelAddress(sn, limited(timeoutMs)));
  return state.ready && !state.repair_required ? accessFromState(state).base_url : "";
}
