import { buildOtaBaseUrl, FIRMWARE_PREFIX } from "#shared/device-ports.ts";
import {
  filledText,
  flag,
  isRecord,
  mapped,
  optional,
  or,
  type ReadBy,
  type Reader,
  readJson,
  record,
  text,
} from "#shared/readers.ts";
import { localHttp } from "#src/utils/http/local-http/index.ts";
import type { LocalServerClient } from "../local-server/index.ts";

const STATUS_MS = 3000;

const status = record({
  state: mapped(filledText(64), (state) => state.trim().toLowerCase()),
  /** What is being installed, where it isn't the firmware itself. */
  componentId: optional(text(256)),
  operation: optional(text(256)),
  busy: or(flag, false),
  rebooting: or(flag, false),
  targetVersion: optional(text(256)),
});
export type FirmwareStatus = ReadBy<typeof status>;

/** The service may write these names in either way. */
const aliases = record({
  componentId: optional(text(256), "component_id"),
  targetVersion: optional(text(256), "target_version"),
});

/** The service has an envelope of its own, and may leave it out. */
export const firmwareStatus: Reader<FirmwareStatus> = (answer) => {
  if (!isRecord(answer) || (typeof answer["code"] === "number" && answer["code"] !== 0)) return undefined;
  const told = "data" in answer ? answer["data"] : answer;
  const read = status(told);
  return read && { ...aliases(told), ...read };
};

/** What the service says that installs the device's firmware. It also answers while the device's API doesn't. */
export async function readFirmwareStatus(
  client: Pick<LocalServerClient, "baseUrl" | "deviceSn" | "getCloudForwardAuthToken">,
): Promise<FirmwareStatus | undefined> {
  const token = await client.getCloudForwardAuthToken(false, "vorn");
  const result = await localHttp({
    url: `${buildOtaBaseUrl(client.baseUrl)}/status`,
    device: { sn: client.deviceSn, path: `${FIRMWARE_PREFIX}/status`, service: "firmware" },
    headers: token ? { Authorization: `Bearer ${token}` } : {},
    timeoutMs: STATUS_MS,
    maxBytes: 65_536,
  });
  return result.ok && result.status === 200 ? readJson(result.body, firmwareStatus) : undefined;
}
