import { InTurn } from "#shared/in-turn.ts";
import { isUnclear } from "#src/services/local-server/settled.ts";
import { getCurrentLocalServerClient } from "../../connection/index.ts";
import { provisionalId } from "#src/utils/chat/composer-keys.ts";
import { currentChatResourceKey } from "../principal.ts";
import { useChatStore } from "../store.ts";
import { without } from "#src/utils/without.ts";
import { prepareNewChatDraft } from "./new-chat.ts";
import { forgetOwedChoice, oweChoice, owedChoice } from "./owed-choices.ts";
import { type Choice, giveConnectorChoice, keptChoice } from "./selection.ts";

/** Under this a conversation's choice is kept, or that of the agent's next one. */
export const connectorChoiceKey = (agentId: string, conversationId: string | null): string =>
  conversationId ?? provisionalId(agentId);

const isSame = (one: Choice | undefined, other: Choice | undefined) => JSON.stringify(one) === JSON.stringify(other);

/** What another window or computer has chosen is shown here, too, unless something is being changed. */
export function showKeptChoice(conversationId: string, choice: Choice | undefined): void {
  if (underWay.has(conversationId)) return;
  useChatStore.setState(({ connectorOverridesByConv: known }) => {
    if (isSame(known[conversationId], choice)) return {};
    return {
      connectorOverridesByConv: choice ? { ...known, [conversationId]: choice } : without(known, conversationId),
    };
  });
}

/** Brings the choice that the device keeps, unless one is known. */
export async function loadConnectorChoice(agentId: string, conversationId: string): Promise<void> {
  if (!useChatStore.getState().connectorOverridesByConv[conversationId])
    await refreshConnectorChoice(agentId, conversationId);
}

/** What the user has just chosen counts already while it is on its way to the device. */
const chosenNow = (conversationId: string): Choice | undefined =>
  underWay.has(conversationId) ? useChatStore.getState().connectorOverridesByConv[conversationId] : undefined;

/** Brings it in any case: it may have been changed elsewhere. */
export async function refreshConnectorChoice(agentId: string, conversationId: string): Promise<Choice | undefined> {
  const asked = currentChatResourceKey();
  const client = getCurrentLocalServerClient();
  if (!client) throw new Error("no device is connected");
  // What the device hasn't taken yet counts more than what it has.
  const owed = chosenNow(conversationId) ?? owedChoice(conversationId);
  const choice = owed ?? (await writes.run(conversationId, () => keptChoice(client, agentId, conversationId)));
  if (currentChatResourceKey() !== asked) return choice;
  showKeptChoice(conversationId, choice);
  return chosenNow(conversationId) ?? choice;
}

const underWayElsewhere = new Map<string, Promise<unknown>>();
/** Settles when what has just been connected for a chat is on there, so that no message overtakes it. */
export const choiceSettled = (conversationId: string): Promise<unknown> =>
  underWayElsewhere.get(conversationId) ?? Promise.resolve();

/** Changes a chat's choice by itself; what is written there meanwhile waits for it. */
export async function changingChoice<T>(conversationId: string, change: () => Promise<T>): Promise<T> {
  const changed = choiceSettled(conversationId).then(change);
  const settled = changed.catch(() => {});
  underWayElsewhere.set(conversationId, settled);
  try {
    return await changed;
  } finally {
    if (underWayElsewhere.get(conversationId) === settled) underWayElsewhere.delete(conversationId);
  }
}

/** By conversation. Reading takes its turn, too: nothing that is read is older than a change that has ended. */
const writes = new InTurn();
/** What counts on the device while changes are under way: of several that fail at once none may stay. */
const underWay = new Map<string, { choice: Choice | undefined; changes: number }>();

/** Shows the choice at once, and takes it back when the device doesn't. The next chat's goes there with its creation. */
export async function chooseConnectors(agentId: string, conversationId: string | null, choice: Choice): Promise<void> {
  const key = connectorChoiceKey(agentId, conversationId);
  const { connectorOverridesByConv, setConnectorOverrides } = useChatStore.getState();
  if (conversationId === null) {
    oweChoice(key, choice);
    setConnectorOverrides(key, choice);
    return prepareNewChatDraft(agentId);
  }
  const held = underWay.get(key) ?? { choice: connectorOverridesByConv[key], changes: 0 };
  underWay.set(key, held);
  held.changes++;
  setConnectorOverrides(key, choice);
  const client = getCurrentLocalServerClient();
  const show = (now: Choice | undefined) => {
    if (useChatStore.getState().connectorOverridesByConv[key] !== choice) return;
    useChatStore.setState(({ connectorOverridesByConv: chosen }) => ({
      connectorOverridesByConv: now ? { ...chosen, [key]: now } : without(chosen, key),
    }));
  };
  try {
    if (!client) throw new Error("no device is connected");
    held.choice = await writes.run(key, () => giveConnectorChoice(client, agentId, conversationId, choice));
    forgetOwedChoice(conversationId);
    if (held.choice.length < choice.length) show(held.choice);
  } catch (error) {
    // Only the device knows what became of a change whose answer was lost.
    if (isUnclear(error) && client)
      held.choice = await keptChoice(client, agentId, conversationId).catch(() => held.choice);
    show(held.choice);
    throw error;
  } finally {
    if (--held.changes === 0) underWay.delete(key);
  }
}
