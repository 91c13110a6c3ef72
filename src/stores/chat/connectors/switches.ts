import { InTurn } from "#shared/in-turn.ts";
import { httpStatusOf, type LocalServerClient } from "#src/services/local-server/index.ts";
import { settled } from "#src/services/local-server/settled.ts";
import type { Choice } from "./selection.ts";

type Switches = Pick<LocalServerClient, "getChatSessionConnectorSwitches" | "patchChatSessionConnectorOverrides">;

const writes = new InTurn();

/**
 * Changes the switches that the device keeps for a chat, one change after the other: each is made of what the device has
 * by then, so that none undoes another. `requireCurrent` throws once the change isn't wanted any more.
 */
export function changeSwitches(
  client: Switches,
  { agentId, conversationId }: { agentId: string; conversationId: string },
  change: (known: Choice) => Choice,
  requireCurrent: () => void = () => {},
): Promise<Choice> {
  const write = async (): Promise<Choice> => {
    const { overrides, generation } = await client.getChatSessionConnectorSwitches(agentId, conversationId);
    requireCurrent();
    const next = change(overrides);
    return settled(
      () =>
        client.patchChatSessionConnectorOverrides(agentId, conversationId, next, { expectedGeneration: generation }),
      async () => {
        const { overrides: kept } = await client.getChatSessionConnectorSwitches(agentId, conversationId);
        const has = new Set(kept.map((one) => JSON.stringify(one)));
        return next.length === kept.length && next.every((one) => has.has(JSON.stringify(one))) ? kept : undefined;
      },
    );
  };
  return writes.run(conversationId, () =>
    write().catch((error: unknown) => {
      // Somebody else has changed them meanwhile.
      if (httpStatusOf(error) === 409) return write();
      throw error;
    }),
  );
}
