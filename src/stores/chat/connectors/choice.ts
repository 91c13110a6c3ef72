import { InTurn } from "#shared/in-turn.ts";
import {
  type ChatConnectorOverride,
  type ConversationConnectorPreferences,
  type LocalServerClient,
  LocalTransportError,
} from "#src/services/local-server/index.ts";
import { getCurrentLocalServerClient } from "../../connection/index.ts";
import { provisionalId } from "../composer-keys.ts";
import { currentChatResourceKey } from "../principal.ts";
import { useChatStore } from "../store.ts";
import { without } from "../without.ts";

type Choice = readonly ChatConnectorOverride[];

/** Under this a conversation's choice is kept, or that of the agent's next one. */
export const connectorChoiceKey = (agentId: string, conversationId: string | null): string =>
  conversationId ?? provisionalId(agentId);

/** What the device keeps for a conversation. Without a choice the agent may use all that is connected. */
async function keptChoice(
  client: Pick<LocalServerClient, "getConversationSettings">,
  agentId: string,
  conversationId: string,
): Promise<Choice | undefined> {
  const { connector_preferences: preferences } = await client.getConversationSettings(agentId, conversationId);
  if (preferences.mode === "inherit") return undefined;
  return preferences.targets.map(({ target_kind, target_id, enabled }) =>
    target_kind === "app"
      ? { provider: target_id, enabled }
      : { provider: `${target_kind}:${target_id}`, target_kind, target_id, enabled },
  );
}

/** Brings the choice that the device keeps, unless one is known. */
export async function loadConnectorChoice(agentId: string, conversationId: string): Promise<void> {
  const asked = currentChatResourceKey();
  if (useChatStore.getState().connectorOverridesByConv[conversationId]) return;
  const client = getCurrentLocalServerClient();
  if (!client) throw new Error("no device is connected");
  const choice = await keptChoice(client, agentId, conversationId);
  if (!choice || currentChatResourceKey() !== asked) return;
  useChatStore.setState(({ connectorOverridesByConv: known }) =>
    known[conversationId] ? {} : { connectorOverridesByConv: { ...known, [conversationId]: choice } },
  );
}

/** Stores the choice on the device, where it holds for every message from now on. */
export async function giveConnectorChoice(
  client: Pick<LocalServerClient, "getConversationSettings" | "replaceConversationConnectorPreferences">,
  agentId: string,
  conversationId: string,
  choice: Choice,
): Promise<void> {
  const { config_revision } = await client.getConversationSettings(agentId, conversationId);
  const preferences = { mode: "selected", targets: choice.flatMap(selectionTargets) } as const;
  await client.replaceConversationConnectorPreferences(agentId, conversationId, config_revision, preferences);
}

/** None for hardware, whose switches the device keeps elsewhere. */
function selectionTargets(one: ChatConnectorOverride): ConversationConnectorPreferences["targets"] {
  const { enabled } = one;
  if (!("target_id" in one)) return [{ target_kind: "app", target_id: one.provider, enabled }];
  const { target_kind, target_id } = one;
  return target_kind === "custom_api" || target_kind === "custom_mcp" ? [{ target_kind, target_id, enabled }] : [];
}

const writes = new InTurn();
/** What counts on the device while changes are under way: of several that fail at once none may stay. */
const underWay = new Map<string, { choice: Choice | undefined; changes: number }>();

/** Shows the choice at once, and takes it back when the device doesn't. The next chat's goes there with its creation. */
export async function chooseConnectors(agentId: string, conversationId: string | null, choice: Choice): Promise<void> {
  const key = connectorChoiceKey(agentId, conversationId);
  const { connectorOverridesByConv, setConnectorOverrides } = useChatStore.getState();
  const held = underWay.get(key) ?? { choice: connectorOverridesByConv[key], changes: 0 };
  underWay.set(key, held);
  held.changes++;
  setConnectorOverrides(key, choice);
  const client = getCurrentLocalServerClient();
  try {
    if (!client) throw new Error("no device is connected");
    if (conversationId !== null)
      await writes.run(key, () => giveConnectorChoice(client, agentId, conversationId, choice));
    else if ((await client.getChatConnectorCapabilities()) === null)
      throw new Error("the device would refuse the choice, and with it the chat");
    held.choice = choice;
  } catch (error) {
    const isUnclear = error instanceof LocalTransportError && error.requestMayHaveReachedServer;
    // Only the device knows what became of a change whose answer was lost.
    if (isUnclear && client && conversationId !== null)
      held.choice = await keptChoice(client, agentId, conversationId).catch(() => held.choice);
    const now = held.choice;
    if (useChatStore.getState().connectorOverridesByConv[key] === choice)
      useChatStore.setState(({ connectorOverridesByConv: chosen }) => ({
        connectorOverridesByConv: now ? { ...chosen, [key]: now } : without(chosen, key),
      }));
    throw error;
  } finally {
    if (--held.changes === 0) underWay.delete(key);
  }
}
