import { create } from "zustand";
import { snKey, snMatches } from "#shared/device-serial.ts";
import { isChannelForbidden } from "#src/services/im-channel/failures.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { type Agent, selectShownDevice, useWorkspaceStore } from "#src/stores/workspace/index.ts";
import {
  type ConnectedChannel,
  defaultIMAgent,
  type IMChannelLists,
  imChannelLists,
  type IMSettingsDirectory,
} from "#src/utils/im-channel/states.ts";
import {
  SessionBoundaryError,
  sessionKey,
  type Standing,
  standingNow,
  tokenStorage,
} from "#src/utils/session/index.ts";
import { readIMSettingsDirectory } from "./directory.ts";

type Known = {
  /** Whose channels these are. */
  key: string | undefined;
  directory: IMSettingsDirectory | undefined;
  /** Why the last reading has failed. */
  failure: unknown;
  /** The device doesn't let this account look. */
  isForbidden: boolean;
  /** Whose messengers are looked at, where a device tells of one agent at a time. */
  lookedAt: string | undefined;
};
const NOTHING: Known = {
  key: undefined,
  directory: undefined,
  failure: undefined,
  isForbidden: false,
  lookedAt: undefined,
};

/** The channels of the device that the user works with, as it has last told them. */
export const useIMChannelStore = create<Known>(() => NOTHING);

/** The agents of the connected device; none until it has told them. */
export function channelAgents(): readonly Agent[] {
  const workspace = useWorkspaceStore.getState();
  const { targetSn } = useConnectionStore.getState();
  return snMatches(selectShownDevice(workspace), targetSn) ? workspace.agents : [];
}

/** An older device tells about one agent only: the one that was chosen, or that the user talks to. */
export function summaryAgentId(): string {
  const agents = channelAgents();
  const { currentAgentId } = useWorkspaceStore.getState();
  const agentOf = (wanted: string | null | undefined) => agents.find(({ id }) => id === wanted);
  const { lookedAt } = useIMChannelStore.getState();
  return (agentOf(lookedAt) ?? agentOf(currentAgentId) ?? defaultIMAgent(agents))?.id ?? "main";
}

/** Until the answer is called, an older device is asked about this agent. */
export function lookAtMessengersOf(lookedAt: string | undefined): () => void {
  useIMChannelStore.setState({ lookedAt });
  return () => useIMChannelStore.setState({ lookedAt: undefined });
}

/** Names the account and the device; undefined while nobody is signed in, or no device is chosen. */
export function imDeviceKey(): string | undefined {
  const subject = tokenStorage.getUserSub();
  const { targetSn } = useConnectionStore.getState();
  return subject && targetSn ? JSON.stringify([sessionKey(), subject, snKey(targetSn)]) : undefined;
}

/** Reaches the device whose channels are meant. While the page moves on to another one, there is none. */
export function currentIMClient(): LocalServerClient | undefined {
  const { result, targetSn } = useConnectionStore.getState();
  return result && snMatches(result.client.deviceSn, targetSn) ? result.client : undefined;
}

/** Whether the device tells of one agent at a time, as far as it is known. */
export function tellsOfOneAgent(device = imDeviceKey()): boolean {
  const { key, directory } = useIMChannelStore.getState();
  return device !== undefined && directory?.channels === null && key?.startsWith(device) === true;
}

/** Names whose lists they are. Only an older device has others for each agent. */
export function imInteractionKey(): string | undefined {
  const device = imDeviceKey();
  return tellsOfOneAgent(device) ? `${device} ${summaryAgentId()}` : device;
}

/** For as long as the same account works with the same device. Whose chat is open makes no difference. */
export function standingWithChannels(...conditions: readonly (() => boolean)[]): Standing {
  const key = imDeviceKey();
  return standingNow(() => key !== undefined && key === imDeviceKey(), ...conditions);
}

/** A token of the device that is renewed in the middle spoils a reading, and nothing else. */
const TRIES = 2;

/**
 * Reads the lists again. False when they aren't wanted any more: another account or device is looked at. Fails with the
 * device's own failure.
 */
export async function loadIMChannels(force = false): Promise<boolean> {
  const device = imDeviceKey();
  const subject = tokenStorage.getUserSub();
  if (!device || !subject) return false;
  const { isOver } = standingWithChannels();
  for (let left = TRIES; left > 0 && !isOver(); left--) {
    const client = currentIMClient();
    if (!client) return false;
    const agentId = summaryAgentId();
    try {
      const directory = await readIMSettingsDirectory(client, agentId, subject, force);
      if (isOver()) return false;
      const isPerAgent = directory.channels === null;
      if (isPerAgent && agentId !== summaryAgentId()) continue;
      const key = isPerAgent ? `${device} ${agentId}` : device;
      useIMChannelStore.setState({ key, directory, failure: undefined, isForbidden: false });
      return true;
    } catch (failure) {
      if (isOver()) return false;
      if (failure instanceof SessionBoundaryError && left > 1) continue;
      const before = useIMChannelStore.getState();
      const key = imInteractionKey();
      const directory = before.key === key ? before.directory : undefined;
      useIMChannelStore.setState({ key, directory, failure, isForbidden: isChannelForbidden(failure) });
      throw failure;
    }
  }
  return false;
}

/**
 * What the page shows, made of what the device has last told. Undefined until it is known: without the device's agents
 * every channel would look like one of a deleted agent.
 */
export function currentIMLists(wantedAgentId?: string): IMChannelLists | undefined {
  const { key, directory, failure } = useIMChannelStore.getState();
  const { agentsFailure, agentsLoadedDeviceSn } = useWorkspaceStore.getState();
  const { targetSn } = useConnectionStore.getState();
  const areAgentsKnown = snMatches(agentsLoadedDeviceSn, targetSn);
  if (!directory || !(areAgentsKnown || agentsFailure !== "") || key !== imInteractionKey()) return undefined;
  const agents = channelAgents();
  const lists = imChannelLists({ directory, agentId: summaryAgentId(), agents, wantedAgentId, isFresh: !failure });
  if (areAgentsKnown) return lists;
  // Who couldn't be asked for isn't gone.
  const nameless = ({ agentId: id }: ConnectedChannel) => ({ id, name: "", isMain: false });
  return { ...lists, connected: lists.connected.map((row) => ({ ...row, agent: row.agent ?? nameless(row) })) };
}
