import { randomUUID } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import type { LocalHttpResult } from "#shared/local-http.ts";
import type { RoutedDeviceRequest } from "../../device/device-request.ts";
import { digest, entityTag, isRemoteVersion, type RemoteVersion } from "./ledger.ts";
import { addressOf, TRACE_ROOT } from "./names.ts";

const HEADERS = {
  stream: "x-morvane-trace-stream",
  day: "x-morvane-trace-day",
  sha256: "x-morvane-trace-sha256",
  bytes: "x-morvane-trace-bytes",
};
const TIMEOUT_MS = 30_000;
const PROBE = { attempts: 3, timeoutMs: 8000, pauseMs: 1000 };

/** Whose file it is, and under which circumstances it may be written. */
export type Conditions = {
  ifMatch?: string | undefined;
  ifNoneMatch?: "*" | undefined;
  stream?: string;
  day?: string;
  bodySha256?: string;
  bodyBytes?: number;
};
export type ShareResponse = { status?: number; error?: string; headers: Record<string, string>; body?: Buffer };
export type Sending = (request: RoutedDeviceRequest, signal: AbortSignal) => Promise<LocalHttpResult>;

function conditionHeaders({ ifMatch, ifNoneMatch, stream, day, bodySha256, bodyBytes }: Conditions) {
  const isWrong =
    (ifMatch !== undefined && (ifNoneMatch !== undefined || !entityTag(ifMatch))) ||
    (stream !== undefined && !digest(stream)) ||
    (bodySha256 !== undefined && !digest(bodySha256)) ||
    (day !== undefined && !/^\d{4}-\d{2}-\d{2}$/.test(day));
  if (isWrong) throw new Error("daily-trace-conditions-required");
  const headers = {
    "if-match": ifMatch,
    "if-none-match": ifNoneMatch,
    [HEADERS.stream]: stream,
    [HEADERS.day]: day,
    [HEADERS.sha256]: bodySha256,
    [HEADERS.bytes]: bodyBytes === undefined ? undefined : String(bodyBytes),
  };
  return Object.fromEntries(Object.entries(headers).filter((one): one is [string, string] => one[1] !== undefined));
}

export type Owned =
  | { is: "own"; version: RemoteVersion }
  | { is: "other" }
  | { is: "gone" }
  | { is: "unknown"; response: ShareResponse };

type ShareOptions = { sn: string; bearer: string; send: Sending; signal: AbortSignal };

/** One device's share, as long as a run lasts. */
export class DeviceShare {
  readonly #options: ShareOptions;

  constructor(options: ShareOptions) {
    this.#options = options;
  }

  async request(
    method: string,
    path: string,
    {
      body,
      conditions = {},
      timeoutMs = TIMEOUT_MS,
    }: { body?: Buffer; conditions?: Conditions; timeoutMs?: number } = {},
  ): Promise<ShareResponse> {
    const { sn, bearer, send, signal } = this.#options;
    signal.throwIfAborted();
    const request: RoutedDeviceRequest = {
      sn,
      requestId: randomUUID(),
      path: addressOf(path),
      method,
      headers: { authorization: `Bearer ${bearer}`, ...conditionHeaders(conditions) },
      timeoutMs,
      maxBytes: 4 * 1024 * 1024,
      responseType: "base64",
      ...(body && { bodyBase64: body.toString("base64") }),
    };
    const aborted = new Promise<never>((_, reject) =>
      signal.addEventListener("abort", () => reject(signal.reason as Error), { once: true }),
    );
    const result = await Promise.race([send(request, signal), aborted]);
    signal.throwIfAborted();
    if (!result.ok) return { error: "network-unavailable", headers: {} };
    return { status: result.status, headers: result.headers, body: Buffer.from(result.bodyBase64 ?? "", "base64") };
  }

  /** Whether the device has its share open for us. Answers its first word, whatever that is. */
  async probe(): Promise<ShareResponse> {
    const { signal } = this.#options;
    for (let attempt = 1; ; attempt++) {
      const response = await this.request("OPTIONS", `${TRACE_ROOT}/`, { timeoutMs: PROBE.timeoutMs });
      if (response.status !== undefined || attempt >= PROBE.attempts) return response;
      await pause(PROBE.pauseMs, undefined, { signal });
    }
  }

  /** Whose a file is. Without our own mark on it, somebody else has written it. */
  async look(path: string, stream: string, day: string): Promise<Owned> {
    const response = await this.request("HEAD", path);
    const { status, headers } = response;
    if (status === 404) return { is: "gone" };
    if (status !== 200) return { is: "unknown", response };
    if (headers[HEADERS.stream] !== stream || headers[HEADERS.day] !== day) return { is: "other" };
    const version = {
      etag: headers["etag"],
      bodySha256: headers[HEADERS.sha256],
      bodyBytes: headers[HEADERS.bytes] === undefined ? undefined : Number(headers[HEADERS.bytes]),
    };
    return isRemoteVersion(version) ? { is: "own", version } : { is: "unknown", response };
  }
}
