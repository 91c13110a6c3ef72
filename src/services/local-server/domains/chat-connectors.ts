import { isRecord } from "#shared/readers.ts";
import { isRecent } from "#src/utils/is-recent.ts";
import { sessionKey, standingNow } from "#src/utils/session/index.ts";
import type { LocalServerCore } from "../core.ts";
import { call, type CallLimits, domain, path, run } from "../device-call.ts";
import { httpStatusOf } from "../missing-route.ts";
import { capabilityList } from "../probes.ts";
import { type ConnectorGuideStatus, parseConnectorGuideStatus } from "./connector-guide.ts";
import {
  type ChatConnectorOverride,
  parseChatConnectorOverrides,
  parseChatConnectorReadiness,
  parseChatConnectorSwitches,
} from "./connector-overrides.ts";
import {
  type ConversationConnectorPreferences,
  type ConversationSettingsSnapshot,
  normalizeConversationConnectorPreferences,
  parseConversationSettingsSnapshot,
} from "./connector-preferences.ts";

const SETTINGS_MS = 8000;
const CAPABILITIES_MS = 3000;
const CACHED_MS = 5000;

export type ChatConnectorCapabilitySnapshot = {
  capabilities: string[];
  guide_status: ConnectorGuideStatus | undefined;
};

export type CapabilityRequest = CallLimits & { agentId?: string | undefined };

/** Cut, an id would name something else. */
function requireLength(id: string, most: number): void {
  if (id.length > most) throw new Error("conversation_settings_scope_invalid");
}

function readSnapshot(answer: unknown, agentId: string | undefined): ChatConnectorCapabilitySnapshot {
  const read = capabilityList(answer);
  if (!read) throw new Error("conversation_settings_capability_invalid");
  const guide = parseConnectorGuideStatus(isRecord(answer) ? answer["guide_status"] : undefined);
  const isOthers = agentId !== undefined && guide?.agent_id !== undefined && guide.agent_id !== agentId;
  return { ...read, guide_status: isOthers ? undefined : guide };
}

/** Undefined when the device has no connectors for chats at all. */
async function readCapabilities(
  core: LocalServerCore,
  { agentId, timeoutMs = CAPABILITIES_MS, signal }: CapabilityRequest,
): Promise<ChatConnectorCapabilitySnapshot | undefined> {
  requireLength(agentId ?? "", 256);
  const ofAgent = agentId ? path`?agent_id=${agentId}` : "";
  const asked = call("GET", `/api/v1/connectors/chat-capabilities${ofAgent}`, {
    timeoutMs,
    signal,
    reads: (answer) => readSnapshot(answer, agentId),
  });
  return run(core, asked).catch((error: unknown) => {
    if (httpStatusOf(error) !== 404) throw error;
    return undefined;
  });
}

type Snapshot = ChatConnectorCapabilitySnapshot | undefined;
type Cache = {
  key: string;
  kept?: { value: Snapshot; at: number };
  flight?: Promise<Snapshot>;
};

// Several parts of the page ask at the same moment.
let cache: Cache | undefined;

async function capabilitySnapshot(core: LocalServerCore, request: CapabilityRequest = {}): Promise<Snapshot> {
  const { check } = standingNow();
  if (request.agentId !== undefined) {
    const snapshot = await readCapabilities(core, request);
    check();
    return snapshot;
  }
  const key = `${sessionKey()} ${core.deviceSn} ${core.baseUrl}`;
  if (cache?.key !== key) cache = { key };
  const own = cache;
  if (own.kept && isRecent(own.kept.at, CACHED_MS)) return own.kept.value;
  own.flight ??= readCapabilities(core, { timeoutMs: request.timeoutMs })
    .then((value) => {
      check();
      own.kept = { value, at: Date.now() };
      return value;
    })
    .finally(() => delete own.flight);
  return own.flight;
}

const sessionOf = (agentId: string, sessionId: string) => path`/agents/${agentId}/sessions/${sessionId}`;

