import { EXTERNAL_AUTHORIZATION_ALLOWED_TARGETS, normalizeOrNull } from "./allowed-addresses.ts";

export const MAX_LOGGED_URL = 2048;
export const REFERENCE_ID = /^auth-url-[0-9a-z]+-[0-9a-z]+$/;

/** An address that wasn't opened. The user can name it to the support by its reference. */
export type AuthorizationUrlRejection = {
  referenceId: string;
  rawValue: string;
  host: string | null;
  allowedOrigins: readonly string[];
};
type Sink = (rejection: AuthorizationUrlRejection) => void;

const sinks = new Set<Sink>();
let sequence = 0;

/** Hears of every refused address; answers the function that ends that. */
export function onAuthorizationUrlRejected(sink: Sink): () => void {
  sinks.add(sink);
  return () => void sinks.delete(sink);
}

export function reportAuthorizationUrlRejected(
  value: unknown,
  allowedOrigins: readonly string[],
): AuthorizationUrlRejection {
  const rejection = {
    referenceId: `auth-url-${Date.now().toString(36)}-${(++sequence).toString(36)}`,
    rawValue: rawValueOf(value),
    host: typeof value === "string" ? hostOf(value) : null,
    allowedOrigins,
  };
  const { referenceId, host, rawValue } = rejection;
  console.warn("[external-authorization] rejected an authorization URL", {
    referenceId,
    host,
    allowedOrigins,
    value: redactForDisk(rawValue),
  });
  for (const sink of sinks) {
    try {
      sink(rejection);
    } catch {
      // Whoever listens can't keep the others from hearing it.
    }
  }
  return rejection;
}

/** The address that may be opened, or the reference under which its refusal was noted. */
export function inspectExternalAuthorizationUrl(value: unknown): {
  url: string | null;
  rejectionReferenceId: string | null;
} {
  const url = normalizeOrNull(value);
  if (url) return { url, rejectionReferenceId: null };
  // It would let whoever reads it take the bot over.
  const shown = typeof value === "string" ? value.replace(/([?&]start=)[^&#]*/gi, "$1[redacted]") : value;
  const { referenceId } = reportAuthorizationUrlRejected(shown, EXTERNAL_AUTHORIZATION_ALLOWED_TARGETS);
  return { url: null, rejectionReferenceId: referenceId };
}

/** The address that may be opened, or null; a refusal is noted. */
export const normalizeExternalAuthorizationUrl = (value: unknown): string | null =>
  inspectExternalAuthorizationUrl(value).url;

/** What an address is made of, without what it carries. */
export function redactForDisk(rawValue: string): string {
  const url = URL.parse(rawValue);
  if (!url) return `<unparseable, ${rawValue.length} chars>`;
  // Without a host all of the address is content, as in "data:" and "javascript:".
  if (!url.host) return `${url.protocol}<redacted>`;
  const names = [...new Set(url.searchParams.keys())].map((name) => `${name}=<redacted>`);
  return `${url.origin}${url.pathname}${names.length ? `?${names.join("&")}` : ""}${url.hash && "#<redacted>"}`;
}

function rawValueOf(value: unknown): string {
  if (typeof value !== "string") return `<${typeof value}>`;
  return value.length > MAX_LOGGED_URL ? `${value.slice(0, MAX_LOGGED_URL)}…` : value;
}

const hostOf = (address: string): string | null => URL.parse(address.trim())?.hostname || null;
