import { readCloudHost } from "#shared/cloud-host-address.ts";
import { port as readPort } from "#shared/device-route.ts";
import { filledText, finite, isRecord, text } from "#shared/readers.ts";
import { pause } from "#src/utils/pause.ts";
import { SessionBoundaryError } from "#src/utils/session/index.ts";
import { isApiError } from "../account/index.ts";
import { cloudRequest } from "./cloud-request.ts";

/** A device that the account rents in the cloud, as far as the way to it needs it. */
export type OwnedCloudHost = {
  deviceSn: string;
  cloudHost?: string;
  cloudPort?: number;
  status?: string;
  storageGB?: number;
};

const HOSTS = "/v1/api/cloudhost/my-hosts";
const SUBSCRIPTIONS = "/v1/api/cloudhost/subscriptions";
const ATTEMPTS = 2;
const RETRY_MS = 500;
const PAGE = 20;
const MOST_PAGES = 5;
const MOST = 1000;

/** An address that leads home, to this computer or somewhere with a user name is none. */
export function parseOwnedCloudHost(value: unknown): OwnedCloudHost | undefined {
  if (!isRecord(value)) return undefined;
  const deviceSn = filledText(64)(value["deviceSn"]) ?? filledText(64)(value["device_sn"]);
  if (!deviceSn) return undefined;
  const names = ["cloudHost", "cloud_host", "host", "hostname"];
  const cloudHost = names.map((name) => readCloudHost(value[name])).find(Boolean);
  const cloudPort = ["cloudPort", "cloud_port", "port"]
    .map((name) => readPort(value[name]))
    .find((found) => found !== undefined);
  const status = text(32)(value["status"]);
  const storageGB = isRecord(value["spec"]) ? (finite(value["spec"]["storage_gb"]) ?? 0) : 0;
  return {
    deviceSn,
    ...(cloudHost && { cloudHost }),
    ...(cloudPort && { cloudPort }),
    ...(status && { status }),
    ...(storageGB > 0 && { storageGB }),
  };
}

async function fetchOwnedHostData(path: string): Promise<unknown> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await cloudRequest(path);
    } catch (error) {
      const isFinal = error instanceof SessionBoundaryError || (isApiError(error) && error.status < 500);
      if (isFinal || attempt >= ATTEMPTS) throw error;
      await pause(RETRY_MS);
    }
  }
}

const rowsIn = (data: unknown, name: string): unknown[] | undefined => {
  const rows = Array.isArray(data) ? data : isRecord(data) ? data[name] : undefined;
  return Array.isArray(rows) ? rows : undefined;
};

/** The devices that the account rents. Those that are asked for and missing are looked for among what it pays for. */
export async function fetchOwnedCloudHosts(deviceSns: readonly string[] = []): Promise<OwnedCloudHost[]> {
  const listed = rowsIn(await fetchOwnedHostData(HOSTS), "hosts") ?? [];
  const hosts = listed.map(parseOwnedCloudHost).filter((host) => host !== undefined);
  const isThere = new Set(hosts.filter(({ cloudHost }) => cloudHost).map(({ deviceSn }) => deviceSn));
  const missing = new Set(deviceSns.slice(0, MOST).filter((sn) => !isThere.has(sn)));
  for (let page = 1; missing.size && page <= MOST_PAGES; page++) {
    const data = await fetchOwnedHostData(`${SUBSCRIPTIONS}?page=${page}&page_size=${PAGE}`).catch((error: unknown) => {
      if (error instanceof SessionBoundaryError) throw error;
      return undefined;
    });
    const rows = rowsIn(data, "subscriptions");
    if (!rows) break;
    for (const row of rows.slice(0, PAGE).filter(isRecord)) {
      const isActive = row["fulfillment_status"] === "active" && row["resource_status"] === "ready";
      const host = isActive ? parseOwnedCloudHost({ ...row, status: "ready" }) : undefined;
      if (host?.cloudHost && missing.delete(host.deviceSn)) hosts.push(host);
    }
    if (rows.length < PAGE) break;
  }
  return hosts;
}
