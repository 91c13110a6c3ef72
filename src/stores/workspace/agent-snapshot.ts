import { canonicalSn } from "#shared/device-serial.ts";
import { constant, filledText, flag, list, nullable, optional, or, record, text, time } from "#shared/readers.ts";
import { keptByDevice } from "#src/services/devices/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { type Agent, agentLetterAvatar, currentAmong, isOnboardingSystemAgent } from "./agent.ts";

const AGENT_SNAPSHOT_VERSION = 1;

const agent = record({
  id: filledText(512),
  name: text(),
  avatar: or(text(8192), ""),
  description: or(text(), ""),
  capabilities: or(list(text()), []),
  createdAt: or(text(64), ""),
  deviceSn: optional(text(64)),
  isMain: flag,
  status: or(text(64), "idle"),
  clonePackageId: optional(text(512)),
  cloneReleaseId: optional(text(512)),
  bootstrapStatus: optional(text(64)),
  bootstrapError: optional(text()),
});
const migrateAgentSnapshot = record({
  version: constant(AGENT_SNAPSHOT_VERSION),
  deviceSn: filledText(64),
  agents: list(agent),
  currentAgentId: nullable(text(512)),
  updatedAt: time,
});

/** The agents that were last seen on each device, so that they are there before the device answers. */
const snapshots = keptByDevice(STORAGE_KEYS.workspaceAgentsByDevice, migrateAgentSnapshot);

export const clearAgentSnapshot: (deviceSn: string) => void = snapshots.forget;

const restored = (agents: readonly Agent[], deviceSn: string) =>
  agents.filter((agent) => !isOnboardingSystemAgent(agent)).map((agent) => ({ deviceSn, ...agent }));

export function readAgentSnapshot(deviceSn: string) {
  const snapshot = snapshots.get(deviceSn);
  if (!snapshot) return undefined;
  const agents = restored(snapshot.agents, snapshot.deviceSn);
  return { ...snapshot, agents, currentAgentId: currentAmong(agents, snapshot.currentAgentId) };
}

/** Says whether it could be stored. */
export const writeAgentSnapshot = (
  deviceSn: string | undefined,
  agents: readonly Agent[],
  currentAgentId: string | null,
): boolean =>
  canonicalSn(deviceSn) !== undefined &&
  snapshots.set(deviceSn ?? "", {
    version: AGENT_SNAPSHOT_VERSION,
    deviceSn: deviceSn ?? "",
    agents: agents.map(withoutAddress),
    currentAgentId: currentAmong(agents, currentAgentId),
    updatedAt: Date.now(),
  });

/** Whoever has a picture's address can read it: the device's token is part of it. */
const withoutAddress = (agent: Agent) => ({
  ...agent,
  capabilities: [...agent.capabilities],
  avatar: agentLetterAvatar(agent.name),
});
