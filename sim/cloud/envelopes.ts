import { randomUUID } from "node:crypto";
import { GATEWAY_STATUS } from "#shared/cloud-protocol.ts";
import type { GatewayEnvelope, GatewayFailureCode } from "#shared/cloud-protocol.ts";

/** Thrown anywhere in the cloud: the request is answered with it and changes nothing. */
export class Refusal extends Error {
  readonly code: GatewayFailureCode;
  readonly reason: string;
  readonly meta: Record<string, unknown> | undefined;

  constructor(code: GatewayFailureCode, reason: string, meta?: Record<string, unknown>) {
    super(reason.toLowerCase().replaceAll("_", " "));
    this.code = code;
    this.reason = reason;
    this.meta = meta;
  }
}

/** How one family of addresses wraps its answers. */
export type Envelope = { success: (data: unknown) => unknown; failure: (refusal: Refusal) => unknown };

const requestId = () => `req_${randomUUID()}`;

export const gatewayEnvelope: Envelope = {
  success: (data): GatewayEnvelope => ({ code: "ok", data, request_id: requestId() }),
  failure: ({ code, reason, message, meta }): GatewayEnvelope => ({
    code,
    reason,
    message,
    request_id: requestId(),
    ...(meta && { meta }),
  }),
};

export const cloudApiEnvelope: Envelope = {
  success: (data) => ({ code: 0, message: "", data }),
  failure: ({ reason, message }) => ({ code: reason, message, data: null }),
};

export const peerDirectoryEnvelope: Envelope = {
  success: (data) => ({ code: 200, data, message: "" }),
  failure: ({ code, message }) => ({ code: GATEWAY_STATUS[code], data: "", message }),
};
