import { InTurn } from "#shared/in-turn.ts";

const turns = new InTurn();

/**
 * Reads and writes of one agent's rights one after the other: a change replaces all that is stored about a connector,
 * so a reading that began before it must not put the old state back.
 */
export const runAgentConnectorPolicyMutation = <T>(agentId: string, mutation: () => Promise<T>): Promise<T> =>
  turns.run(agentId, mutation);
