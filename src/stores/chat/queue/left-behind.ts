import { OneForAll } from "#src/utils/one-for-all.ts";
import { chatFlows } from "../flows.ts";
import { isLoading } from "../history/loads.ts";
import { useChatStore } from "../store.ts";
import { mapChanged } from "../timeline/changes.ts";
import { placeInHistory } from "../timeline/history-sources.ts";
import type { Message } from "../timeline/records.ts";
import { agentIdForConversation, messagesPatch } from "../turns.ts";
import { sendQueuesSoon, tryQueueAgain } from "./try-again.ts";

/**
 * Conversations whose queue was left behind by a window that is gone. Some of it may have arrived in its last moment.
 * The device knows a message by its id, but perhaps not for ever; its history tells for certain.
 */
export const queuesLeftBehind = new Set<string>();

const looks = new OneForAll<void>();

const asArrived = (message: Message): Message =>
  message.userStatus === "queued" && placeInHistory(message) !== undefined
    ? { ...message, userStatus: "read" }
    : message;

/** Looks what has arrived. The rest leaves by itself after that. */
export function lookWhatArrived(convId: string): void {
  void looks.run(convId, async () => {
    const agentId = agentIdForConversation(convId) ?? "";
    const isKnown = await chatFlows.loadChatSessionHistory(agentId, convId, { preserveActiveConversation: true });
    // Who opens the conversation meanwhile gets its history instead.
    const isComing = isLoading("window", convId) || isLoading("delta", convId);
    if (!isKnown) return isComing ? sendQueuesSoon([convId]) : tryQueueAgain(convId);
    queuesLeftBehind.delete(convId);
    useChatStore.setState((state) => messagesPatch(state, convId, (messages) => mapChanged(messages, asArrived)));
    chatFlows.drainNextQueued(convId);
  });
}
