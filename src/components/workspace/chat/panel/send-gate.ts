import { sameStanding } from "#shared/same-standing.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/index.ts";
import { isContractMismatchActive } from "#src/services/local-server/index.ts";
import { currentChatResourceKey } from "#src/stores/chat/principal.ts";
import { captureChatSendSource } from "#src/stores/chat/send/source.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { isConnecting, useConnectionStore } from "#src/stores/connection/index.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { type ChatModel, selectShownModel, useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { standingNow } from "#src/utils/session/index.ts";

/** By then the third attempt to connect has ended. */
const LONGEST_WAIT_MS = 60_000;

type SendGate = {
  agentId: string;
  conversationId: string | null;
  reviewCloudConsent: (model: ChatModel | undefined, isResolving: boolean) => Promise<boolean>;
};

/**
 * What every message has to pass before the chat takes it. Answers whether what it was let through under still stands;
 * after a refusal, which leaves the text where it is, undefined.
 */
export async function passSendGate(gate: SendGate): Promise<(() => boolean) | undefined> {
  const choice = deviceIsChosen();
  // Which one it is when the user presses counts, where that is known.
  if (choice) await choice;
  const resource = currentChatResourceKey();
  const isMeant = () => currentChatResourceKey() === resource;
  const standing = () => {
    const { activeAttemptId, result } = useConnectionStore.getState();
    const revisions = useChatStore.getState().connectorOverrideRevisionByConv;
    return { activeAttemptId, result, revision: revisions[gate.conversationId ?? ""] };
  };
  let begunIn: ReturnType<typeof standing>;
  do {
    if (isContractMismatchActive() || !(await isDeviceThere(isMeant))) return undefined;
    begunIn = standing();
    const isCurrent = captureChatSendSource(gate.conversationId);
    if (await isLetThrough(gate, isCurrent)) return isCurrent;
    // The same device is being connected anew or on another way, or what the chat may use was only now written down for
    // the message before. The user has sent it all the same.
  } while (!sameStanding(standing(), begunIn) && isMeant());
  if (isMeant()) void tellWhy(gate);
  return undefined;
}

/** A page that has only just begun, or an account whose first device has only just come, doesn't know yet which one it is. */
function deviceIsChosen(): Promise<void> | undefined {
  const { isOver } = standingNow();
  const isOpen = () => {
    const { devices, devicesResolved, devicesError } = useRelayStore.getState();
    const mayCome = devices.length > 0 || (!devicesResolved && devicesError === null);
    const { targetSn, result } = useConnectionStore.getState();
    return !targetSn && !result && mayCome && !isOver();
  };
  return isOpen() ? until(isOpen, useConnectionStore, useRelayStore) : undefined;
}

/** Settles when it isn't so any more, or after the longest wait. */
async function until(isSo: () => boolean, ...stores: { subscribe: (hear: () => void) => () => void }[]): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const ends = stores.map(({ subscribe }) => subscribe(() => isSo() || resolve()));
  const timer = setTimeout(resolve, LONGEST_WAIT_MS);
  await promise;
  clearTimeout(timer);
  for (const end of ends) end();
}

/** Without its model the device can't say where a message of the conversation would go. */
function isModelKnown({ agentId, conversationId }: Pick<SendGate, "agentId" | "conversationId">): boolean {
  const { modelStateAvailability, modelSelectionAgentId, modelSelectionSessionId } = useWorkspaceStore.getState();
  return (
    modelStateAvailability === "ready" &&
    modelSelectionAgentId === agentId &&
    modelSelectionSessionId === conversationId
  );
}

async function isLetThrough(
  { agentId, conversationId, reviewCloudConsent }: SendGate,
  isCurrent: () => boolean,
): Promise<boolean> {
  const workspace = useWorkspaceStore.getState;
  const isStillHere = () =>
    isCurrent() && (conversationId === null || useChatStore.getState().activeConversationId === conversationId);

  if (conversationId !== null) {
    if (!(await workspace().ensureSessionModelBeforeSend(agentId, conversationId)) || !isStillHere()) return false;
    const isReady = () => isModelKnown({ agentId, conversationId });
    if (!isReady()) await workspace().loadAgentModel(agentId, conversationId);
    if (!isStillHere() || !isReady()) return false;
  }
  const model = selectShownModel(workspace(), agentId, conversationId);
  const isResolving = !model && (workspace().modelsLoading || workspace().modelStateAvailability === "loading");
  return (await reviewCloudConsent(model, isResolving)) && isStillHere();
}

/** Who has gone on to another chat doesn't see that the text stands in its composer again. */
async function tellWhy({ agentId, conversationId }: SendGate): Promise<void> {
  const chat = useChatStore.getState;
  if (conversationId === null) return;
  if (chat().activeConversationId === conversationId) {
    // Whoever has said no themselves knows why.
    if (!isModelKnown({ agentId, conversationId })) notify.error(t("chat:composer.notSent"), { id: "chat-not-sent" });
    return;
  }
  const find = () => chat().conversationsByAgent[agentId]?.find(({ id }) => id === conversationId);
  // The device may only just have come.
  if (!find()) await chat().fetchSessions(agentId);
  notify.warning(t("chat:composer.leftBehind", { title: find()?.title || t("chat:newConversation") }));
}

/**
 * A first attempt to connect fails easily on a slow computer, and the next ones follow by themselves. What the user has
 * sent waits for them. Says why when there is nobody to send to.
 */
async function isDeviceThere(isMeant: () => boolean): Promise<boolean> {
  const { getState } = useConnectionStore;
  const isAwaited = () => {
    const { phase, isDenied, targetSn } = getState();
    const mayCome = isConnecting(phase) || (phase === "failed" && !isDenied);
    return targetSn !== null && mayCome && isMeant();
  };
  if (isAwaited()) await until(isAwaited, useConnectionStore);
  if (!isMeant()) return false;
  // The last way to the device is kept while there is none.
  const { phase, phaseDetail } = getState();
  const isThere = phase === "connected";
  if (!isThere) notify.error(phaseDetail || t("device:failure.offline"), { id: "chat-no-device" });
  return isThere;
}
