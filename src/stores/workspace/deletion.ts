import { agentIdFromSessionId } from "#shared/chat-protocol.ts";
import { snMatches } from "#shared/device-serial.ts";
import { type LocalServerClient, LocalServerError } from "#src/services/local-server/index.ts";
import { isUnclear } from "#src/services/local-server/settled.ts";
import { useTurnStateStore } from "../chat/turn-state.ts";
import { getCurrentLocalServerClient } from "../connection/index.ts";
import { letGoOfAgent } from "../im-channel/hosted/let-go.ts";
import { writeAgentSnapshot } from "./agent-snapshot.ts";
import { resolveLandingAgent, selectShownDevice, useWorkspaceStore } from "./index.ts";
import { noteAgentStays, noteDeletedAgent } from "./list-corrections.ts";

const MOST_LISTED = 1000;

/** Why an agent isn't deleted, for a screen to say in words. */
export class AgentDeletionRefused extends Error {
  override readonly name = "AgentDeletionRefused";
}

/** The agent stays, and the bots that answered for it on messengers don't. */
export class AgentLeftWithoutBots extends Error {
  override readonly name = "AgentLeftWithoutBots";
}

/** The device's code for an agent that can't be deleted because it works. */
export const AGENT_BUSY_ERROR_CODE = 90_007;

/** The device tells of all turns, whoever began them. It would refuse only after the agent's bots are gone for good. */
function assertIsIdle(agentId: string): void {
  const { turnStateBySession, agentBySession } = useTurnStateStore.getState();
  const agents = [...turnStateBySession.keys()].map((id) => agentBySession.get(id) ?? agentIdFromSessionId(id));
  if (agents.includes(agentId)) throw new LocalServerError(AGENT_BUSY_ERROR_CODE, "the agent works");
}

function show(agents: ReturnType<typeof useWorkspaceStore.getState>["agents"], currentAgentId: string | null): void {
  writeAgentSnapshot(selectShownDevice(useWorkspaceStore.getState()), agents, currentAgentId);
  useWorkspaceStore.setState({ agents, currentAgentId });
}

/** What the device lists tells whether an agent is gone. A list that can't be the whole one tells nothing. */
async function isGone(client: LocalServerClient, agentId: string): Promise<boolean> {
  const listed = await client.getAgents().catch((error: unknown) => {
    console.warn("[workspace] deleteAgent authoritative read-back failed:", error);
  });
  return listed !== undefined && listed.length <= MOST_LISTED && !listed.some(({ id }) => id === agentId);
}

/**
 * Deletes an agent. It disappears at once, and comes back at its place when the device refuses. Answers the agent that
 * takes the place of the current one, if it was that.
 */
export async function deleteAgent(agentId: string): Promise<string | null> {
  const { agents, currentAgentId } = useWorkspaceStore.getState();
  const client = getCurrentLocalServerClient();
  const place = agents.findIndex(({ id }) => id === agentId);
  const agent = agents[place];
  if (!agent) throw new AgentDeletionRefused("agentNotExist");
  if (agent.isMain) throw new AgentDeletionRefused("mainAgentNoDelete");
  if (!client) throw new AgentDeletionRefused("deviceNotConnected");

  const isSameDevice = () => snMatches(getCurrentLocalServerClient()?.deviceSn, client.deviceSn);
  const remaining = agents.filter(({ id }) => id !== agentId);
  const wasCurrent = currentAgentId === agentId;
  const replacement = wasCurrent ? (resolveLandingAgent(remaining)?.id ?? null) : null;
  noteDeletedAgent(agentId, Infinity);
  show(remaining, wasCurrent ? replacement : currentAgentId);

  let hadBots = false;
  try {
    hadBots = await letGoOfAgent(client, agentId, () => assertIsIdle(agentId));
    await client.deleteAgent(agentId);
  } catch (error) {
    // Whether it happened isn't known: asking again could hit another one of the same name.
    if (!isUnclear(error) || !(await isGone(client, agentId))) {
      noteAgentStays(agentId);
      const failure = hadBots ? new AgentLeftWithoutBots("the agent stays", { cause: error }) : error;
      if (!isSameDevice() || (await useWorkspaceStore.getState().fetchAgents()) || !isSameDevice()) throw failure;
      const now = useWorkspaceStore.getState();
      if (!now.agents.some(({ id }) => id === agentId)) show(now.agents.toSpliced(place, 0, agent), now.currentAgentId);
      throw failure;
    }
  }
  if (isSameDevice()) await useWorkspaceStore.getState().fetchAgents();
  noteAgentStays(agentId);
  return replacement;
}
