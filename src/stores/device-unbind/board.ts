import { flag, isRecord, or, readJson, record, text, filledText, plainRecord, type ReadBy } from "#shared/readers.ts";
import { snMatches } from "#shared/device-serial.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { localHttp } from "#src/utils/http/local-http/index.ts";

const LIMIT_MS = 8000;
const MOST_BYTES = 65_536;

const status = record({
  capability: filledText(200),
  state: filledText(100),
  can_unbind: or(flag, false),
  ble_available: or(flag, false),
});
export type BoardDeviceUnbindStatus = ReadBy<typeof status>;

export const canTakePart = ({ capability, state, can_unbind, ble_available }: BoardDeviceUnbindStatus): boolean =>
  capability === "owner-credential-clear-v1" && state === "BOUND" && can_unbind && ble_available;

/** What the device says to the request itself is less than its whole status. */
const result = record({ state: filledText(100) });
export const hasNoOwner = ({ state }: ReadBy<typeof result>): boolean => state === "UNBOUND";

const LOOPBACK = new Set(["localhost", "127.0.0.1", "::1", "[::1]"]);

/** The device's own address; undefined for the end of a tunnel, which leads elsewhere tomorrow. */
export function normalizeBoardEndpoint(address: string): string | undefined {
  const url = URL.parse(address);
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) {
    throw new Error("DEVICE_UNBIND_BOARD_ENDPOINT_INVALID");
  }
  return LOOPBACK.has(url.hostname) ? undefined : `${url.origin}${url.pathname}`.replace(/\/$/, "");
}

const sound = <T>(read: T | undefined): T => {
  if (!read) throw new Error("DEVICE_UNBIND_BOARD_INVALID_RESPONSE");
  return read;
};

export const getBoardDeviceUnbindStatus = async (client: LocalServerClient): Promise<BoardDeviceUnbindStatus> =>
  sound(status(await client.rawFetch({ path: "/api/v1/device/unbind", timeoutMs: LIMIT_MS, withAuth: false })));

export const askBoardToDropOwner = async (
  client: LocalServerClient,
  operationId: string,
): Promise<ReadBy<typeof result>> => {
  const answer = await client.rawFetch({
    path: "/api/v1/device/unbind",
    method: "POST",
    body: { operation_id: operationId },
    timeoutMs: LIMIT_MS,
    withAuth: true,
    retryUnavailable: false,
  });
  return sound(result(answer));
};

/** Asks a device that nobody is connected to, by the host's ways or at its own address. */
export async function getBoardDeviceUnbindStatusFromEndpoint(
  endpoint: string | undefined,
  expectedSn: string,
): Promise<BoardDeviceUnbindStatus> {
  if (!endpoint && !desktop()?.deviceConnections) throw new Error("DEVICE_UNBIND_BOARD_CONNECTION_REQUIRED");
  const ask = async (path: string) => {
    const url = (endpoint ?? "http://device.invalid") + path;
    const result = await localHttp({
      url,
      device: { sn: expectedSn, path },
      timeoutMs: LIMIT_MS,
      maxBytes: MOST_BYTES,
    });
    if (!result.ok) throw new Error("DEVICE_UNBIND_BOARD_UNREACHABLE");
    if (result.status !== 200) throw new Error(`DEVICE_UNBIND_BOARD_HTTP_${result.status}`);
    const answer = readJson(result.body || "{}", plainRecord) ?? {};
    return isRecord(answer["data"]) ? answer["data"] : answer;
  };
  const info = sound(record({ device_sn: text(128) })(await ask("/api/v1/device/info")));
  if (!snMatches(info.device_sn, expectedSn)) throw new Error("DEVICE_UNBIND_WRONG_CONNECTION");
  return sound(status(await ask("/api/v1/device/unbind")));
}
