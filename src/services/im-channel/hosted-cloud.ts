import { vornAuthedQcapJSON } from "#src/services/account/index.ts";

const CLOUD_MS = 20_000;

/** Changes what the cloud holds for a device's agents on messengers. */
export const hostedIMCloudWrite = (deviceSn: string, suffix: string, body: unknown): Promise<unknown> =>
  vornAuthedQcapJSON("POST", `/api/vorn/v1/devices/${encodeURIComponent(deviceSn)}/im${suffix}`, {
    body,
    signal: AbortSignal.timeout(CLOUD_MS),
  });
