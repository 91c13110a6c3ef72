import { DEVICE_HTTP_TIMEOUT_MS, type LocalHttpResult } from "#shared/local-http.ts";
import { desktop } from "../../desktop.ts";
import { askFromPage } from "./from-page.ts";
import { askThroughHost } from "./through-host.ts";

export type {
  LocalHttpAnswer,
  LocalHttpFailure,
  LocalHttpResult,
  TransportCode,
  TransportStage,
} from "#shared/local-http.ts";

export type LocalHttpOptions = {
  /** The whole address. The host doesn't use it for a request that names its device. */
  url: string;
  /** Sends the request over whatever way leads to this device. */
  device?: DeviceTarget | undefined;
  method?: string | undefined;
  headers?: Record<string, string> | undefined;
  body?: string | FormData | Blob | undefined;
  /** For the whole call, however many ways it tries. */
  timeoutMs?: number | undefined;
  /** The most bytes that the answer's body may have. */
  maxBytes?: number | undefined;
  /** "base64" asks for the body's bytes, in `bodyBase64`. */
  responseType?: "base64" | undefined;
  /** With "base64" and `maxBytes`: a longer body is cut there instead of failing. */
  truncate?: boolean | undefined;
  signal?: AbortSignal | undefined;
  /** It leaves also when the page ends in this moment. */
  keepalive?: boolean | undefined;
  /** The request leaves now: from here on the other end may have seen it. */
  onDispatch?: (() => void) | undefined;
  /** From 0 to 1. */
  onUploadProgress?: ((fraction: number) => void) | undefined;
};

export type DeviceTarget = {
  sn: string;
  /** Path and query on the device. */
  path: string;
  /** "firmware" for the service that updates the device. */
  service?: "firmware" | undefined;
  /** Ends the request at the first way that doesn't answer. */
  disableFailover?: boolean | undefined;
};

/**
 * The pages' one way out to a device or another address on the local network. What happens to the request is always a
 * result; the call rejects only when nothing was sent: cancelled before, a body that can't be built, or a record that
 * the host refuses.
 */
export async function localHttp(options: LocalHttpOptions): Promise<LocalHttpResult> {
  const complete = { ...options, timeoutMs: options.timeoutMs ?? DEVICE_HTTP_TIMEOUT_MS };
  const host = desktop();
  return host ? askThroughHost(host, complete) : askFromPage(complete);
}
