import { CONNECTOR_SETUP_DRAFT_FENCE } from "#shared/chat-wire.ts";
import {
  anything,
  either,
  filledText,
  finite,
  isRecord,
  list,
  mapped,
  oneOf,
  optional,
  or,
  record,
  text,
  whole,
} from "#shared/readers.ts";
import type { ReadBy } from "#shared/readers.ts";
import { credentialLikeKey, templateVariableContainsCredential } from "../connectors/credentials.ts";
import { fencedBlocks } from "./fenced-blocks.ts";

/**
 * An agent can propose a connection to another service inside its reply. The reply is untrusted: a proposal never
 * carries a credential, and one that could be read in two ways isn't read at all.
 */
const MAX_DRAFT_CHARS = 65_536;
const FORBIDDEN_FIELDS = new Set([
  "secret",
  "token",
  "password",
  "cookie",
  "authorization",
  "auth_headers",
  "mtls_client_cert_pem",
  "mtls_client_key_pem",
  "mtls_ca_cert_pem",
]);

const words = mapped(text(4096), (value) => value.trim() || undefined);
const kindOfConnection = oneOf("custom_api", "custom_mcp");
export type ConnectionKind = ReadBy<typeof kindOfConnection>;

const endpoint = record({
  method: optional(words),
  endpoint_path: or(words, ""),
  tool_name: or(words, ""),
  risk_level: or(words, "read"),
  description: optional(words),
});

const bridgeConfig = mapped(
  record({
    command: optional(words),
    args: optional(list(text(256), 32)),
    env_keys: optional(
      list(
        mapped(text(), (name) => (/^[A-Za-z_]\w*$/.test(name) ? name : undefined)),
        32,
      ),
    ),
    allowed_hosts: optional(list(text(253), 16)),
  }),
  (config) => (config.command || config.allowed_hosts?.length ? config : undefined),
);
export type BridgeConfig = ReadBy<typeof bridgeConfig>;

const connection = record({
  name: words,
  url: optional(words),
  transport: optional(words),
  base_url: optional(words),
  endpoint_path: optional(words),
  method: optional(words),
  auth_kind: optional(words),
  auth_header_name: optional(words),
  auth_username: optional(words),
  bridge_config: optional(bridgeConfig),
  oauth_authorize_url: optional(words),
  oauth_token_url: optional(words),
  oauth_client_id: optional(words),
  oauth_scope: optional(words),
  risk_level: optional(words),
  tool_name: optional(words),
  description: optional(words),
  endpoints: optional(list(endpoint)),
});
export type ConnectionDraft = ReadBy<typeof connection> & { kind: ConnectionKind };

export function parseConnectionConfig(kind: ConnectionKind, config: unknown): ConnectionDraft | undefined {
  const read = connection(config);
  return read && { kind, ...read };
}

/** Whether a credential stands anywhere in the value, by the name of its field or by its look. */
export function hasForbiddenCredentialFields(value: unknown): boolean {
  const waiting = [value];
  while (waiting.length) {
    const next = waiting.pop();
    if (Array.isArray(next)) for (const item of next) waiting.push(item);
    else if (isRecord(next)) {
      for (const [key, member] of Object.entries(next)) {
        if (FORBIDDEN_FIELDS.has(key.toLowerCase())) return true;
        if (typeof member === "string" && templateVariableContainsCredential(member)) return true;
        waiting.push(member);
      }
    }
  }
  return false;
}

/** All variables or, if a single one is doubtful, none. */
export function safeTemplateVariables(value: unknown): Record<string, string> | undefined {
  if (value === undefined || value === null) return {};
  if (!isRecord(value)) return undefined;
  const entries = Object.entries(value);
  const isSafe = ([key, member]: [string, unknown]) =>
    !credentialLikeKey(key) &&
    typeof member === "string" &&
    member.length <= 512 &&
    // oxlint-disable-next-line no-control-regex
    !/[\0-\x1f\x7f]/.test(member) &&
    !templateVariableContainsCredential(member);
  if (entries.length > 16 || !entries.every(isSafe)) return undefined;
  return Object.fromEntries(entries.map(([key, member]) => [key, (member as string).trim()]));
}

type Draft = { kind: ConnectionKind };
export type ConnectorSetupDraft =
  | (Draft & { version: 1; connection: ConnectionDraft })
  | (Draft & { version: 2; templateId: string; templateVersion: string | number; variables: Record<string, string> })
  | (Draft & { version: 3; connection?: ConnectionDraft });

const draft = record({
  version: whole,
  kind: kindOfConnection,
  config: optional(anything),
  template_id: optional(filledText(512)),
  template_version: optional(either(filledText(512), finite)),
  variables: optional(anything),
});

function parseConnectorSetupDraftValue(value: unknown): ConnectorSetupDraft | undefined {
  const read = draft(value);
  if (!read || hasForbiddenCredentialFields(value)) return undefined;
  const { version, kind } = read;
  if (version === 2) {
    const variables = safeTemplateVariables(read.variables);
    if (!read.template_id || !read.template_version || !variables) return undefined;
    return { version, kind, templateId: read.template_id, templateVersion: read.template_version, variables };
  }
  const proposed = parseConnectionConfig(kind, read.config);
  if (version === 3) return { version, kind, ...(proposed && { connection: proposed }) };
  return version === 1 && proposed ? { version, kind, connection: proposed } : undefined;
}

function fencedJSONValues(content: string, label: string): unknown[] {
  return fencedBlocks(content, label).flatMap(({ body }) => {
    if (body.length > MAX_DRAFT_CHARS) return [];
    try {
      return [JSON.parse(body) as unknown];
    } catch {
      return [];
    }
  });
}

/** The one proposal of a reply, in the newest form that it offers. */
export function parseConnectorSetupDraft(content = ""): ConnectorSetupDraft | undefined {
  const drafts = fencedJSONValues(content, CONNECTOR_SETUP_DRAFT_FENCE).flatMap(
    (value) => parseConnectorSetupDraftValue(value) ?? [],
  );
  const versions = new Set(drafts.map(({ version }) => version));
  const kinds = new Set(drafts.map(({ kind }) => kind));
  if (versions.size < drafts.length || kinds.size > 1) return undefined;
  return drafts.toSorted((one, other) => other.version - one.version)[0];
}
