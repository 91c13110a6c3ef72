import {
  anything,
  dictionary,
  filledText,
  flag,
  openRecord,
  optional,
  or,
  record,
  text,
  whole,
} from "#shared/readers.ts";
import { bytesIn } from "#shared/connector-web-session.ts";
import type {
  ConnectorWebSessionAdapter,
  ConnectorWebSessionCaptureContext,
  ConnectorWebSessionPolicy,
} from "./adapter.ts";

const MAX_CAPTURED_BEARER_BYTES = 8192;
const MAX_PENDING_AUTHORIZED_REQUESTS = 64;
const SUPPORTED_API_METHODS = new Set(["GET", "POST", "PUT", "PATCH", "DELETE"]);
const SCRIPT_CALLS = new Set(["XHR", "Fetch"]);

const plainHeaders = or(dictionary(text()), {});
const readSent = record({
  requestId: text(),
  type: or(text(), ""),
  /** Workers have none. */
  frameId: filledText(),
  request: record({ url: text(), method: text(), headers: plainHeaders }),
});
const readAnswered = record({
  requestId: text(),
  response: openRecord({
    url: text(),
    status: whole,
    fromDiskCache: optional(flag),
    fromServiceWorker: optional(flag),
    fromPrefetchCache: optional(flag),
  }),
});
const readEnded = record({ requestId: text(), more: optional(anything) });

const canonicalNASWebSessionOrigin = (address: string): string | undefined => {
  const url = URL.parse(address);
  return url && /^https?:$/.test(url.protocol) && url.hostname ? url.origin : undefined;
};

function exactNASOriginURL(address: string, origin: string): boolean {
  const url = URL.parse(address);
  return url?.origin === origin && !url.username && !url.password;
}

export function createNASWebSessionPolicy(input: { serverLoginURL: string }): ConnectorWebSessionPolicy | undefined {
  const url = URL.parse(input.serverLoginURL);
  const origin = canonicalNASWebSessionOrigin(input.serverLoginURL);
  if (!url || !origin || url.username || url.password) return undefined;
  return {
    service: "nas",
    title: "NAS sign-in",
    loginURL: url.href,
    ...(url.protocol === "http:" && {
      securityNotice: "HTTP sign-in is not encrypted. Continue only on a trusted local network.",
    }),
    isURLAllowed: (address) => exactNASOriginURL(address, origin),
  };
}

/** The bearer in its usual form, if the request carries one. */
export function captureNASBearerAuthorization(headers: Record<string, string>): string | undefined {
  const value = Object.entries(headers).find(([name]) => name.toLowerCase() === "authorization")?.[1];
  const token = /^bearer (\S+)$/i.exec(value?.trim() ?? "")?.[1];
  return token && bytesIn(token) <= MAX_CAPTURED_BEARER_BYTES ? `Bearer ${token}` : undefined;
}

type Pending = { bearer: string; address: string; method: string; status?: number };

/** Waits for a call of the page's own script that carries a bearer and succeeds. */
export function installNASWebSessionCapture(context: ConnectorWebSessionCaptureContext): () => void {
  const { page, loginURL, submit, fail } = context;
  const origin = canonicalNASWebSessionOrigin(loginURL);
  if (!origin) {
    fail("nas_login_origin_invalid");
    return () => {};
  }
  const pending = new Map<string, Pending>();
  let submitted = false;

  const sent = (parameters: unknown) => {
    const read = readSent(parameters);
    if (!read || submitted) return;
    const { requestId, type, request } = read;
    // A redirect begins the same request anew.
    pending.delete(requestId);
    const method = request.method.toUpperCase();
    const bearer = captureNASBearerAuthorization(request.headers);
    if (!SCRIPT_CALLS.has(type) || !exactNASOriginURL(request.url, origin) || !bearer) return;
    if (!SUPPORTED_API_METHODS.has(method)) return;
    for (const oldest of pending.keys()) {
      if (pending.size < MAX_PENDING_AUTHORIZED_REQUESTS) break;
      pending.delete(oldest);
    }
    pending.set(requestId, { bearer, address: request.url, method });
  };
  const answered = (parameters: unknown) => {
    const read = readAnswered(parameters);
    const call = read && pending.get(read.requestId);
    if (!call) return;
    const { url, status, fromDiskCache, fromServiceWorker, fromPrefetchCache } = read.response;
    const isFromDevice = !fromDiskCache && !fromServiceWorker && !fromPrefetchCache && url === call.address;
    if (isFromDevice && status >= 200 && status <= 299) call.status = status;
    else pending.delete(read.requestId);
  };
  const ended = (parameters: unknown) => {
    const id = readEnded(parameters)?.requestId ?? "";
    const call = pending.get(id);
    pending.delete(id);
    if (!call?.status || submitted) return;
    submitted = true;
    pending.clear();
    const { bearer, address, method, status } = call;
    submit({
      authorization: bearer,
      url: address,
      credential_source_url: address,
      verified_api_url: address,
      verified_api_method: method,
      verified_api_status: status,
    }).catch(() => fail("nas_completion_failed"));
  };
  const forgotten = (parameters: unknown) => void pending.delete(readEnded(parameters)?.requestId ?? "");
  const offs = [
    page.on("Network.requestWillBeSent", sent),
    page.on("Network.responseReceived", answered),
    page.on("Network.requestServedFromCache", forgotten),
    page.on("Network.loadingFinished", ended),
    page.on("Network.loadingFailed", forgotten),
  ];
  return () => {
    submitted = true;
    pending.clear();
    for (const off of offs) off();
  };
}

export const nasAdapter: ConnectorWebSessionAdapter = {
  providerID: "nas-web-connect",
  createPolicy: createNASWebSessionPolicy,
  installCapture: installNASWebSessionCapture,
};
