import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/index.ts";
import { isContractMismatchActive } from "#src/services/local-server/index.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { isConnecting, useConnectionStore } from "#src/stores/connection/index.ts";
import { type ChatModel, selectShownModel, useWorkspaceStore } from "#src/stores/workspace/index.ts";

type SendGate = {
  agentId: string | undefined;
  conversationId: string | null;
  /** Whether account, device and conversation are still those under which Send was pressed. */
  isCurrent: () => boolean;
  reviewCloudConsent: (model: ChatModel | undefined, isResolving: boolean) => Promise<boolean>;
};

/** What every message has to pass before the chat takes it. A refusal leaves the text where it is. */
export async function passSendGate({
  agentId,
  conversationId,
  isCurrent,
  reviewCloudConsent,
}: SendGate): Promise<boolean> {
  if (isContractMismatchActive() || !agentId || !isCurrent() || !(await isDeviceThere()) || !isCurrent()) return false;
  const workspace = useWorkspaceStore.getState;
  const isStillHere = () =>
    isCurrent() && (conversationId === null || useChatStore.getState().activeConversationId === conversationId);

  if (conversationId !== null) {
    if (!(await workspace().ensureSessionModelBeforeSend(agentId, conversationId)) || !isStillHere()) return false;
    const isReady = () => {
      const { modelStateAvailability, modelSelectionAgentId, modelSelectionSessionId } = workspace();
      return (
        modelStateAvailability === "ready" &&
        modelSelectionAgentId === agentId &&
        modelSelectionSessionId === conversationId
      );
    };
    if (!isReady()) await workspace().loadAgentModel(agentId, conversationId);
    if (!isStillHere() || !isReady()) return false;
  }
  const model = selectShownModel(workspace(), agentId, conversationId);
  const isResolving = !model && (workspace().modelsLoading || workspace().modelStateAvailability === "loading");
  return (await reviewCloudConsent(model, isResolving)) && isStillHere();
}

/** Who has gone on to another chat doesn't see that the text stands in its composer again. */
export function tellWhoHasLeft(agentId: string, conversationId: string | null): void {
  const { activeConversationId, conversationsByAgent } = useChatStore.getState();
  if (conversationId === null || activeConversationId === conversationId) return;
  const title = conversationsByAgent[agentId]?.find(({ id }) => id === conversationId)?.title;
  notify.warning(t("chat:composer.leftBehind", { title: title || t("chat:newConversation") }));
}

/** Waits while the page is just connecting. Says why when there is nobody to send to. */
async function isDeviceThere(): Promise<boolean> {
  const { getState, subscribe } = useConnectionStore;
  if (!getState().result && isConnecting(getState().phase)) {
    await new Promise<void>((resolve) => {
      const end = subscribe(({ phase }) => {
        if (isConnecting(phase)) return;
        end();
        resolve();
      });
    });
  }
  const { result, phaseDetail } = getState();
  if (!result) notify.error(phaseDetail || t("device:failure.offline"), { id: "chat-no-device" });
  return result !== null;
}
