import { count, flag, isRecord, oneOf, record, text, wholeList, type ReadBy, type Reader } from "#shared/readers.ts";
import { isTrue } from "./readers.ts";

const MOST_TARGETS = 64;
const MOST_TOOLS = 256;
const LARGEST = 32_768;

/** An id as connectors have them: no blanks at its ends, no control characters. */
const identifier =
  (most: number): Reader<string> =>
  (value) =>
    typeof value === "string" && value.length <= most && /^[^\s\p{Cc}]([^\p{Cc}]*[^\s\p{Cc}])?$/u.test(value)
      ? value
      : undefined;

const target = record({
  target_kind: oneOf("app", "custom_api", "custom_mcp"),
  target_id: identifier(128),
  enabled: flag,
});
type Target = ReadBy<typeof target> & { connection_id?: string; requested_tools?: string[] };

export type ConversationConnectorPreferences = { mode: "inherit" | "off" | "selected"; targets: Target[] };

const preferences = record({
  mode: oneOf("inherit", "off", "selected"),
  targets: wholeList((row) => row, MOST_TARGETS),
});
const connectionId = identifier(256);
const tools = wholeList(identifier(256), MOST_TOOLS);

/** Which connectors a conversation may use, in the one form that is sent, stored and compared. */
export function normalizeConversationConnectorPreferences(value: unknown): ConversationConnectorPreferences {
  const read = preferences(value);
  if (!read || (read.mode === "off" && read.targets.length > 0)) throw invalid();
  const targets = read.targets.map(readTarget);
  const keys = new Set(targets.map(({ target_kind, target_id }) => `${target_kind} ${target_id}`));
  const toolCount = targets.reduce((sum, { requested_tools = [] }) => sum + requested_tools.length, 0);
  targets.sort((a, b) => a.target_kind.localeCompare(b.target_kind) || a.target_id.localeCompare(b.target_id));
  const normalized = { mode: read.mode, targets };
  const size = new TextEncoder().encode(JSON.stringify(normalized)).length;
  if (keys.size < targets.length || toolCount > MOST_TOOLS || size > LARGEST) throw invalid();
  return normalized;
}

function readTarget(row: unknown): Target {
  const read = target(row);
  if (!read || !isRecord(row)) throw invalid();
  const { connection_id: connection, requested_tools: requested } = row;
  const hasConnection = connection !== undefined && connection !== "";
  const connection_id = hasConnection ? connectionId(connection) : undefined;
  const requested_tools = requested === undefined ? undefined : tools(requested)?.toSorted();
  const isDamaged =
    (hasConnection && connection_id === undefined) ||
    (requested !== undefined && requested_tools === undefined) ||
    new Set(requested_tools).size < (requested_tools?.length ?? 0);
  if (isDamaged) throw invalid();
  return { ...read, ...(connection_id && { connection_id }), ...(requested_tools && { requested_tools }) };
}

const invalid = () => new Error("conversation_settings_preferences_invalid");

const snapshot = record({
  agent_id: text(128),
  conversation_id: text(256),
  config_revision: count,
  defaults_managed: isTrue,
  defaults_unavailable: isTrue,
});

export type ConversationSettingsSnapshot = {
  agent_id: string;
  conversation_id: string;
  /** Grows by one with every change. */
  config_revision: number;
  connector_preferences: ConversationConnectorPreferences;
  desktop_browser?: "desktop" | "camofox" | "unknown";
  defaults_managed?: true;
  defaults_unavailable?: true;
};

/** What the device keeps for one conversation. Settings of another one fail. */
export function parseConversationSettingsSnapshot(
  value: unknown,
  agentId: string,
  conversationId: string,
): ConversationSettingsSnapshot {
  const answer = isRecord(value) ? value : {};
  if (answer["agent_id"] !== agentId || answer["conversation_id"] !== conversationId)
    throw new Error("conversation_settings_scope_mismatch");
  const read = snapshot(answer);
  if (!read) throw new Error("conversation_settings_snapshot_invalid");
  const { defaults_managed, defaults_unavailable, ...fields } = read;
  const browser = answer["desktop_browser"];
  return {
    ...fields,
    connector_preferences: normalizeConversationConnectorPreferences(answer["connector_preferences"]),
    ...(browser !== undefined && {
      desktop_browser: browser === "desktop" || browser === "camofox" ? browser : "unknown",
    }),
    ...(defaults_managed && { defaults_managed }),
    ...(defaults_unavailable && { defaults_unavailable }),
  };
}
