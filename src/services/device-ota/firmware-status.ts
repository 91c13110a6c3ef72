import { buildOtaBaseUrl, FIRMWARE_PREFIX } from "#shared/device-ports.ts";
import { filledText, flag, mapped, openRecord, optional, or, readJson, record, text } from "#shared/readers.ts";
import { localHttp } from "#src/utils/http/local-http/index.ts";
import type { LocalServerClient } from "../local-server/index.ts";

const STATUS_MS = 3000;

const status = record({
  state: mapped(filledText(64), (state) => state.trim().toLowerCase()),
  /** What is being installed, where it isn't the firmware itself. */
  componentId: optional(text(256), "component_id"),
  operation: optional(text(256)),
  busy: or(flag, false),
  rebooting: or(flag, false),
  targetVersion: optional(text(256), "target_version"),
});
export type FirmwareStatus = NonNullable<ReturnType<typeof status>>;
const answer = openRecord({ data: status });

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
  return result.ok && result.status === 200 ? readJson(result.body, answer)?.data : undefined;
}
