import { SIGNING_REFUSALS } from "#shared/cloud-protocol.ts";
import { optional, plainRecord, type ReadBy, readJson, record, text } from "#shared/readers.ts";

/** What every answer of the gateway is wrapped in, also a refusal. */
const envelope = record({
  code: optional(text(200)),
  data: optional((value: unknown) => value),
  reason: optional(text(200)),
  message: optional(text()),
  requestId: optional(text(400), "request_id"),
  meta: optional(plainRecord),
  fields: optional(plainRecord),
});
export type Envelope = ReadBy<typeof envelope>;

export const parseEnvelope = (json: string): Envelope | undefined => readJson(json, envelope);
export const isQcapSuccessEnvelope = (envelope: Envelope | undefined): boolean => envelope?.code === "ok";

/** What the gateway says about a request that it didn't carry out. */
export class GatewayFailure extends Error {
  readonly status: number;
  /** In lower case, for instance "unauthorized"; empty when the answer can't be read. */
  readonly code: string;
  /** In upper case, for instance "AUTH_TOKEN_INVALID"; may be empty. */
  readonly reason: string;
  /** What the cloud itself says of it, which people can read; may be empty. */
  readonly said: string;
  readonly requestId: string;
  readonly meta: Record<string, unknown> | undefined;
  readonly fields: Record<string, unknown> | undefined;
  /** The same request had come before, and its answer was lost: it may have been carried out then. */
  mayHaveRun: boolean;

  constructor(status: number, envelope: Omit<Envelope, "data">, message: string) {
    super(envelope.message || message);
    this.status = status;
    this.code = envelope.code ?? "";
    this.reason = envelope.reason ?? "";
    this.said = envelope.message ?? "";
    this.requestId = envelope.requestId ?? "";
    this.meta = envelope.meta;
    this.fields = envelope.fields;
    this.mayHaveRun = this.reason === SIGNING_REFUSALS.replay;
  }
}

/** A signed request that was refused, or whose answer can't be read. */
export class QcapEnvelopeError extends GatewayFailure {
  override readonly name = "QcapEnvelopeError";

  constructor(status: number, envelope: Envelope = {}) {
    super(status, envelope, `${envelope.code || "http"}/${envelope.reason ?? ""} (${status})`);
  }
}

/** Refused because of the signature, not because of the user. */
export const isQcapHandshakeVerifyFailure = (error: unknown): boolean =>
  error instanceof GatewayFailure && error.status === 401 && /^QCAP_/i.test(error.reason);
