import { boundedString, bytesIn, MAX_URL_BYTES } from "#shared/connector-web-session.ts";
import { isRecord } from "#shared/readers.ts";

const MAX_CAPTURED_CREDENTIAL_BYTES = 16_384;
const MOST_HEADERS = 32;
const MOST_HEADER_BYTES = 16_384;

/** What a browser holds after the user has signed in to a service: a cookie, or a token and where it worked. */
export type ConnectorWebSessionCapturedPayload = {
  cookie?: string;
  url?: string;
  authorization?: string;
  bearer_token?: string;
  credential_source_url?: string;
  headers?: Record<string, string>;
  verified_api_url?: string;
  verified_api_method?: string;
  verified_api_status?: number;
};

const shortText = (maxBytes: number) => (value: unknown) => boundedString(value, maxBytes);
const credential = shortText(MAX_CAPTURED_CREDENTIAL_BYTES);
const address = shortText(MAX_URL_BYTES);

const FIELDS: Record<keyof ConnectorWebSessionCapturedPayload, (value: unknown) => unknown> = {
  cookie: credential,
  url: address,
  authorization: credential,
  bearer_token: credential,
  credential_source_url: address,
  headers: requestHeaders,
  verified_api_url: address,
  verified_api_method: shortText(32),
  verified_api_status: (value) =>
    Number.isInteger(value) && (value as number) >= 100 && (value as number) <= 599 ? value : undefined,
};

/** Refuses the whole payload when one field breaks its rules or isn't known. */
export function validateCapturedPayload(value: unknown): ConnectorWebSessionCapturedPayload | undefined {
  if (!isRecord(value)) return undefined;
  const read: Record<string, unknown> = {};
  for (const [name, given] of Object.entries(value)) {
    if (given === undefined) continue;
    const found = Object.hasOwn(FIELDS, name) ? FIELDS[name as keyof typeof FIELDS](given) : undefined;
    if (found === undefined) return undefined;
    read[name] = found;
  }
  return read;
}

function requestHeaders(value: unknown): Record<string, string> | undefined {
  if (!isRecord(value)) return undefined;
  const entries = Object.entries(value);
  let bytes = 0;
  for (const [name, content] of entries) {
    if (!boundedString(name, 128) || !credential(content)) return undefined;
    bytes += bytesIn(name) + bytesIn(content as string);
  }
  return entries.length <= MOST_HEADERS && bytes <= MOST_HEADER_BYTES ? (value as Record<string, string>) : undefined;
}
