import { useChatStore } from "../store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { hasOutput } from "#src/utils/chat/timeline/reply-parts.ts";

/** Whether the reply shows anything now. Text that still streams counts. */
export const agentBubbleHasVisibleOutput = (message: Message): boolean =>
  hasOutput(message) || Boolean(useChatStore.getState().streamingByMsgId[message.id]?.trim());