/** Devices have moved these switches twice. A write must not guess where they are. */
async function hardwareSettingsPath(core: LocalServerCore, agentId: string, sessionId: string, isWrite: boolean) {
  const snapshot = await capabilitySnapshot(core).catch((error: unknown) => {
    if (isWrite || ![429, 502, 503, 504].includes(httpStatusOf(error) ?? 0)) throw error;
    return undefined;
  });
  const has = (version: string) => snapshot?.capabilities.includes(`chat.connector_hardware_settings.${version}`);
  const session = sessionOf(agentId, sessionId);
  if (has("v2")) return `/api/v1/connectors/chat${session}/hardware-settings`;
  return `/api/v1/chat${session}/connectors/${has("v1") ? "hardware-settings" : "overrides"}`;
}

function settings(agentId: string, conversationId: string) {
  requireLength(agentId, 128);
  requireLength(conversationId, 256);
  return {
    path: `/api/v1/connectors/chat${sessionOf(agentId, conversationId)}/settings`,
    timeoutMs: SETTINGS_MS,
    reads: (answer: unknown) => parseConversationSettingsSnapshot(answer, agentId, conversationId),
  };
}

export type ReadinessTarget = {
  agent_id: string;
  session_id: string;
  target_kind: string;
  target_id: string;
  connection_id?: string | undefined;
};

const calls = domain({
  getConversationSettings: (agentId: string, conversationId: string) => {
    const { path: address, ...options } = settings(agentId, conversationId);
    return call("GET", address, options);
  },
  checkChatConnectorReadiness: (target: ReadinessTarget, limits?: CallLimits) =>
    call("POST", "/api/v1/connectors/chat/readiness", { ...limits, body: target, reads: parseChatConnectorReadiness }),
});

/** Which connectors a conversation may use. */
export const createChatConnectorsDomain = (core: LocalServerCore) => ({
  ...calls(core),
  getChatConnectorCapabilitySnapshot: (request?: CapabilityRequest) => capabilitySnapshot(core, request),
  getChatConnectorCapabilities: async (request?: CapabilityRequest): Promise<string[] | null> =>
    (await capabilitySnapshot(core, request))?.capabilities ?? null,

  /** Stores the preferences if nobody changed the settings since that revision. */
  replaceConversationConnectorPreferences: async (
    agentId: string,
    conversationId: string,
    expectedRevision: number,
    preferences: ConversationConnectorPreferences,
  ): Promise<ConversationSettingsSnapshot> => {
    if (!Number.isSafeInteger(expectedRevision) || expectedRevision < 0 || expectedRevision >= Number.MAX_SAFE_INTEGER)
      throw new Error("conversation_settings_revision_invalid");
    const connector_preferences = normalizeConversationConnectorPreferences(preferences);
    const { path: address, ...options } = settings(agentId, conversationId);
    const body = { expected_config_revision: expectedRevision, connector_preferences };
    const stored = await run(core, call("PATCH", address, { ...options, body }));
    if (stored.config_revision !== expectedRevision + 1) throw new Error("conversation_settings_revision_mismatch");
    if (JSON.stringify(stored.connector_preferences) !== JSON.stringify(connector_preferences))
      throw new Error("conversation_settings_persistence_mismatch");
    return stored;
  },

  getChatSessionConnectorOverrides: async (agentId: string, sessionId: string): Promise<ChatConnectorOverride[]> => {
    const address = await hardwareSettingsPath(core, agentId, sessionId, false);
    return run(core, call("GET", address, { reads: parseChatConnectorOverrides }));
  },
  /** The same with the number of their last change, which a newer device also gives. */
  getChatSessionConnectorSwitches: async (agentId: string, sessionId: string) => {
    const address = await hardwareSettingsPath(core, agentId, sessionId, false);
    return run(core, call("GET", address, { reads: parseChatConnectorSwitches }));
  },
  patchChatSessionConnectorOverrides: async (
    agentId: string,
    sessionId: string,
    overrides: readonly ChatConnectorOverride[],
    { expectedGeneration }: { expectedGeneration?: number | undefined } = {},
  ): Promise<ChatConnectorOverride[]> => {
    const body = { overrides: parseChatConnectorOverrides({ overrides }), expected_generation: expectedGeneration };
    const address = await hardwareSettingsPath(core, agentId, sessionId, true);
    return run(core, call("PATCH", address, { body, reads: parseChatConnectorOverrides }));
  },
});
