import { isOneOf, isRecord } from "#shared/readers.ts";
import { sameStanding } from "#shared/same-standing.ts";
import {
  grantTargetForHardwareConnector,
  type HardwareConnectorDefinition,
  listHardwareConnectorCatalog,
  visibleHardwareConnectorDefinitions,
} from "#src/services/hardware/catalogue.ts";
import { HARDWARE_TARGET_KINDS } from "#src/services/local-server/domains/connector-overrides.ts";
import type { ChatConnectorOverride, LocalServerClient } from "#src/services/local-server/index.ts";
import { trackChatJourneyEvent } from "#src/services/tracking/index.ts";
import { compareNames } from "#src/utils/name-order.ts";
import { privateAddress } from "#src/utils/private-address.ts";
import { changeSwitches } from "../chat/connectors/switches.ts";
import { currentChatResourceKey } from "../chat/principal.ts";
import { useChatStore } from "../chat/store.ts";
import { getCurrentLocalServerClient } from "../connection/index.ts";
import { useWorkspaceStore } from "../workspace/index.ts";

const DISCOVERY_MS = 30_000;
const MOST = 32;
const STATES = ["connected", "available", "needs_setup", "unavailable"] as const;
const ACCESS = ["read", "write"] as const;

/** Something at home that the device has found. */
export type HardwareCandidate = {
  candidate_id: string;
  type: "camera" | "printer3d" | "pc_node" | "tv";
  name: string;
  capabilities: string[];
  connection_status: (typeof STATES)[number] | "unknown";
  /** Where a camera answers. */
  setup?: { host: string; port: number };
};

export const hardwareKey = ({ type, candidate_id: id }: Pick<HardwareCandidate, "type" | "candidate_id">): string =>
  `${type} ${id}`;

/** What works stands first, then what can be made to work. */
const rank = ({ connection_status: state }: HardwareCandidate) =>
  ["connected", "available", "needs_setup", "unknown", "unavailable"].indexOf(state);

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

/** Only an address of the home's own network: nobody's password goes anywhere else. */
function setupOf(type: string, setup: unknown): HardwareCandidate["setup"] {
  if (type !== "camera" || !isRecord(setup)) return undefined;
  const { host, port } = setup;
  const address = typeof host === "string" ? privateAddress(host) : undefined;
  const isPort = Number.isInteger(port) && (port as number) >= 1 && (port as number) <= 65_535;
  return address && isPort ? { host: address, port: port as number } : undefined;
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
  for (const { candidate_id, type, name, capabilities, connection_status: status, ...more } of candidates) {
    const key = hardwareKey({ type, candidate_id: candidate_id.trim() });
    const isUsable = candidate_id.trim() && candidate_id.length <= 128 && name.trim() && name.length <= 80;
    if (!isUsable || !requestedTypes.includes(type) || found.has(key) || found.size >= MOST) continue;
    const words = capabilities.flatMap((word) => (typeof word === "string" ? word.slice(0, 64) : []));
    const setup = setupOf(type, more["setup"]);
    found.set(key, {
      candidate_id: candidate_id.trim(),
      type,
      name: name.trim(),
      capabilities: [...new Set(words)].slice(0, 16),
      connection_status: isOneOf(STATES, status) ? status : "unknown",
      ...(setup && { setup }),
    });
  }
  return [...found.values()].toSorted((a, b) => rank(a) - rank(b) || compareNames(a.name, b.name));
}

/** What is given: a thing of a kind that the catalogue has, or a connection of one of its adapters. */
export type Granted = { id: string; access?: "read" | "write" } & ({ kind: string } | { adapter: string });

function overrideFor(granted: Granted, definitions: readonly HardwareConnectorDefinition[]): ChatConnectorOverride {
  const fitting = definitions.filter((one) =>
    "kind" in granted
      ? one.resource_kind === granted.kind
      : one.adapter_id === granted.adapter && one.authorization.target_id_mode === "connection_id",
  );
  const definition = fitting[0];
  if (!definition || ("adapter" in granted && fitting.length > 1))
    throw new Error("HARDWARE_CONNECTOR_CATALOG_DEFINITION_UNAVAILABLE");
  const { target_kind, ...target } = grantTargetForHardwareConnector(definition, granted.id);
  const access_level = granted.access ?? definition.authorization.access_level;
  if (!isOneOf(HARDWARE_TARGET_KINDS, target_kind) || !isOneOf(ACCESS, access_level))
    throw new Error("HARDWARE_CONNECTOR_CATALOG_DEFINITION_UNAVAILABLE");
  return { ...target, target_kind, enabled: true, access_level };
}

/**
 * Lets one chat use something at home, and only while that chat is the one on show. `isCurrent` says whether the place
 * that asked for it still stands.
 */
export async function grantHardwareToOriginSession(
  agentId: string,
  sessionId: string,
  granted: Granted,
  isCurrent: () => boolean = () => true,
): Promise<readonly ChatConnectorOverride[]> {
  const scope = captureScope();
  const check = () => {
    scope.check();
    if (!isCurrent()) throw changed();
  };
  check();
  if (scope.agentId !== agentId || scope.sessionId !== sessionId) throw changed();
  const definitions = visibleHardwareConnectorDefinitions(await listHardwareConnectorCatalog(scope.client));
  check();
  const grant = overrideFor(granted, definitions);
  const isOther = (one: ChatConnectorOverride) => one.provider !== grant.provider;
  let isNew = false;
  const add = (known: readonly ChatConnectorOverride[]) => {
    isNew = !known.some((one) => !isOther(one) && one.enabled);
    return [...known.filter(isOther), grant];
  };
  const kept = await changeSwitches(scope.client, { agentId, conversationId: sessionId }, add, check);
  check();
  if (isNew)
    trackChatJourneyEvent("tolv_chat_hardwaresuccess", {
      hardware_type: "kind" in granted ? granted.kind : granted.adapter,
    });
  return kept;
}
