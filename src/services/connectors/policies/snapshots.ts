import { isDeviceLocal } from "./chat-rows.ts";
import { type AgentConnectorPolicyRow, type ConnectorKind } from "./rows.ts";

/** What a device learns of one connector with a message. */
export type ConnectorPolicySnapshot = {
  agent_id?: string;
  provider_id: string;
  target_kind?: ConnectorKind;
  target_id?: string;
  enabled: boolean;
  policy_origin: "explicit" | "inherited";
  connection_status?: string;
  connection_id?: string;
  default_account_alias?: string;
  updated_at?: string;
  display_name?: string;
  aliases?: string[];
  tool_names?: string[];
  disabled_tools: string[];
  disabled_tools_truncated?: true;
};

const MOST_NAMES = 64;
const MOST_BYTES = 4096;

/** The length of a text as it travels. */
export function utf8ByteLength(text: string): number {
  let bytes = 0;
  for (let at = 0; at < text.length; at++) {
    const unit = text.charCodeAt(at);
    const next = text.charCodeAt(at + 1);
    const isPair = unit >= 0xd800 && unit < 0xdc00 && next >= 0xdc00 && next < 0xe000;
    if (isPair) at++;
    bytes += unit < 0x80 ? 1 : unit < 0x800 ? 2 : isPair ? 4 : 3;
  }
  return bytes;
}

/** The first names that fit together. */
export function boundedToolNames(
  values: readonly string[],
  { maxCount = MOST_NAMES, maxBytes = MOST_BYTES }: { maxCount?: number; maxBytes?: number } = {},
): string[] {
  const names: string[] = [];
  let bytes = 0;
  for (const name of values) {
    bytes += utf8ByteLength(name);
    if (names.length >= maxCount || bytes > maxBytes) break;
    names.push(name);
  }
  return names;
}

const SUFFIXES = { custom_mcp: ["mcp", "connector"], custom_api: ["api", "connector"], app: ["connector"] };

/** "Garden MCP" is also called "Garden". */
export function suffixlessConnectorName(name: string, targetKind: ConnectorKind): string | undefined {
  const trimmed = name.trim();
  const words = trimmed.split(/\s+/);
  const last = words.at(-1)?.toLowerCase() ?? "";
  if (words.length < 2 || !SUFFIXES[targetKind].includes(last)) return undefined;
  return trimmed.slice(0, -last.length).trim();
}

/** Tools are called the same in any case. */
const toolKey = (name: string) => name.trim().toLowerCase();
const distinctTools = (names: readonly string[]) =>
  [...new Map(names.map((name) => [toolKey(name), name.trim()])).values()].filter(Boolean);

function disabledOf(
  names: readonly string[],
): Pick<ConnectorPolicySnapshot, "disabled_tools" | "disabled_tools_truncated"> {
  const all = distinctTools(names);
  const disabled_tools = boundedToolNames(all);
  return { disabled_tools, ...(disabled_tools.length < all.length && { disabled_tools_truncated: true }) };
}

export function connectorPolicySnapshotFromRow(row: AgentConnectorPolicyRow): ConnectorPolicySnapshot {
  const { policy, targetKind, name } = row;
  const off = policy ? policy.disabled_tools : row.defaultPolicyDisabledTools;
  // All that is off goes first: cut before that, what stands at the end of a long list would be offered again.
  const offKeys = new Set(off.map(toolKey));
  const on = row.tools.map((tool) => tool.name).filter((tool) => !offKeys.has(toolKey(tool)));
  const aliases = [...new Set([name, suffixlessConnectorName(name, targetKind)])].filter(
    (alias) => alias !== undefined,
  );
  const mayPin = targetKind !== "app" || isDeviceLocal(row.provider);
  const connection = policy?.connection_id ?? row.selectedConnection?.id ?? row.customConnection?.id;
  const alias = policy?.default_account_alias ?? row.selectedConnection?.account_alias;
  return {
    provider_id: row.providerId,
    target_kind: targetKind,
    target_id: row.targetId,
    enabled: policy ? policy.enabled : row.inheritedDefaultPolicy,
    policy_origin: policy ? "explicit" : "inherited",
    connection_status: row.status,
    ...(mayPin && connection && { connection_id: connection }),
    ...(mayPin && alias && { default_account_alias: alias }),
    ...(policy?.updated_at && { updated_at: policy.updated_at }),
    ...(name && { display_name: name }),
    ...(aliases.some(Boolean) && { aliases: aliases.filter(Boolean) }),
    tool_names: boundedToolNames(on),
    ...disabledOf(off),
  };
}
