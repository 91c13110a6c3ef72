import { useMemo } from "react";
import { inputOfReply } from "#src/stores/chat/queue/retry.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/stores/chat/timeline/records.ts";
import { useMessageContext } from "./surroundings.ts";

/** Asks the agent the same once more; undefined for what it did unasked. */
export function useAnswerAgain(message: Message): (() => Promise<void>) | undefined {
  const { agentId, conversationId, entryId, toEnd } = useMessageContext();
  const hasInput = useMemo(() => inputOfReply(conversationId, message.id) !== undefined, [conversationId, message]);
  if (!hasInput) return undefined;
  return async () => {
    const { turnIdBySession, retryAgentReply } = useChatStore.getState();
    // A second click finds the turn of the first one.
    if (turnIdBySession.has(conversationId ?? "")) return;
    const sent = retryAgentReply(message.id, agentId, entryId);
    toEnd?.();
    await sent;
  };
}
