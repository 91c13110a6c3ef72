import { randomUUID } from "node:crypto";
import {
  ACCEPTED_PROFILES,
  READY_CONTRACTS,
  REPLACEMENT_CONTRACTS,
  type ReplacementContract,
} from "#shared/device-contracts.ts";
import { canonicalSn } from "#shared/device-serial.ts";
import { isLocalIpv4 } from "#shared/ipv4.ts";
import { isRecord, matching, oneOf, text } from "#shared/readers.ts";
import { MEGABYTE, normalizeHeaders, sizeLimit, timeLimit } from "../device/device-request.ts";

/** One request as the device's web service gets it, checked whole. */
export type WebServiceOperation = {
  operationId: string;
  deviceSn: string;
  path: string;
  method: string;
  headers: Record<string, string>;
  requiredContract?: ReplacementContract;
  body?: string;
  timeoutMs: number;
  maxBytes: number;
  disableFailover?: boolean;
  responseType: "text" | "base64";
};

const KEYS = new Set([
  "operationId",
  "deviceSn",
  "path",
  "method",
  "headers",
  "requiredContract",
  "body",
  "timeoutMs",
  "maxBytes",
  "disableFailover",
  "responseType",
]);

export const operationId = matching(/^[\w-]{1,64}$/, 64);
const contract = oneOf(...REPLACEMENT_CONTRACTS);
const responseType = oneOf("text", "base64");
const fitting = (most: number) => (value: unknown) =>
  typeof value === "string" && Buffer.byteLength(value) <= most ? value : undefined;
const path = fitting(8192);
const body = fitting(16 * MEGABYTE);

const isServed = (name: ReplacementContract) =>
  READY_CONTRACTS.has(name) && Object.values(ACCEPTED_PROFILES).some((served) => served.includes(name));

/** Undefined when any part of the record breaks a rule; nobody is told which. */
export function normalizeOperation(
  value: unknown,
  defaultTimeoutMs: number,
  defaultMaxBytes: number,
): WebServiceOperation | undefined {
  if (!isRecord(value) || Object.keys(value).some((key) => !KEYS.has(key))) return undefined;
  const given = value as { [K in keyof WebServiceOperation]: unknown };
  const required = {
    operationId: operationId(given.operationId ?? randomUUID()),
    deviceSn: canonicalSn(given.deviceSn),
    path: path(given.path),
    method: text(16)(given.method ?? "GET")?.toUpperCase(),
    headers: normalizeHeaders(given.headers) ?? undefined,
    timeoutMs: timeLimit(given.timeoutMs ?? defaultTimeoutMs),
    maxBytes: sizeLimit(given.maxBytes ?? defaultMaxBytes),
    responseType: responseType(given.responseType ?? "text"),
  };
  const optional = {
    requiredContract: contract(given.requiredContract),
    body: body(given.body),
    disableFailover: typeof given.disableFailover === "boolean" ? given.disableFailover : undefined,
  };
  const isWhole =
    Object.values(required).every((part) => part !== undefined) &&
    Object.entries(optional).every(([name, part]) => part !== undefined || value[name] === undefined) &&
    (optional.requiredContract === undefined || isServed(optional.requiredContract));
  if (!isWhole) return undefined;
  const named = Object.entries(optional).filter(([, part]) => part !== undefined);
  return { ...required, ...Object.fromEntries(named) } as WebServiceOperation;
}

/** An address that is nothing but an origin. */
function originOf(value: unknown): URL | undefined {
  if (typeof value !== "string" || !URL.canParse(value)) return undefined;
  const url = new URL(value);
  const isBare = url.pathname === "/" && !url.search && !url.hash && !url.username && !url.password;
  return isBare && !/[?#]/.test(value) ? url : undefined;
}

/** The begin of a tunnel on this computer. */
export function normalizeOrigin(value: unknown): string | undefined {
  const url = originOf(value);
  return url?.protocol === "http:" && url.hostname === "127.0.0.1" && url.port ? url.origin : undefined;
}

/** A device on the local network, by its address: a name could lead anywhere. Simulated devices live on loopback. */
export function normalizeLanTransferOrigin(value: unknown, loopbackToo = false): string | undefined {
  const url = originOf(value);
  if (!url || !/^https?:$/.test(url.protocol) || url.hostname.startsWith("169.254.")) return undefined;
  // The parser turns other spellings of a number into an address.
  const isLiteral = typeof value === "string" && value.includes(`//${url.hostname}`);
  const isTunnel = url.hostname === "127.0.0.1";
  return isLiteral && !isTunnel && isLocalIpv4(url.hostname, loopbackToo) ? url.origin : undefined;
}
