/** Signing in to a service on its own page, in a window of the application: what pages and host tell each other of it. */
import { isRecord, list, oneOf, optional as maybe, record, text, whole, type ReadBy, type Reader } from "./readers.ts";

export const WEB_SESSION_CAPABILITY = "connector_web_session_v1";
export const WEB_SESSION_VERSION = "1";

export const MAX_IDENTIFIER_BYTES = 256;
export const MAX_URL_BYTES = 2048;
const MAX_OWNER_ACCESS_TOKEN_BYTES = 16_384;
const MAX_START_BODY_BYTES = 32_768;

const UUID_4 = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i;
// oxlint-disable-next-line no-control-regex -- they are what is looked for
const CONTROL = /[\u0000-\u001f\u007f-\u009f]/;
const encoder = new TextEncoder();
export const bytesIn = (text: string): number => encoder.encode(text).length;

type Rules = { required?: boolean; rejectWhitespace?: boolean };

/** The trimmed text when it is short enough and plain; undefined otherwise. */
export function boundedString(value: unknown, maxBytes: number, rules: Rules = {}): string | undefined {
  if (typeof value !== "string") return undefined;
  const trimmed = value.trim();
  if (rules.required !== false && !trimmed) return undefined;
  if (trimmed.length > maxBytes || bytesIn(trimmed) > maxBytes || CONTROL.test(trimmed)) return undefined;
  return rules.rejectWhitespace && /\s/.test(trimmed) ? undefined : trimmed;
}

type Field = { is: (value: unknown) => unknown; optional?: true };
const id: Field = { is: (value) => boundedString(value, MAX_IDENTIFIER_BYTES) };
const address: Field = { is: (value) => boundedString(value, MAX_URL_BYTES) };
const optional = (field: Field): Field => ({ ...field, optional: true });
const exactly = (...allowed: unknown[]): Field => ({ is: (value) => (allowed.includes(value) ? value : undefined) });

const START: Record<string, Field> = {
  version: exactly(1),
  attempt_id: { is: (value) => (typeof value === "string" && UUID_4.test(value) ? value : undefined) },
  gateway_base_url: address,
  owner_access_token: {
    is: (value) => boundedString(value, MAX_OWNER_ACCESS_TOKEN_BYTES, { rejectWhitespace: true }),
  },
  provider_id: id,
  flow: exactly("authorize", "reauthorize"),
  connection_id: optional(id),
  account_selection: optional(exactly("current", "fresh")),
  login_url: optional(address),
  source_url: optional(address),
  callback_url: optional(address),
  return_to: optional(address),
  client_capability: exactly(WEB_SESSION_CAPABILITY),
  client_capability_version: exactly(WEB_SESSION_VERSION),
};

/** What a page gives to begin. The token is the one with which the user is signed in to the cloud. */
export type ConnectorWebSessionStartRequest = {
  version: 1;
  attempt_id: string;
  gateway_base_url: string;
  owner_access_token: string;
  provider_id: string;
  flow: "authorize" | "reauthorize";
  connection_id?: string;
  account_selection?: "current" | "fresh";
  login_url?: string;
  source_url?: string;
  callback_url?: string;
  return_to?: string;
  client_capability: typeof WEB_SESSION_CAPABILITY;
  client_capability_version: typeof WEB_SESSION_VERSION;
};

/** Refuses the whole record when one field is wrong, missing or too many. */
export const readStartRequest: Reader<ConnectorWebSessionStartRequest> = (value) => {
  if (!isRecord(value) || Object.keys(value).some((key) => !Object.hasOwn(START, key))) return undefined;
  const read: Record<string, unknown> = {};
  for (const [name, field] of Object.entries(START)) {
    if (value[name] === undefined && field.optional) continue;
    const found = field.is(value[name]);
    if (found === undefined) return undefined;
    read[name] = found;
  }
  if ((read["flow"] === "reauthorize") !== "connection_id" in read) return undefined;
  return bytesIn(JSON.stringify(value)) <= MAX_START_BODY_BYTES ? (read as ConnectorWebSessionStartRequest) : undefined;
};

const word = text(MAX_IDENTIFIER_BYTES);
export const webSessionCapabilities = record({ capability: word, version: word, provider_ids: list(word) });

/** The attempt that the cloud has opened, or why there is none. */
export const webSessionStart = record({
  authorization: maybe(
    record({
      state: word,
      auth_type: word,
      auth_flow: word,
      status_url: text(MAX_URL_BYTES),
      cancel_url: text(MAX_URL_BYTES),
      expires_at: word,
    }),
  ),
  error: maybe(oneOf("refused", "unavailable", "busy", "cancelled", "request_failed", "answer_invalid")),
});
export type ConnectorWebSessionStart = ReadBy<typeof webSessionStart>;

/** The one end of an attempt. */
export const webSessionResult = record({
  attempt_id: word,
  state: word,
  provider_id: word,
  status: oneOf("completed", "failed", "cancelled"),
  connection_id: maybe(word),
  credential_generation: maybe(whole),
  connection_updated_at: maybe(word),
  error_code: maybe(word),
});
export type ConnectorWebSessionResult = ReadBy<typeof webSessionResult>;
