import { OneForAll } from "#src/utils/one-for-all.ts";
import { chatFlows } from "../flows.ts";
import { letGoOn } from "../going-on.ts";
import { isLoading, load } from "../history/loads.ts";
import { PAGE } from "../history/tail.ts";
import { useChatStore } from "../store.ts";
import { mapChanged } from "#src/utils/chat/timeline/changes.ts";
import { placeInHistory } from "#src/utils/chat/timeline/history-sources.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { isUnsent, windowGaps } from "#src/utils/chat/timeline/window.ts";
import { agentIdForConversation, messagesPatch } from "../turns.ts";
import { sendQueuesSoon, tryQueueAgain } from "./send-later.ts";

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

/**
 * The newest messages that the device has, by the ids that their clients gave them, where the user reads in the past and
 * the list doesn't reach them. Undefined when that can't be learned now.
 */
async function arrivedOutOfSight(agentId: string, convId: string): Promise<ReadonlySet<unknown> | undefined> {
  if (!windowGaps(useChatStore.getState().messagesByConv[convId] ?? []).newerAfter) return new Set();
  let ids: ReadonlySet<unknown> | undefined;
  await load({
    kind: "arrivals",
    agentId,
    convId,
    ask: (client) => client.getChatSessionHistory(agentId, convId, { limit: PAGE }),
    take: ({ messages }) => {
      ids = new Set(messages.map(({ client_msg_id }) => client_msg_id));
    },
  });
  return ids;
}

/** Looks what has arrived. The rest leaves by itself after that. */
export function lookWhatArrived(convId: string): void {
  void looks.run(convId, async () => {
    const agentId = agentIdForConversation(convId) ?? "";
    const isKnown = await chatFlows.loadChatSessionHistory(agentId, convId, { preserveActiveConversation: true });
    // Who opens the conversation meanwhile gets its history instead.
    const isComing = isLoading("window", convId) || isLoading("delta", convId);
    const outOfSight = isKnown ? await arrivedOutOfSight(agentId, convId) : undefined;
    if (!outOfSight) return isComing ? sendQueuesSoon([convId]) : tryQueueAgain(convId);
    queuesLeftBehind.delete(convId);
    // They come back with their page.
    const isOutOfSight = (message: Message) => isUnsent(message) && outOfSight.has(message.clientMsgId ?? message.id);
    useChatStore.setState((state) =>
      messagesPatch(state, convId, (messages) =>
        mapChanged(messages, asArrived).filter((message) => !isOutOfSight(message)),
      ),
    );
    letGoOn(convId);
  });
}
