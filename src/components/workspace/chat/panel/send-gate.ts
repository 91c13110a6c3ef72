import { isContractMismatchActive } from "#src/services/local-server/index.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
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
  if (isContractMismatchActive() || !getCurrentLocalServerClient() || !agentId || !isCurrent()) return false;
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
