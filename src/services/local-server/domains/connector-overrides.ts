import { constant, count, flag, isOneOf, isRecord, optional, record, text, type ReadBy } from "#shared/readers.ts";
import { trimmedText } from "./readers.ts";

const MOST_OVERRIDES = 256;

export const HARDWARE_TARGET_KINDS = [
  "hardware_camera",
  "hardware_printer3d",
  "hardware_pc_node",
  "hardware_protocol",
  "hardware_apple_health",
] as const;
const TARGET_KINDS = ["custom_mcp", "custom_api", ...HARDWARE_TARGET_KINDS] as const;
type TargetKind = (typeof TARGET_KINDS)[number];
const ACCESS = ["off", "read", "write"] as const;

/** One switch of a conversation: an app, or one thing of another kind. */
export type ChatConnectorOverride =
  | { provider: string; enabled: boolean }
  | {
      provider: string;
      target_kind: TargetKind;
      target_id: string;
      enabled: boolean;
      access_level?: (typeof ACCESS)[number];
    };

/** Reads all switches or none: a switch that was misread could open what the user has shut. */
export function parseChatConnectorOverrides(answer: unknown): ChatConnectorOverride[] {
  const rows = isRecord(answer) ? answer["overrides"] : undefined;
  if (!Array.isArray(rows) || rows.length > MOST_OVERRIDES) throw new Error("Invalid chat connector override response");
  return rows.map(readOverride);
}

export const parseChatConnectorSwitches = (answer: unknown) => ({
  overrides: parseChatConnectorOverrides(answer),
  generation: isRecord(answer) ? count(answer["generation"]) : undefined,
});

const name = trimmedText(256);

function readOverride(row: unknown): ChatConnectorOverride {
  if (!isRecord(row)) throw new Error("Invalid chat connector override row");
  const { enabled, target_kind: kind, target_id: id, access_level: access } = row;
  const provider = name(row["provider"]);
  if (provider === undefined || typeof enabled !== "boolean")
    throw new Error("Invalid chat connector override identity");
  const isApp = kind === undefined || kind === "app";
  if (!isApp && !isOneOf(TARGET_KINDS, kind)) throw new Error("Invalid chat connector override target kind");
  const target_id = name(id);
  const isBlank = id === undefined || (typeof id === "string" && id.trim() === "");
  if (target_id === undefined && !(isApp && isBlank)) throw new Error("Invalid chat connector override target id");
  if (access !== undefined && !isOneOf(ACCESS, access)) throw new Error("Invalid chat connector override access level");
  if (!isApp && target_id !== undefined)
    return { provider, target_kind: kind, target_id, enabled, ...(access && { access_level: access }) };
  if (target_id !== undefined && target_id !== provider)
    throw new Error("Conflicting chat connector override app identity");
  return { provider, enabled };
}

const readiness = record({
  ready: flag,
  stage: constant("tools_list"),
  provider: trimmedText(512),
  tool_count: count,
  reason: optional(text(128)),
});
/** Whether the tools of a connector can be seen in a conversation. */
export type ChatConnectorReadiness = ReadBy<typeof readiness>;

export function parseChatConnectorReadiness(answer: unknown): ChatConnectorReadiness {
  const read = readiness(answer);
  if (!read || (isRecord(answer) && answer["reason"] !== undefined && answer["reason"] !== "target_not_visible"))
    throw new Error("Invalid chat connector readiness response");
  return read;
}
