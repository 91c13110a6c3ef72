import { SIGNING_REFUSALS } from "#shared/cloud-protocol.ts";
import { anything, finite, isRecord, readJson, text } from "#shared/readers.ts";
import { getAiAccessToken, withAiToken } from "#src/services/account/index.ts";
import { isBareRefusal } from "#shared/bare-refusal.ts";
import { asJson, qcapFetch } from "#src/utils/qcap/index.ts";
import { SessionBoundaryError, standingNow } from "#src/utils/session/index.ts";

const BASE = "/api/vorn/v1/cloud/";
const TIME_LIMIT_MS = 20_000;

type Refusal = { status?: number; requestId?: string; retryAfterMs?: number; details?: Record<string, unknown> };

/** The cloud refused something about a purchase, or its answer doesn't fit. The code is the message. */
export class CloudPaymentError extends Error {
  override readonly name = "CloudPaymentError";
  readonly code: string;
  /** 0 when it didn't come with an answer. */
  readonly status: number;
  readonly requestId: string;
  readonly retryAfterMs: number;
  /** What else the refusal says. */
  readonly details: Record<string, unknown>;

  constructor(code: string, { status = 0, requestId = "", retryAfterMs = 0, details = {} }: Refusal = {}) {
    super(code);
    this.code = code;
    this.status = status;
    this.requestId = requestId;
    this.retryAfterMs = retryAfterMs;
    this.details = details;
  }

  /** The order number of a rented device that is paid already and stands in the way. */
  get paidCloudOrderNo(): string | undefined {
    const { order_no: orderNo, recovery } = this.details;
    if (this.code === "cloud_host.fulfillment_pending") return text(200)(orderNo);
    const isPaid = this.code === "cloud_host.checkout_pending" && isRecord(recovery) && recovery["status"] === "paid";
    return isPaid ? text(200)(recovery["order_no"]) : undefined;
  }
}

export const hasPaymentCode = (error: unknown, ...codes: string[]): boolean =>
  error instanceof CloudPaymentError && codes.includes(error.code);

/**
 * Whether a request may have been carried out although it failed: its answer was lost, came too late, or can't be read.
 * What it was about has to be read before anything is asked for again.
 */
export function isOutcomeUnknown(error: unknown): boolean {
  if (!(error instanceof CloudPaymentError)) return !(error instanceof SessionBoundaryError);
  return error.code === SIGNING_REFUSALS.replay || error.code === "invalid_response" || error.status >= 500;
}

type PaymentInit = {
  method?: "GET" | "POST";
  body?: Record<string, unknown>;
  signal?: AbortSignal | undefined;
  /** The request names what it is about, so the cloud does it only once. */
  repeatable?: boolean;
};

/**
 * Asks about purchases as the signed-in account; the path stands below the cloud's payments. It ends with the session and
 * the region in which it began, and after 20 seconds, which says nothing about what became of it.
 */
export async function cloudPaymentRequest(
  path: string,
  { method = "GET", body, signal: given, repeatable = false }: PaymentInit = {},
): Promise<unknown> {
  const standing = standingNow();
  const limits = [standing.signal, AbortSignal.timeout(TIME_LIMIT_MS)];
  const signal = AbortSignal.any(given ? [given, ...limits] : limits);
  const stillCurrent = () => {
    standing.check();
    signal.throwIfAborted();
  };
  try {
    stillCurrent();
    const response = await withAiToken(getAiAccessToken, signal, (headers) => {
      stillCurrent();
      const init = body ? asJson({ body, headers }) : { headers };
      return qcapFetch(method, BASE + path, { ...init, signal, repeatable });
    });
    const answer = readJson(await response.text(), anything);
    stillCurrent();
    return contentOf(response, answer);
  } catch (error) {
    // Whatever fails on the way: these are the reason.
    if (standing.isOver() || given?.aborted) signal.throwIfAborted();
    standing.check();
    throw error;
  } finally {
    standing.end();
  }
}

function contentOf(response: Response, answer: unknown): unknown {
  const isRefused = isBareRefusal(answer) || (isRecord(answer) && answer["success"] === false);
  if (!response.ok || isRefused) throw refusalOf(response, answer);
  if (answer === undefined) throw new CloudPaymentError("invalid_response", { status: response.status });
  return isRecord(answer) && Object.hasOwn(answer, "data") ? answer["data"] : answer;
}

function refusalOf({ status, headers }: Response, answer: unknown): CloudPaymentError {
  const said = isRecord(answer) ? answer : {};
  const inner = isRecord(said["error"]) ? said["error"] : {};
  const filled = Object.entries(said).filter(([, value]) => value !== null && value !== "");
  const isCopy = said["reason"] === SIGNING_REFUSALS.replay;
  const words = [isCopy && SIGNING_REFUSALS.replay, said["code"], inner["code"], said["error"]];
  return new CloudPaymentError(words.find((word) => typeof word === "string" && word !== "")?.toString() ?? "unknown", {
    status,
    requestId: text(400)(said["request_id"]) || (headers.get("x-request-id") ?? ""),
    retryAfterMs: finite(said["retry_after_ms"]) ?? 0,
    details: { ...inner, ...Object.fromEntries(filled) },
  });
}
