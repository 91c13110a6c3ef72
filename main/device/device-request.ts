import type { DeviceRequest, LocalRequestFields } from "#shared/bridge/device-calls.ts";
import { FIRMWARE_PREFIX } from "#shared/device-ports.ts";
import { DEVICE_HTTP_TIMEOUT_MS } from "#shared/local-http.ts";
import { isRecord, within } from "#shared/readers.ts";
import { PageFlow } from "../bridge/flows.ts";

/** The fields of a page's request that every kind of request has, read and complete. */
export type ReadRequestFields = {
  method: string;
  headers: Record<string, string>;
  timeoutMs: number;
  maxBytes: number;
  body?: string;
  bodyBase64?: string;
  bodyBlob?: PageFlow;
  responseType?: "base64";
  truncate?: boolean;
};

export type RoutedDeviceRequest = ReadRequestFields & {
  sn: string;
  requestId: string;
  path: string;
  service?: "firmware";
  disableFailover?: boolean;
};

export const MEGABYTE = 1024 * 1024;
export const REQUEST_METHODS: ReadonlySet<string> = new Set(["GET", "HEAD", "POST", "PUT", "PATCH", "DELETE"]);
const FIRMWARE_PATHS = [`${FIRMWARE_PREFIX}/`, FIRMWARE_PREFIX.replace(/v1$/, "v2/")];
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i;

export const timeLimit = within(1, 30 * 60_000);
export const sizeLimit = within(1, 64 * MEGABYTE);

/** Reads a page's request as a whole. Throws when any part of it breaks a rule; nothing is dropped in silence. */
export function validateRequest(input: unknown): RoutedDeviceRequest {
  if (!isRecord(input)) throw new Error("Invalid device request");
  const { sn, requestId, path, service, disableFailover } = input as Partial<Record<keyof DeviceRequest, unknown>>;
  if (typeof sn !== "string" || !sn.trim() || typeof requestId !== "string" || !UUID.test(requestId) || !isPath(path))
    throw new Error("Invalid device request");
  if (service !== undefined && (service !== "firmware" || !isFirmwarePath(path)))
    throw new Error("Invalid firmware request");
  const fields = readRequestFields(input);
  if (!fields || !isFlag(disableFailover)) throw new Error("Invalid device request parameters");
  return {
    sn: sn.trim(),
    requestId,
    path,
    ...fields,
    ...(service && { service }),
    ...(disableFailover !== undefined && { disableFailover }),
  };
}

/** Undefined when one of the fields can't be taken as it is. */
export function readRequestFields(input: Record<string, unknown>): ReadRequestFields | undefined {
  const given = input as { [K in keyof LocalRequestFields]: unknown };
  const { body, bodyBase64, bodyBlob, responseType, truncate } = given;
  const method = typeof given.method === "string" ? given.method.toUpperCase() : (given.method ?? "GET");
  const headers = normalizeHeaders(given.headers);
  const timeoutMs = timeLimit(given.timeoutMs ?? DEVICE_HTTP_TIMEOUT_MS);
  const maxBytes = sizeLimit(given.maxBytes ?? 4 * MEGABYTE);
  const fits =
    isText(body) &&
    isText(bodyBase64) &&
    (bodyBlob === undefined || bodyBlob instanceof PageFlow) &&
    [body, bodyBase64, bodyBlob].filter((one) => one !== undefined).length <= 1 &&
    Buffer.byteLength(body ?? "") <= 16 * MEGABYTE &&
    (bodyBase64?.length ?? 0) <= 24 * MEGABYTE &&
    (responseType === undefined || responseType === "base64") &&
    isFlag(truncate) &&
    (!truncate || (responseType === "base64" && given.maxBytes !== undefined));
  if (!fits || !headers || timeoutMs === undefined || maxBytes === undefined) return undefined;
  if (typeof method !== "string" || !REQUEST_METHODS.has(method)) return undefined;
  return {
    method,
    headers,
    timeoutMs,
    maxBytes,
    ...(body !== undefined && { body }),
    ...(bodyBase64 !== undefined && { bodyBase64 }),
    ...(bodyBlob && { bodyBlob }),
    ...(responseType && { responseType }),
    ...(truncate !== undefined && { truncate }),
  };
}

const MOST_HEADERS = 64;
const LONGEST_HEADERS = 16 * 1024;
const TOKEN = /^[!#$%&'*+.^_`|~0-9a-z-]+$/;
/** What HTTP can carry in a header, without control characters. */
const HEADER_VALUE = /^[ -~\u00a0-\u00ff]*$/;
/** These belong to the connection, or would speak for someone else. */
const FORBIDDEN = /^(host|connection|keep-alive|upgrade|expect|te|trailer|content-length|transfer-encoding|cookie)$/;
const FORBIDDEN_KINDS = /^(sec-|proxy-|x-forwarded-)/;

/** The headers with lower-case names; null when one of them isn't acceptable. */
export function normalizeHeaders(value: unknown): Record<string, string> | null {
  if (value === undefined) return {};
  if (!isRecord(value)) return null;
  const entries = Object.entries(value);
  if (entries.length > MOST_HEADERS) return null;
  const headers = new Map<string, string>();
  let length = 0;
  for (const [given, text] of entries) {
    const name = given.toLowerCase();
    if (!TOKEN.test(name) || FORBIDDEN.test(name) || FORBIDDEN_KINDS.test(name) || headers.has(name)) return null;
    if (typeof text !== "string" || !HEADER_VALUE.test(text)) return null;
    length += Buffer.byteLength(name) + Buffer.byteLength(text);
    headers.set(name, text);
  }
  return length > LONGEST_HEADERS ? null : Object.fromEntries(headers);
}

const isText = (value: unknown): value is string | undefined => value === undefined || typeof value === "string";
const isFlag = (value: unknown): value is boolean | undefined => value === undefined || typeof value === "boolean";

const isPath = (path: unknown): path is string =>
  typeof path === "string" && /^\/(?!\/)[^\s\p{Cc}\\#]*$/u.test(path) && Buffer.byteLength(path) <= 8192;

/** Only a path that stays the same when it is parsed, so that no dot segment leads out of the service. */
function isFirmwarePath(path: string): boolean {
  const [plain = ""] = path.split("?");
  return (
    FIRMWARE_PATHS.some((prefix) => plain.startsWith(prefix)) && new URL(path, "http://127.0.0.1").pathname === plain
  );
}
