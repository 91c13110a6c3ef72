/**
 * What client and cloud say to each other about signing, sign-in and devices: names, constants and records.
 * Each end has its own logic; `cloud-signing-vectors.ts` holds both to the same results.
 */
export { REGIONS, type Region } from "./regions.ts";

// --- signed requests

export const PROTOCOL = "morvane-qcap-1";
export const HKDF_INFO = "morvane-qcap/v1 signing key";
export const HANDSHAKE_PATH = "/api/vorn/v1/client-auth/handshake";
export const RENEW_PATH = "/api/vorn/v1/client-auth/renew";
export const SIGNATURE_PREFIX = "v1:";

export const SIGNING_HEADERS = {
  protocol: "X-Morvane-Protocol",
  token: "X-Morvane-Token",
  timestamp: "X-Morvane-Ts",
  nonce: "X-Morvane-Nonce",
  signature: "X-Morvane-Sig",
} as const;

/** Keys and salts travel as base64url without padding. */
export type HandshakeRequest = {
  client_pubkey: string;
  client: { platform: string; app_version: string; sdk_version: string; install_id: string };
};

export type HandshakeAnswer = {
  server_pubkey: string;
  salt: string;
  qcap_token: string;
  /** Seconds. */
  expires_in: number;
  /** Seconds since 1970. */
  server_time: number;
};

export const SIGNING_REFUSALS = {
  headerMissing: "QCAP_AUTH_MISSING",
  protocolUnknown: "CLIENT_UPGRADE_REQUIRED",
  tokenUnknown: "QCAP_TOKEN_INVALID",
  tokenExpired: "QCAP_TOKEN_EXPIRED",
  signatureWrong: "QCAP_SIGNATURE_INVALID",
  clockSkew: "QCAP_CLOCK_SKEW",
  replay: "QCAP_REPLAY",
  keyInvalid: "QCAP_KEY_INVALID",
} as const;

// --- envelopes

export const GATEWAY_STATUS = {
  bad_request: 400,
  unauthorized: 401,
  step_up_required: 403,
  forbidden: 403,
  not_found: 404,
  conflict: 409,
  unprocessable: 422,
  upgrade_required: 426,
  rate_limited: 429,
  unavailable: 503,
} as const;
export type GatewayFailureCode = keyof typeof GATEWAY_STATUS;

export type GatewayEnvelope =
  | { code: "ok"; data: unknown; request_id: string }
  | {
      code: GatewayFailureCode;
      reason?: string;
      message?: string;
      request_id: string;
      meta?: Record<string, unknown>;
      fields?: Record<string, string>;
    };

// --- tokens

export const DEVICE_RESOURCE = "urn:morvane:device";
export const DEVICE_SCOPE = "openid offline_access profile device";
export const AI_RESOURCE = "urn:morvane:ai";
export const AI_SCOPE = "openid offline_access ai";

export type AiTokenBundle = {
  access_token: string;
  token_type: "Bearer";
  /** Seconds. */
  expires_in: number;
  refresh_token: string;
  refresh_token_expires_in: number;
  scope: string;
};

export type VornTokenBundle = {
  access_token: string;
  refresh_token: string;
  /** Seconds. */
  expires_in: number;
  ai_cloud_token?: AiTokenBundle;
};

// --- models

export const CLOUD_USER_CONFIG_PATH = "/api/vorn/v1/cloud/user-config";
export const CLOUD_MODELS_PATH = "/api/vorn/v1/cloud/models";

// --- devices

export const PEER_DIRECTORY_PATH = "/iot/openapi/p2p/getPeerIdBySn";

/** One device of an account. What a device lacks is left out, never sent empty. */
export type CloudDeviceRecord = {
  id: string;
  deviceSn: string;
  deviceName?: string;
  boundAt: string;
  deviceModel?: string;
  lan_ip?: string;
  local_server_port?: number;
  peer_id?: string;
  cloud_host?: string;
  cloud_port?: number;
  /** With which the device proves who it is (`device-proof.ts`). */
  identity_key?: string;
  basic_snapshot?: { device_sn: string; device_name?: string; model_name?: string; updated_at?: string };
  runtime_snapshot?: {
    device: { device_sn: string };
    runtime?: { cpu_usage_percent?: number; memory_usage_percent?: number };
    agents?: { count: number };
    updated_at?: string;
  };
};
