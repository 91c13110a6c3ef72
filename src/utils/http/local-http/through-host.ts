import type { LocalRequestFields } from "#shared/bridge/device-calls.ts";
import type { DesktopBridge } from "#shared/bridge/desktop.ts";
import type { LocalHttpResult } from "#shared/local-http.ts";
import { toBase64 } from "#shared/base64.ts";
import type { LocalHttpOptions } from "./index.ts";
import { encodeMultipartBinary, encodeMultipartText } from "./multipart.ts";

/** The host sends the request, free of the page's origin rules and over whichever way leads to the device. */
export async function askThroughHost(host: DesktopBridge, options: LocalHttpOptions): Promise<LocalHttpResult> {
  const { url, device, signal, onUploadProgress } = options;
  const fields: LocalRequestFields = {
    method: options.method,
    timeoutMs: options.timeoutMs,
    maxBytes: options.maxBytes,
    ...(await bodyFor(options)),
    ...(options.responseType && { responseType: options.responseType }),
    ...(options.truncate && { truncate: true }),
  };
  const dispatch = () => {
    signal?.throwIfAborted();
    options.onDispatch?.();
    onUploadProgress?.(0);
    signal?.throwIfAborted();
  };

  let result: LocalHttpResult;
  if (device) {
    const { request, cancelRequest } = host.deviceConnections ?? {};
    if (!request) return notOffered;
    const requestId = crypto.randomUUID();
    const cancel = () => void cancelRequest?.(device.sn, requestId).catch(() => {});
    dispatch();
    signal?.addEventListener("abort", cancel, { once: true });
    try {
      result = await request({ ...device, ...fields, requestId });
    } finally {
      signal?.removeEventListener("abort", cancel);
    }
  } else {
    const fetch = host.peertun?.localFetch;
    if (!fetch) return notOffered;
    dispatch();
    result = await fetch({ ...fields, url });
  }
  onUploadProgress?.(1);
  return result;
}

async function bodyFor({
  headers,
  body,
}: LocalHttpOptions): Promise<Pick<LocalRequestFields, "headers" | "body" | "bodyBase64">> {
  if (body === undefined || typeof body === "string") return { headers, body };
  if (body instanceof Blob) return { headers, bodyBase64: toBase64(new Uint8Array(await body.arrayBuffer())) };
  const hasFile = [...body.values()].some((value) => typeof value !== "string");
  const encoded = hasFile ? await encodeMultipartBinary(body) : encodeMultipartText(body);
  const others = Object.entries(headers ?? {}).filter(([name]) => name.toLowerCase() !== "content-type");
  return {
    headers: { ...Object.fromEntries(others), "Content-Type": encoded.contentType },
    ...(hasFile ? { bodyBase64: encoded.body } : { body: encoded.body }),
  };
}

const notOffered: LocalHttpResult = {
  ok: false,
  error: "this application can't send requests to devices",
  errorCode: "unknown",
  errorStage: "connect",
  requestMayHaveReachedServer: false,
  elapsedMs: 0,
};
