import { InTurn } from "#shared/in-turn.ts";
import { isOneOf } from "#shared/readers.ts";
import { sameStanding } from "#shared/while-standing.ts";
import { type ChatConnectorOverride, httpStatusOf, type LocalServerClient } from "#src/services/local-server/index.ts";
import { currentChatResourceKey } from "../chat/principal.ts";
import { useChatStore } from "../chat/store.ts";
import { getCurrentLocalServerClient } from "../connection/index.ts";
import { useWorkspaceStore } from "../workspace/index.ts";

const DISCOVERY_MS = 30_000;
const MOST = 32;
const STATES = ["connected", "available", "needs_setup", "unavailable"] as const;

/** Something at home that the device has found. */
export type HardwareCandidate = {
  candidate_id: string;
  type: "camera" | "printer3d" | "pc_node" | "tv";
  name: string;
  capabilities: string[];
  connection_status: (typeof STATES)[number] | "unknown";
};

/** The chat on show, the device and the account. What began under others is dropped. */
function standing() {
  return {
    client: getCurrentLocalServerClient(),
    owner: currentChatResourceKey(),
    agentId: useWorkspaceStore.getState().currentAgentId,
    sessionId: useChatStore.getState().activeConversationId,
  };
}

const changed = () => new Error("HARDWARE_CONNECTOR_SCOPE_CHANGED");

function captureScope(): { client: LocalServerClient; check: () => void } & Pick<
  ReturnType<typeof standing>,
  "agentId" | "sessionId"
> {
  const then = standing();
  if (!then.client) throw new Error("HARDWARE_CONNECTOR_UNAVAILABLE");
  const check = () => {
    if (!sameStanding(then, standing())) throw changed();
  };
  return { ...then, client: then.client, check };
}

/** What the device finds in its network, or in the one that was named. */
export async function discoverCurrentDeviceHardware(
  requestedTypes: readonly string[],
  networkCIDR?: string,
): Promise<HardwareCandidate[]> {
  const { client, check } = captureScope();
  const { candidates } = await client.discoverHardwareV2({
    timeoutMs: DISCOVERY_MS,
    requestedTypes: requestedTypes.filter((type) => type === "camera" || type === "tv"),
    ...(networkCIDR ? { cidr: networkCIDR } : { currentNetwork: true }),
  });
  check();
  const found = new Map<string, HardwareCandidate>();
  for (const { candidate_id, type, name, capabilities, connection_status: status } of candidates) {
    const key = `${type}:${candidate_id.trim()}`;
    const isUsable = candidate_id.trim() && candidate_id.length <= 128 && name.trim() && name.length <= 80;
    if (!isUsable || !requestedTypes.includes(type) || found.has(key) || found.size >= MOST) continue;
    const words = capabilities.flatMap((word) => (typeof word === "string" ? word.slice(0, 64) : []));
    found.set(key, {
      candidate_id: candidate_id.trim(),
      type,
      name: name.trim(),
      capabilities: [...new Set(words)].slice(0, 16),
      connection_status: isOneOf(STATES, status) ? status : "unknown",
    });
  }
  return [...found.values()];
}

const writes = new InTurn();

/** Lets the chat on show use a camera. The device keeps that beside the chat's other switches. */
export async function grantCameraToOriginSession(
  agentId: string,
  sessionId: string,
  { candidate_id: target_id }: HardwareCandidate,
): Promise<ChatConnectorOverride[]> {
  const scope = captureScope();
  if (scope.agentId !== agentId || scope.sessionId !== sessionId) throw changed();
  const grant: ChatConnectorOverride = {
    provider: `hardware_camera:${target_id}`,
    target_kind: "hardware_camera",
    target_id,
    enabled: true,
    access_level: "read",
  };
  const { client, check } = scope;
  const isOther = (one: ChatConnectorOverride) =>
    !("target_id" in one) || one.target_kind !== grant.target_kind || one.target_id !== target_id;
  const write = async () => {
    const current = await client.getChatSessionConnectorOverrides(agentId, sessionId);
    check();
    return client.patchChatSessionConnectorOverrides(agentId, sessionId, [...current.filter(isOther), grant]);
  };
  return writes.run(sessionId, async () => {
    const persisted = await write().catch((error: unknown) => {
      // Somebody else has changed them meanwhile.
      if (httpStatusOf(error) === 409) return write();
      throw error;
    });
    check();
    return persisted;
  });
}
