import type { LocalRequestFields } from "#shared/bridge/device-calls.ts";
import type { DesktopBridge } from "#shared/bridge/desktop.ts";
import type { LocalHttpResult } from "#shared/local-http.ts";
import type { LocalHttpOptions } from "./index.ts";
import { inLane } from "./lanes.ts";
import { encodeMultipart } from "./multipart.ts";

/** The host sends the request, free of the page's origin rules and over whichever way leads to the device. */
export async function askThroughHost(host: DesktopBridge, options: LocalHttpOptions): Promise<LocalHttpResult> {
  const fields: LocalRequestFields = {
    method: options.method,
    timeoutMs: options.timeoutMs,
    maxBytes: options.maxBytes,
    ...bodyFor(options),
    ...(options.responseType && { responseType: options.responseType }),
    ...(options.truncate && { truncate: true }),
  };
  const go = () => send(host, options, fields);
  return fields.bodyBlob ? inLane(fields.bodyBlob.size, options.signal, go) : go();
}

async function send(host: DesktopBridge, options: LocalHttpOptions, fields: LocalRequestFields) {
  const { url, device, signal, onUploadProgress } = options;
  const dispatch = () => {
    signal?.throwIfAborted();
    options.onDispatch?.();
    onUploadProgress?.(0);
    signal?.throwIfAborted();
  };

  let result: LocalHttpResult;
  if (device) {
    const { request, cancelRequest, onBodySent } = host.deviceConnections ?? {};
    if (!request) return notOffered;
    const requestId = crypto.randomUUID();
    const cancel = () => void cancelRequest?.(device.sn, requestId).catch(() => {});
    dispatch();
    signal?.addEventListener("abort", cancel, { once: true });
    const size = fields.bodyBlob?.size;
    const unhear =
      onUploadProgress && size
        ? onBodySent?.((sent) => sent.requestId === requestId && onUploadProgress(sent.bytes / size))
        : undefined;
    try {
      result = await request({ ...device, ...fields, requestId });
    } finally {
      unhear?.();
      signal?.removeEventListener("abort", cancel);
    }
  } else {
    const fetch = host.peertun?.localFetch;
    if (!fetch) return notOffered;
    dispatch();
    result = await fetch({ ...fields, url });
  }
  // A caller that can try again needs to know whether a body that failed had left whole.
  if (result.ok) onUploadProgress?.(1);
  return result;
}

function bodyFor({ headers, body }: LocalHttpOptions): Pick<LocalRequestFields, "headers" | "body" | "bodyBlob"> {
  if (body === undefined || typeof body === "string") return { headers, body };
  if (body instanceof Blob) return { headers, bodyBlob: body };
  const encoded = encodeMultipart(body);
  const others = Object.entries(headers ?? {}).filter(([name]) => name.toLowerCase() !== "content-type");
  return {
    headers: { ...Object.fromEntries(others), "Content-Type": encoded.contentType },
    ...(typeof encoded.body === "string" ? { body: encoded.body } : { bodyBlob: encoded.body }),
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
