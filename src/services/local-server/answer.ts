import type { LocalHttpAnswer, LocalHttpFailure } from "#shared/local-http.ts";
import { anything, from, isRecord, mapped, numeric, optional, or, record, text, type Reader } from "#shared/readers.ts";
import { isBareRefusal } from "#shared/bare-refusal.ts";
import {
  CloudForwardAuthError,
  ContractVersionMismatchError,
  type DeviceVerdict,
  invalidAnswer,
  LocalHttpError,
  LocalServerError,
  LocalTransportError,
} from "./errors.ts";

const word = optional(text(256));

const verdict: Reader<DeviceVerdict> = mapped(
  record({
    lastErrorClass: optional(text(256), "last_error_class"),
    lastErrorRetry: optional(text(256), "last_error_retry"),
    lastErrorReferenceId: optional(text(256), "last_error_reference_id"),
  }),
  (read) => (Object.keys(read).length ? read : undefined),
);

/** The form of every answer of the device's API; 200 means success, whatever the HTTP status says. */
const envelope = record({
  code: numeric,
  message: from("msg", or(text(4096), "")),
  data: optional(anything),
  error: optional(record({ type: word, code: word })),
  failure: optional(verdict),
});

/** How the gateway in front of the device reports that the device's services can't answer. */
const gatewayFailure = record({ error: record({ code: text(256), message: or(text(4096), "") }) });

/** What was asked for is done: here, with something new, or with nothing more to say. */
const DONE: readonly number[] = [200, 201, 204];

export const CONTRACT_MISMATCH = "contract_version_mismatch";

type Answer = Pick<LocalHttpAnswer, "ok" | "status" | "headers" | "body">;

/** What the answer holds. Everything that isn't a success is thrown as one of the error classes. */
export function dataOf(result: Answer | LocalHttpFailure, accepted: readonly number[] = []): unknown {
  if (!result.ok) throw transportError(result);
  const { status, body } = result;
  const json = parsed(body);
  const failure = failureIn(result, json, accepted);
  if (failure) throw failure;
  if (envelope(json)) return (json as { data?: unknown }).data;
  // Older devices answer some records without an envelope.
  if (isRecord(json) && !("code" in json)) return json;
  if (body.trim() === "" && status !== 200) return undefined;
  throw invalidAnswer("the device's answer can't be read");
}

/** The error that an answer stands for; undefined for a success. */
export function failureIn(
  { status, headers, body }: Answer,
  json = parsed(body),
  accepted: readonly number[] = [],
): Error | undefined {
  const cloudAuth = headers["x-morvane-cloud-auth-error"];
  if (cloudAuth) return new CloudForwardAuthError(cloudAuth, status, envelope(json)?.code);
  const retryAfter = headers["retry-after"];
  const refusal = refusalIn(json, status, retryAfter);
  if (refusal) return refusal;
  if (isRecord(json) && json["code"] === CONTRACT_MISMATCH)
    return new ContractVersionMismatchError(json["server_contract_version"]);
  const gateway = gatewayFailure(json)?.error;
  if (gateway)
    return new LocalServerError(gateway.code, gateway.message, undefined, status, undefined, undefined, retryAfter);
  if (!DONE.includes(status) && !accepted.includes(status)) return new LocalHttpError(status, retryAfter);
  return isBareRefusal(json) ? new LocalServerError("refused", "", json, status) : undefined;
}

/** What the device's envelope says when it isn't a success. */
export function refusalIn(value: unknown, status?: number, retryAfter?: string): LocalServerError | undefined {
  const answer = envelope(value);
  if (!answer || answer.code === 200) return undefined;
  const { code, message, data, error, failure } = answer;
  return new LocalServerError(code, message, data, status, error?.type, failure, retryAfter, error?.code);
}

export const transportError = (failure: LocalHttpFailure): LocalTransportError =>
  new LocalTransportError(
    failure.error || "network failed",
    failure.errorCode,
    failure.errorStage,
    failure.elapsedMs,
    failure.requestMayHaveReachedServer,
  );

function parsed(body: string): unknown {
  try {
    return JSON.parse(body);
  } catch {
    return undefined;
  }
}
