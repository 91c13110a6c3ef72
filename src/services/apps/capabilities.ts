import { isPrivateIPv4 } from "#src/utils/private-address.ts";
import { uniqueLocalIpv6 } from "#shared/ipv6.ts";
import { isRecord } from "#shared/readers.ts";
import { isMissingRouteError, type LocalServerClient } from "#src/services/local-server/index.ts";

/** What a device can do with its apps. */
export type AppShareCapabilities = {
  /** Others in the network may use them. */
  supported: boolean;
  /** Each page load needs a ticket. */
  clientAccess: boolean;
  /** Addresses under which others in the network reach them. */
  entryOrigins: string[];
};

const LONGEST_LIST = 16;
const invalid = () => new Error("invalid app capability response");

/** The host as it may stand in an address; undefined for anything but an address of a private network. */
export function appShareLANHost(value: unknown): string | undefined {
  if (typeof value !== "string" || value.length > 64) return undefined;
  if (/^(?:(?:0|[1-9]\d{0,2})(?:\.(?!$)|$)){4}$/.test(value)) {
    return isPrivateIPv4(value.split(".").map(Number)) ? value : undefined;
  }
  return uniqueLocalIpv6(value);
}

export function appShareEntryOrigin(value: unknown): string | undefined {
  if (typeof value !== "string" || value.length > 80 || !value.startsWith("http://")) return undefined;
  const url = URL.parse(value);
  const host = url?.hostname.replace(/^\[|\]$/g, "");
  return url?.origin === value && appShareLANHost(host) ? value : undefined;
}

export function parseAppShareCapabilities(value: unknown): AppShareCapabilities {
  const data = isRecord(value) && "data" in value ? value["data"] : value;
  if (!isRecord(value) || !isRecord(data) || ("code" in value && value["code"] !== 200)) throw invalid();
  const share = data["app_share"] ?? {};
  if (!isRecord(share)) throw invalid();
  const { v1, client_access_v1: access, entry_origins: origins } = share;
  if (access !== undefined && typeof access !== "boolean") throw invalid();
  const reachable = (Array.isArray(origins) ? origins : []).flatMap((origin) => appShareEntryOrigin(origin) ?? []);
  return {
    supported: v1 === true,
    clientAccess: access === true,
    entryOrigins: [...new Set(reachable)].slice(0, LONGEST_LIST),
  };
}

const running = new Map<string, Promise<AppShareCapabilities>>();

/** Asked once for all who want to know at the same time, and not kept: an update of the device changes it. */
export function getAppShareCapabilities(client: LocalServerClient): Promise<AppShareCapabilities> {
  const key = `${client.deviceSn} ${client.baseUrl}`;
  const asked =
    running.get(key) ??
    client
      .rawFetch({ path: "/gateway/v1/capabilities", timeoutMs: 5000 })
      .then(parseAppShareCapabilities, (error: unknown) => {
        if (isMissingRouteError(error)) return parseAppShareCapabilities({});
        throw error;
      })
      .finally(() => running.delete(key));
  running.set(key, asked);
  return asked;
}
