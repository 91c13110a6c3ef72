import { isRecord } from "#shared/readers.ts";
import type { PCNodeList } from "#src/services/local-server/domains/hardware.ts";
import { httpStatusOf, isMissingRouteError, type LocalServerClient } from "#src/services/local-server/index.ts";

const PAGE = 64;
const MAX_PAGES = 8;
const MAX_DEVICES = 128;
const TIMEOUT_MS = 5000;

/** A phone or a computer on which the account is signed in. */
export type ClientDevice = {
  device_id: string;
  device_type: "phone" | "computer";
  display_name: string;
  platform: string;
  status: "online" | "offline" | "unknown";
  last_seen_at_ms: number;
  node_id?: string;
  capabilities: string[];
  file_access_state?: "authorized" | "not_authorized" | "unknown";
  is_current_client: boolean;
};

const within = (value: unknown, most: number): string =>
  typeof value === "string" && value.length <= most ? value.trim() : "";

export function normalizeClientDevice(value: unknown): ClientDevice | undefined {
  if (!isRecord(value)) return undefined;
  const { device_type, status, last_seen_at_ms: seen, file_access_state: files } = value;
  const [device_id, display_name] = [within(value["device_id"], 128), within(value["display_name"], 80)];
  if (!device_id || !display_name || (device_type !== "phone" && device_type !== "computer")) return undefined;
  const node_id = within(value["node_id"], 128);
  const words = device_type === "computer" && Array.isArray(value["capabilities"]) ? value["capabilities"] : [];
  const known = words.filter((word) => typeof word === "string" && word.length <= 128);
  return {
    device_id,
    device_type,
    display_name,
    platform: within(value["platform"], 32) || "unknown",
    status: status === "online" || status === "offline" ? status : "unknown",
    last_seen_at_ms: Number.isSafeInteger(seen) && (seen as number) >= 0 ? (seen as number) : 0,
    ...(node_id && { node_id }),
    capabilities: [...new Set(known)].slice(0, 32),
    ...((files === "authorized" || files === "not_authorized" || files === "unknown") && { file_access_state: files }),
    is_current_client: value["is_current_client"] === true,
  };
}

type Listing = { devices: ClientDevice[]; partial: boolean };

async function list(client: Pick<LocalServerClient, "listClientDevicesPage">): Promise<Listing> {
  const devices: ClientDevice[] = [];
  let partial = false;
  let cursor: string | undefined;
  for (let page = 0; page < MAX_PAGES; page++) {
    const answer: Record<string, unknown> = await client.listClientDevicesPage({
      timeoutMs: TIMEOUT_MS,
      limit: PAGE,
      ...(cursor && { cursor }),
    });
    if (answer["schema_version"] !== "1" || answer["capability"] !== "hardware.client_devices.v1")
      throw new Error("CLIENT_DEVICE_SCHEMA_UNSUPPORTED");
    const rows = Array.isArray(answer["devices"]) ? answer["devices"] : [];
    devices.push(...rows.flatMap((row) => normalizeClientDevice(row) ?? []));
    partial ||= answer["partial"] === true || answer["capacity_reached"] === true;
    const next = answer["next_cursor"];
    cursor = typeof next === "string" && next.length <= 2048 ? next : undefined;
    if (!cursor || devices.length >= MAX_DEVICES)
      return { devices: devices.slice(0, MAX_DEVICES), partial: partial || devices.length > MAX_DEVICES };
  }
  return { devices: devices.slice(0, MAX_DEVICES), partial: true };
}

/** The list may change while it is read: then it is read once more from its beginning. */
export const listClientDevices = (client: Pick<LocalServerClient, "listClientDevicesPage">): Promise<Listing> =>
  list(client).catch((error: unknown) => {
    if (httpStatusOf(error) === 409) return list(client);
    throw error;
  });

/** Older devices know computers only, and not which of them are on. */
export const legacyPCNodesAsUnknown = (nodes: PCNodeList["nodes"]): ClientDevice[] =>
  nodes.slice(0, 16).map(({ node_id, display_name, platform, capabilities }) => ({
    device_id: `legacy:${node_id}`,
    device_type: "computer",
    display_name: within(display_name, 80) || node_id,
    platform: within(platform, 32) || "unknown",
    status: "unknown",
    last_seen_at_ms: 0,
    node_id,
    capabilities: Array.isArray(capabilities) ? capabilities.filter((word) => typeof word === "string") : [],
    file_access_state: "unknown",
    is_current_client: false,
  }));

/** The phones and computers of the account, as far as the device knows them. */
export const listKnownClients = (
  client: Pick<LocalServerClient, "listClientDevicesPage" | "listHardwarePCNodes">,
): Promise<Listing> =>
  listClientDevices(client).catch(async (error: unknown) => {
    if (!isMissingRouteError(error)) throw error;
    const { nodes } = await client.listHardwarePCNodes({ timeoutMs: TIMEOUT_MS });
    return { devices: legacyPCNodesAsUnknown(nodes), partial: true };
  });
