import type { TransportCode, TransportStage } from "#shared/local-http.ts";

/** What the device itself thinks of a failure. */
export type DeviceVerdict = {
  lastErrorClass?: string | undefined;
  /** "retry_now", "action_then_retry" or "no_retry". */
  lastErrorRetry?: string | undefined;
  lastErrorReferenceId?: string | undefined;
};

/**
 * The device refused, or the gateway in front of it did. `message` is for logs only: screens choose their words by
 * code and class.
 */
export class LocalServerError extends Error {
  override readonly name = "LocalServerError";
  /** The device's number, or the gateway's word such as "DRAINING". */
  readonly code: number | string;
  /** Kept whole: some failures share a code and differ by `data.reason`. */
  readonly data: unknown;
  readonly httpStatus: number | undefined;
  readonly errorType: string | undefined;
  readonly failure: DeviceVerdict | undefined;
  /** The "Retry-After" header as it came. */
  readonly retryAfter: string | undefined;
  readonly errorCode: string | undefined;

  constructor(
    code: number | string,
    message: string,
    data?: unknown,
    httpStatus?: number,
    errorType?: string,
    failure?: DeviceVerdict,
    retryAfter?: string,
    errorCode?: string,
  ) {
    super(message || `code=${code}`);
    this.code = code;
    this.data = data;
    this.httpStatus = httpStatus;
    this.errorType = errorType;
    this.failure = failure;
    this.retryAfter = retryAfter;
    this.errorCode = errorCode;
  }
}

/** The code of a refusal for what a text says. */
export const AGENT_CONTENT_BLOCKED = 20_030;

/** An HTTP status that says no, and nothing readable beside it. */
export class LocalHttpError extends Error {
  override readonly name = "LocalHttpError";
  readonly httpStatus: number;
  /** The "Retry-After" header as it came. */
  readonly retryAfter: string | undefined;

  constructor(httpStatus: number, retryAfter?: string) {
    super(`HTTP ${httpStatus}`);
    this.httpStatus = httpStatus;
    this.retryAfter = retryAfter;
  }
}

/** The exchange with the device didn't come to its end. */
export class LocalTransportError extends Error {
  override readonly name = "LocalTransportError";
  readonly transportCode: TransportCode;
  readonly stage: TransportStage;
  readonly elapsedMs: number;
  /** False only when it is certain that nothing ran. After true, look what the device holds before repeating a write. */
  readonly requestMayHaveReachedServer: boolean;

  constructor(
    message: string,
    transportCode: TransportCode,
    stage: TransportStage,
    elapsedMs: number,
    requestMayHaveReachedServer: boolean,
  ) {
    super(message);
    this.transportCode = transportCode;
    this.stage = stage;
    this.elapsedMs = elapsedMs;
    this.requestMayHaveReachedServer = requestMayHaveReachedServer;
  }
}

/** Another device answers at the address: this one has moved or gone. The other one gets nothing that was meant for it. */
export class OtherDeviceError extends LocalTransportError {
  constructor(found: string) {
    super(`device ${found} answers at this address`, "network_unreachable", "connect", 0, false);
  }
}

/** The device answered, but not in the form that was agreed. */
export const invalidAnswer = (message: string): LocalTransportError =>
  new LocalTransportError(message, "invalid_response", "response_body", 0, true);

/** The device couldn't use the account's cloud token that came with the request. */
export class CloudForwardAuthError extends Error {
  override readonly name = "CloudForwardAuthError";
  readonly code: number | string | undefined;
  readonly httpStatus: number;
  /** "token_missing", "scope_insufficient" or a newer word. */
  readonly cloudAuthReason: string;

  constructor(cloudAuthReason: string, httpStatus: number, code?: number | string) {
    super(`cloud authorization refused: ${cloudAuthReason}`);
    this.cloudAuthReason = cloudAuthReason;
    this.httpStatus = httpStatus;
    this.code = code;
  }
}

/** A device lets nobody in without a token of the account's cloud, and that gave none. */
export class CloudUnreachableError extends Error {
  override readonly name = "CloudUnreachableError";
}

/** The device speaks another version of the chat contract. */
export class ContractVersionMismatchError extends Error {
  override readonly name = "ContractVersionMismatchError";
  readonly serverContractVersion: number;

  constructor(serverContractVersion?: unknown) {
    const version = Number.isSafeInteger(serverContractVersion) ? (serverContractVersion as number) : 0;
    super(`contract_version_mismatch: server_contract_version=${version}`);
    this.serverContractVersion = version;
  }
}

/** The device doesn't belong to the signed-in account. */
export class DeviceUnboundError extends Error {
  override readonly name = "DeviceUnboundError";
  readonly deviceSn: string;

  constructor(deviceSn: string) {
    super("the device isn't bound to this account");
    this.deviceSn = deviceSn;
  }
}

/** The device doesn't offer this newer form of a feature. */
export class ReplacementContractUnavailableError extends Error {
  override readonly name = "ReplacementContractUnavailableError";
  readonly contract: string;

  constructor(contract: string) {
    super(`the device doesn't serve ${contract}`);
    this.contract = contract;
  }
}

/** The device took the order and still works on it. Read the operation later. */
export class AgentCreationPendingError extends Error {
  override readonly name = "AgentCreationPendingError";
  readonly operationId: string;

  constructor(operationId: string) {
    super("the agent is still being created");
    this.operationId = operationId;
  }
}
