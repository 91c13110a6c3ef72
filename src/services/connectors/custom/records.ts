/** Connections that users set up themselves: an API on the web, or an MCP server. */
import { cut } from "#shared/cut.ts";
import {
  count,
  dictionary,
  either,
  filledText,
  finite,
  flag,
  list,
  listOrNull,
  mapped,
  oneOf,
  optional,
  or,
  plainRecord,
  record,
  shownText,
  text,
  type ReadBy,
  type Reader,
} from "#shared/readers.ts";

export const customKind = oneOf("custom_api", "custom_mcp");
export type CustomKind = ReadBy<typeof customKind>;

export const AUTH_KINDS = [
  "none",
  "header",
  "basic",
  "bearer",
  "oauth2_authorization_code",
  "oauth2_client_credentials",
  "mtls",
] as const;
export type CustomConnectionAuthKind = (typeof AUTH_KINDS)[number];

export const riskLevel = oneOf("read", "write", "destructive");
export type RiskLevel = ReadBy<typeof riskLevel>;

export const METHODS = ["GET", "POST", "PUT", "PATCH", "DELETE"] as const;
export type Method = (typeof METHODS)[number];

/** What a request does to the other side, as far as its method tells. */
export const riskOfMethod = (method = "GET"): RiskLevel =>
  method === "GET" ? "read" : method === "DELETE" ? "destructive" : "write";

/** Longer ones would hide the whole list in which they stand. */
const address = mapped(text(2048), (value) => (value.length * 3 > 2048 && !isAscii(value) ? undefined : value));
const isAscii = (value: string) => /^[ -~]*$/.test(value);

const tool = record({
  name: mapped(filledText(1_000_000), (name) => cut(name, 128)),
  description: optional(shownText(400)),
  risk_level: optional(riskLevel),
  source: optional(text(128)),
});
export type ToolDefinition = ReadBy<typeof tool>;

const endpoint = record({
  id: optional(text(256)),
  name: optional(shownText(256)),
  tool_name: optional(text(256)),
  endpoint_path: text(4096),
  method: oneOf(...METHODS),
  request_schema: optional(plainRecord),
  request_mapping: optional(plainRecord),
  response_mapping: optional(plainRecord),
  error_mapping: optional(plainRecord),
  pagination: optional(plainRecord),
  idempotency: optional(plainRecord),
  rate_limit: optional(plainRecord),
  risk_level: optional(riskLevel),
  description: optional(text()),
});
export const readEndpoint: Reader<CustomEndpoint> = endpoint;
/** One address of an API; each becomes a tool. */
export type CustomEndpoint = ReadBy<typeof endpoint>;

const names = list(text(256), 1024);

/** Some clouds count them. They get it back as they gave it. */
export const templateVersion = either(text(64), finite);

/** What lists carry. Descriptions of hundreds of tools would be more than may be kept together. */
const LISTED = {
  id: filledText(128),
  kind: customKind,
  name: mapped(filledText(1_000_000), (name) => cut(name, 160)),
  description: optional(shownText(400)),
  status: or(text(64), "unknown"),
  configuration_status: optional(text(64)),
  /** Of an MCP server: which configuration the device has. */
  sync_revision: optional(text(128)),
  device_catalog_ready: optional(flag),
  device_catalog_code: optional(text(128)),
  last_error: optional(shownText(400)),
  url: optional(address),
  transport: optional(text(64)),
  base_url: optional(address),
  endpoint_path: optional(shownText(400)),
  method: optional(oneOf(...METHODS)),
  auth_kind: or(oneOf(...AUTH_KINDS), "none" as const),
  secret_configured: or(flag, false),
  credential_expires_at: optional(text(64)),
  risk_level: optional(riskLevel),
  tool_defs: or(list(tool, 1024), []),
  /** How many there are, where not all of them are listed. */
  tool_total: optional(count),
  template_id: optional(text(128)),
  template_version: optional(templateVersion),
  execution_location: optional(oneOf("cloud", "device")),
  execution_device_sn: optional(text(64)),
  insecure_transport_confirmed: optional(flag),
  authorized_default_policy_enabled: optional(flag),
};

const whole = record({
  ...LISTED,
  url: optional(text(16_384)),
  base_url: optional(text(16_384)),
  endpoint_path: optional(text(16_384)),
  bridge_config: optional(plainRecord),
  request_headers: optional(dictionary(text(), 256)),
  auth_username: optional(text(1024)),
  auth_header_name: optional(text(256)),
  auth_header_names: optional(names),
  oauth_authorize_url: optional(text(16_384)),
  oauth_token_url: optional(text(16_384)),
  oauth_client_id: optional(text(1024)),
  oauth_scope: optional(text(4096)),
  request_schema: optional(plainRecord),
  request_mapping: optional(plainRecord),
  response_mapping: optional(plainRecord),
  error_mapping: optional(plainRecord),
  timeout_ms: optional(count),
  retry_count: optional(count),
  pagination: optional(plainRecord),
  idempotency: optional(plainRecord),
  rate_limit: optional(plainRecord),
  endpoints: optional(list(endpoint, 2048)),
  tool_changes: optional(record({ added: or(names, []), removed: or(names, []), changed: or(names, []) })),
});
/** A credential is never among its fields: the record only tells that there is one. */
export type CustomConnection = ReadBy<typeof whole>;
export const readCustomConnection: Reader<CustomConnection> = whole;

const MOST_LISTED_TOOL_BYTES = 10_000;
/** A connection with as many of its tools as there is room for, and nothing of them but their names. */
export function withListedTools(read: CustomConnection, most = MOST_LISTED_TOOL_BYTES): CustomConnection {
  let bytes = 0;
  const slim = read.tool_defs.map(({ name, risk_level }) => ({ name, ...(risk_level && { risk_level }) }));
  const end = slim.findIndex(({ name }) => (bytes += name.length * 3 + 40) > most);
  return end < 0
    ? { ...read, tool_defs: slim }
    : { ...read, tool_defs: slim.slice(0, end), tool_total: read.tool_total ?? slim.length };
}
/** As in lists: without schemas and endpoints. */
export const readListedConnection: Reader<CustomConnection> = mapped(record(LISTED), (read) => withListedTools(read));

const publication = record({
  id: filledText(128),
  source_connection_id: filledText(128),
  kind: customKind,
  display_name: or(shownText(160), ""),
  description: or(shownText(400), ""),
  category: or(text(64), ""),
  version: or(text(64), ""),
  review_status: or(text(64), "unknown"),
  default_policy_enabled: optional(flag),
  default_policy_disabled_tools: optional(list(filledText(128), 80)),
  updated_at: optional(text(64)),
});
/** The offer of an own connection to everybody. */
export type ConnectorPublication = ReadBy<typeof publication>;
export const readPublication: Reader<ConnectorPublication> = publication;
export const readPublications = record({ publications: listOrNull(publication, 256) });

export const readConnectionsPage = record({ connections: listOrNull(readListedConnection, 256) });
