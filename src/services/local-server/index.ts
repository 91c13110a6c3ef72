export type { CloudAudience } from "./cloud-forward-token.ts";
export { desktopClientVersion, primeDesktopClientVersion } from "./client-metadata.ts";
export { createLocalServerClient, type LocalServerClient } from "./client.ts";
export { isContractMismatchActive, useContractMismatchStore } from "./contract-mismatch.ts";
export { createLocalServerCore, type LocalServerCore, type RawFetchOptions, type RequestOptions } from "./core.ts";
export * from "./device-session.ts";
export { clearLocalServerTokens } from "./device-tokens.ts";
export * from "./errors.ts";
export type { SseOptions } from "./event-stream.ts";
export { ACCESS_DENIED } from "./exchange.ts";
export { buildDeviceMediaUrl, normalizeNasPath, thumbnailWireSize, usesDesktopDeviceMedia } from "./file-addresses.ts";
export { isMissingRouteError } from "./missing-route.ts";
export { getAppInstanceId } from "./planner-grants/app-instance.ts";
export {
  PLANNER_GRANT_REVOKE_OUTBOX_KEY,
  replayPlannerGrantRevokes,
  revokePlannerGrantsForDevice,
  serializePlannerGrantRevokeOutboxForReset,
} from "./planner-grants/revoke.ts";
export type { GatewayReadiness } from "./probes.ts";
export { parseRetryAfter } from "./service-unavailable-read-retry.ts";
export { offerWebService, type WebService, type WebServiceAnswer, type WebServiceRequest } from "./web-service.ts";
