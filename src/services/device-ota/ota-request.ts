import { isBareRefusal } from "#shared/bare-refusal.ts";
import { buildOtaBaseUrl, FIRMWARE_PREFIX } from "#shared/device-ports.ts";
import { isRecord, numeric, readJson, text } from "#shared/readers.ts";
import { localHttp } from "#src/utils/http/local-http/index.ts";
import type { LocalServerClient } from "../local-server/index.ts";

const TIMEOUT_MS = 15_000;
const LARGEST_ANSWER = 4 * 1024 * 1024;

/** What the service that installs a device's firmware is reached with. */
export type OtaSource = Pick<LocalServerClient, "baseUrl" | "deviceSn" | "getCloudForwardAuthToken">;

/** Without `code` and `status` no answer came, and nobody here knows whether the device did it. */
export class OtaRequestError extends Error {
  override readonly name = "OtaRequestError";
  readonly code: number | undefined;
  readonly status: number | undefined;
  /** False when the device certainly never heard of it. */
  readonly mayHaveRun: boolean;

  constructor(
    message: string,
    { code, status, mayHaveRun = false }: { code?: number; status?: number; mayHaveRun?: boolean } = {},
  ) {
    super(message);
    this.code = code;
    this.status = status;
    this.mayHaveRun = mayHaveRun;
  }
}

type Asked = { body?: Record<string, unknown>; version?: "v1" | "v2"; timeoutMs?: number };

/** Asks that service, over whatever way leads to the device. It takes the account's token, which nobody else gets. */
export async function otaRequest(
  source: OtaSource,
  method: "GET" | "POST",
  path: string,
  { body, version = "v1", timeoutMs = TIMEOUT_MS }: Asked = {},
): Promise<unknown> {
  const ask = async (isRefreshed: boolean) => {
    const token = await source.getCloudForwardAuthToken(isRefreshed, "firmware");
    const bearer = `Bearer ${token}`;
    const prefixed = FIRMWARE_PREFIX.replace(/v1$/, version) + path;
    return localHttp({
      url: new URL(prefixed, buildOtaBaseUrl(source.baseUrl)).href,
      device: { sn: source.deviceSn, path: prefixed, service: "firmware" },
      method,
      headers: { "Content-Type": "application/json", ...(token && { Authorization: bearer, token: bearer }) },
      body: body && JSON.stringify(body),
      timeoutMs,
      maxBytes: LARGEST_ANSWER,
    });
  };
  let result = await ask(false);
  if (result.ok && result.status === 401) result = await ask(true);
  if (!result.ok) throw new OtaRequestError(result.error, { mayHaveRun: result.requestMayHaveReachedServer });
  const { status } = result;
  const envelope = readJson(result.body || "null", (value) => (isRecord(value) ? value : undefined));
  const code = numeric(envelope?.["code"]);
  const said = text()(envelope?.["message"]);
  if (status < 200 || status > 299)
    throw new OtaRequestError(said || `HTTP ${status}`, { status, ...(code !== undefined && { code }) });
  if (!envelope || isBareRefusal(envelope))
    throw new OtaRequestError("the firmware service's answer can't be read", { mayHaveRun: true });
  if (code !== undefined && code !== 0) throw new OtaRequestError(said || `OTA code=${code}`, { code });
  return "data" in envelope ? envelope["data"] : envelope;
}

export const OTA_BUSY = 40_003;
const NO_ROOM = 40_021;
const INVALID = 40_011;

export type DevicePackageMutationErrorKind = "uncertain" | "unauthorized" | "busy" | "storage" | "invalid" | "failed";

/** Whether the device has refused, and why; "uncertain" when only the device itself can tell what came of it. */
export function classifyDevicePackageMutationError(error: unknown): DevicePackageMutationErrorKind {
  if (!(error instanceof OtaRequestError)) return "uncertain";
  const { code, status } = error;
  if (code === undefined && status === undefined) return "uncertain";
  if (status === 401 || status === 403) return "unauthorized";
  if (code === OTA_BUSY || status === 409) return "busy";
  if (code === NO_ROOM) return "storage";
  return code === INVALID || status === 400 || status === 422 ? "invalid" : "failed";
}

/** The device has no such service. */
export const isOtaMissing = (error: unknown): boolean =>
  error instanceof OtaRequestError && [404, 405, 501].includes(error.status ?? 0);
