import { finite, isRecord, optional, plainRecord, record, text } from "#shared/readers.ts";
import { ApiError, getVornDeviceAccessToken, request } from "#src/services/account/index.ts";
import { LocalTransportError } from "#src/services/local-server/index.ts";
import { SessionBoundaryError } from "#src/utils/session/index.ts";

export const STORE_QAPP_KIND = "qapp";
const TREVANT_TAXONOMY_CAPABILITY = "2";
const BASE = "/agent/v1/api/store/assets";
const ATTEMPTS = 2;

const word = text();
const shape = record({
  method: word,
  attempt_id: word,
  job_epoch: finite,
  asset: record({ id: word, kind: word, display_name: word, slug: word }),
  release: record({ id: word, version: word, artifact_id: word }),
  artifact: record({ download_url: word, expires_at: word, payload_sha256: word, manifest_sha256: word }),
  target: record({ device_sn: optional(word) }),
  callback: record({ url: word, token: word }),
});

/** What the cloud has signed and the device carries out. It goes on as it came, with all that isn't named here. */
export type StoreDispatchEnvelope = Record<string, unknown> & {
  method: "store.qapp.install" | "store.qapp.update";
  attempt_id: string;
  asset: { id: string; kind: string };
  target: { device_sn?: unknown };
};
export const isStoreDispatchEnvelope = (value: unknown): value is StoreDispatchEnvelope => {
  const target = isRecord(value) ? plainRecord(value["target"]) : undefined;
  const sn = target?.["device_sn"];
  return shape(value) !== undefined && (sn === undefined || typeof sn === "string");
};

/** Without a clear yes nobody knows whether the device has taken the order. */
export function assertStoreDispatchAcknowledged(dispatch: StoreDispatchEnvelope, result: unknown): void {
  const holds =
    isRecord(result) &&
    result["accepted"] === true &&
    result["method"] === dispatch.method &&
    result["attempt_id"] === dispatch.attempt_id;
  if (holds) return;
  const message = "Store dispatch response did not confirm the dispatched operation";
  throw new LocalTransportError(message, "invalid_response", "response_body", 0, true);
}

type OrderBody = { device_sn: string; target: Record<string, unknown>; device_access_token?: string };

/** One press is one order: the same key goes along when the question has to be asked again. */
async function order(assetId: string, action: "install" | "update", body: OrderBody): Promise<unknown> {
  const headers = {
    "Idempotency-Key": `store-${action}-${crypto.randomUUID()}`,
    "X-Morvane-Trevant-Capability": TREVANT_TAXONOMY_CAPABILITY,
  };
  const device_access_token = body.device_access_token ?? (await getVornDeviceAccessToken());
  const path = `${BASE}/${encodeURIComponent(assetId)}/${action}`;
  for (let left = ATTEMPTS; ;) {
    try {
      return (await request(path, { method: "POST", headers, body: { ...body, device_access_token } })).data;
    } catch (error) {
      // Without an answer nothing has been begun: the cloud only signs.
      if (error instanceof ApiError || error instanceof SessionBoundaryError || --left === 0) throw error;
    }
  }
}

export const installStoreAsset = (assetId: string, body: OrderBody): Promise<unknown> =>
  order(assetId, "install", body);
export const updateStoreAsset = (assetId: string, body: OrderBody): Promise<unknown> => order(assetId, "update", body);

/** The cloud's own word for a refusal. */
export const cloudErrorCode = (error: unknown): string =>
  error instanceof ApiError ? String(error.code ?? "").toUpperCase() : "";

/** The device is at this app already. */
export const isStoreInvalidStateError = (error: unknown): boolean =>
  error instanceof ApiError && error.status === 409 && cloudErrorCode(error) === "STR0004";

export type UpdateVerdict = "conflict" | "release_changed" | "not_installed" | "unavailable";
export function storeQappUpdateRequestVerdict(error: unknown): UpdateVerdict | undefined {
  if (!(error instanceof ApiError)) return undefined;
  const code = cloudErrorCode(error);
  if (error.status === 409 && code === "STR0004") return "conflict";
  if (error.status === 409 && code === "STR0006") return "release_changed";
  if (error.status !== 404) return undefined;
  return code === "STR0001" ? "not_installed" : code === "" || code === "404" ? "unavailable" : undefined;
}
