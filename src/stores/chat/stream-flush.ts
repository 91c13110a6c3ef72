import { useChatStore } from "./store.ts";
import { textSoFar } from "./timeline/body.ts";
import type { ActivityDelta, Message } from "./timeline/records.ts";
import { reduce } from "./timeline/reduce.ts";

/** How long streamed words wait for one another. Each write into the store draws the conversation anew. */
const FLUSH_INTERVAL_MS = 50;

/** By the id of the reply that gets the words. */
const held = new Map<string, { convId: string; host: Message; deltas: ActivityDelta[] }>();
let isScheduled = false;

/** Keeps a streamed increment for the next flush. `host` is its reply, or what that begins as. */
export function holdIncrement(convId: string, host: Message, delta: ActivityDelta): void {
  const waiting = held.get(host.id);
  if (waiting) waiting.deltas.push(delta);
  else held.set(host.id, { convId, host, deltas: [delta] });
  if (isScheduled) return;
  isScheduled = true;
  setTimeout(() => {
    isScheduled = false;
    flushStreamBuffersNow();
  }, FLUSH_INTERVAL_MS);
}

/** Whatever else changes a conversation comes after the words that were said before it. */
function flushStreamBuffersNow(): void {
  if (held.size === 0) return;
  const waiting = [...held.values()];
  held.clear();
  useChatStore.setState((state) => {
    const messagesByConv = { ...state.messagesByConv };
    const streamingByMsgId = { ...state.streamingByMsgId };
    for (const { convId, host, deltas } of waiting) {
      const messages = reduce(messagesByConv[convId] ?? [], {
        source: "live",
        host: { id: host.id, create: host },
        deltas,
      });
      messagesByConv[convId] = messages;
      const reply = messages.findLast(({ id }) => id === host.id);
      if (reply) streamingByMsgId[reply.id] = textSoFar(reply);
    }
    return { messagesByConv, streamingByMsgId };
  });
}

/** The reply doesn't stream any more: what it said stands in the message. */
function clearStreamingFlush(msgId: string): void {
  held.delete(msgId);
  const { [msgId]: live, ...others } = useChatStore.getState().streamingByMsgId;
  if (live !== undefined) useChatStore.setState({ streamingByMsgId: others });
}

function clearAllStreamingFlush(): void {
  held.clear();
}

export const streamFlows = { flushStreamBuffersNow, clearStreamingFlush, clearAllStreamingFlush };
