import { useChatStore } from "./store.ts";
import { textSoFar } from "#src/utils/chat/timeline/body.ts";
import type { ActivityDelta } from "#src/utils/chat/timeline/batches.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { reduce } from "#src/utils/chat/timeline/reduce.ts";

/** How long streamed words wait for one another. Each write into the store draws the conversation anew. */
const FLUSH_INTERVAL_MS = 50;
/** Characters for each millisecond. Text that comes faster is read later anyway, and needn't be drawn as often. */
const FLOOD = 0.5;

/** By the id of the reply that gets the words. */
const held = new Map<string, { convId: string; host: Message; deltas: ActivityDelta[] }>();
let nextFlush: ReturnType<typeof setTimeout> | undefined;
let floodedAt = -Infinity;
let flushedAt = -Infinity;

/**
 * Keeps a streamed increment for the next flush. `host` is its reply, or what that begins as. The words with which a
 * reply begins show at once, so that no sign of a turn without words has to stand there for a moment.
 */
export function holdIncrement(convId: string, host: Message, delta: ActivityDelta, isFirst: boolean): void {
  const waiting = held.get(host.id);
  if (waiting) waiting.deltas.push(delta);
  else held.set(host.id, { convId, host, deltas: [delta] });
  if (isFirst && performance.now() - flushedAt >= FLUSH_INTERVAL_MS) return flushStreamBuffersNow();
  if (nextFlush !== undefined) return;
  const wait = performance.now() - floodedAt < FLUSH_INTERVAL_MS ? 4 * FLUSH_INTERVAL_MS : FLUSH_INTERVAL_MS;
  nextFlush = setTimeout(() => {
    nextFlush = undefined;
    if (heldLength() > FLOOD * wait) floodedAt = performance.now();
    flushStreamBuffersNow();
  }, wait);
}

/**
 * Keeps a further increment of a turn whose last words still wait. All that a frame says besides them was taken from
 * those. False when none wait.
 */
export function holdFurther(convId: string, turnId: string, delta: ActivityDelta): boolean {
  for (const waiting of held.values())
    if (waiting.host.turnId === turnId && waiting.convId === convId) {
      waiting.deltas.push(delta);
      return true;
    }
  return false;
}

function heldLength(): number {
  let length = 0;
  for (const { deltas } of held.values()) for (const { text } of deltas) length += text.length;
  return length;
}

/** Whatever else changes a conversation comes after the words that were said before it. */
function flushStreamBuffersNow(): void {
  if (held.size === 0) return;
  const waiting = [...held.values()];
  held.clear();
  clearTimeout(nextFlush);
  nextFlush = undefined;
  flushedAt = performance.now();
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
  clearTimeout(nextFlush);
  nextFlush = undefined;
  floodedAt = -Infinity;
  flushedAt = -Infinity;
}

export const streamFlows = { flushStreamBuffersNow, clearStreamingFlush, clearAllStreamingFlush };
