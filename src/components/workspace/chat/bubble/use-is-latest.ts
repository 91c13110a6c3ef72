import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { useMessageContext } from "./surroundings.ts";

/** Whether the conversation hasn't gone on since the message; what was said within its own turn doesn't count. */
export function useIsLatest({ id, turnId }: Message): boolean {
  const { conversationId } = useMessageContext();
  return useChatStore(
    ({ messagesByConv }) =>
      messagesByConv[conversationId ?? ""]?.findLast((one) => one.id === id || one.turnId !== turnId)?.id === id,
  );
}
