import { snKey, snMatches } from "#shared/device-serial.ts";
import type { DeviceAgent } from "#src/services/local-server/domains/agent-record.ts";
import {
  AgentCreationOutcomeUnknownError,
  AgentCreationPendingError,
  httpStatusOf,
  type LocalServerClient,
} from "#src/services/local-server/index.ts";
import { isUnclear } from "#src/services/local-server/settled.ts";
import { standingNow, tokenStorage } from "#src/utils/session/index.ts";
import { unlessUnderWay } from "#src/utils/window-locks.ts";
import { getCurrentLocalServerClient } from "../connection/index.ts";
import { useWorkspaceStore } from "../workspace/index.ts";
import { noteMadeAgent } from "../workspace/list-corrections.ts";
import {
  clearPendingAgentCreation,
  listPendingAgentCreations,
  type PendingAgentCreation,
  setPendingAgentCreation,
} from "./markers.ts";

export type NewAgent = { name: string; description: string };

/** What became of the agents that the device was asked to make before. */
export type EarlierCreation =
  | { state: "none" }
  /** The device makes one agent at a time. */
  | { state: "busy"; name: string }
  | ({ state: "made"; agentId: string } & NewAgent)
  /** The device never heard of it, or couldn't do it. */
  | ({ state: "lost" } & NewAgent);

/** Another window, or the device itself, is still making an agent. */
export class AgentCreationBusyError extends Error {
  override readonly name = "AgentCreationBusyError";
  readonly agentName: string;

  constructor(agentName: string) {
    super("the device is making another agent");
    this.agentName = agentName;
  }
}

const ownerOf = (): string => {
  const owner = tokenStorage.getUserSub();
  if (!owner) throw new Error("Agent creation requires a stable authenticated owner");
  return owner;
};
const lockOf = ({ deviceSn }: LocalServerClient) => `agent-creation ${ownerOf()} ${snKey(deviceSn)}`;
const pendingOn = ({ deviceSn }: LocalServerClient) => listPendingAgentCreations(deviceSn, ownerOf());

const never = () => false;

/** Only the device knows what became of an order; no clock decides that. */
async function outcomeOf(
  client: LocalServerClient,
  pending: PendingAgentCreation,
  isOver: () => boolean,
): Promise<EarlierCreation> {
  const { operationId, name, description } = pending;
  const operation = await client.getAgentCreateOperation(operationId).catch((error: unknown) => {
    if (httpStatusOf(error) === 404) return undefined;
    throw error;
  });
  // An answer that nobody takes any more is left to the next look: without the marker the order would go out again.
  if (operation?.state === "pending" || isOver()) return { state: "busy", name };
  clearPendingAgentCreation(pending);
  const agentId = operation?.state === "succeeded" && (operation.agent_id ?? operation.result?.id);
  return agentId ? { state: "made", agentId, name, description } : { state: "lost", name, description };
}

async function lookAfterAll(client: LocalServerClient, isOver = never): Promise<EarlierCreation> {
  let last: EarlierCreation = { state: "none" };
  for (const pending of pendingOn(client)) {
    last = await outcomeOf(client, pending, isOver);
    if (last.state === "busy") return last;
  }
  return last;
}

const busy = (client: LocalServerClient): EarlierCreation => ({
  state: "busy",
  name: pendingOn(client).at(-1)?.name ?? "",
});

/** Settles what an earlier window has left, unless one is still at it. */
export const lookAfterCreations = async (client: LocalServerClient, isOver = never): Promise<EarlierCreation> =>
  (await unlessUnderWay(lockOf(client), () => lookAfterAll(client, isOver))) ?? busy(client);

/** Makes an agent, once, whatever gets lost on the way. */
export async function makeAgent(client: LocalServerClient, { name, description }: NewAgent): Promise<DeviceAgent> {
  const made = await unlessUnderWay(lockOf(client), async () => {
    const earlier = await lookAfterAll(client);
    if (earlier.state === "busy") throw new AgentCreationBusyError(earlier.name);
    // The same order, whose answer got lost.
    if (earlier.state === "made" && earlier.name === name && earlier.description === description)
      return client.getAgent(earlier.agentId);
    const ownerSub = ownerOf();
    tokenStorage.setPendingOwnerSub(ownerSub, standingNow());
    const operationId = crypto.randomUUID();
    const pending = await setPendingAgentCreation({
      deviceSn: client.deviceSn,
      operationId,
      ownerSub,
      name,
      description,
    });
    return order(client, pending);
  });
  if (!made) throw new AgentCreationBusyError(pendingOn(client).at(-1)?.name ?? "");
  // Another device may have come meanwhile: its list knows nothing of this one.
  if (snMatches(getCurrentLocalServerClient()?.deviceSn, client.deviceSn)) noteMadeAgent(made);
  await useWorkspaceStore.getState().fetchAgents();
  return made;
}

async function order(client: LocalServerClient, pending: PendingAgentCreation): Promise<DeviceAgent> {
  const { operationId, name, description } = pending;
  // With the same key the device answers a repetition instead of making another one.
  const send = () => client.createAgent({ name, ...(description && { description }) }, { idempotencyKey: operationId });
  try {
    const agent = await send().catch((error: unknown) => {
      if (isUnclear(error)) return send();
      throw error;
    });
    clearPendingAgentCreation(pending);
    return agent;
  } catch (error) {
    // It may still come: the next look tells.
    if (error instanceof AgentCreationPendingError) throw new AgentCreationBusyError(name);
    if (isUnclear(error)) {
      const order = await client.getAgentCreateOperation(operationId).catch(() => undefined);
      const agentId = order?.state === "succeeded" && (order.agent_id ?? order.result?.id);
      if (!agentId) throw new AgentCreationOutcomeUnknownError(error, operationId);
      clearPendingAgentCreation(pending);
      return client.getAgent(agentId);
    }
    clearPendingAgentCreation(pending);
    throw error;
  }
}
