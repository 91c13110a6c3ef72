import type { HistoryWatermark } from "#shared/chat-history.ts";
import { isSequence } from "#shared/chat-protocol.ts";
import { isRecord } from "#shared/readers.ts";
import type { ChatHistoryDelta } from "#src/services/local-server/index.ts";
import { reduceDelta } from "#src/utils/chat/converters/history.ts";
import { useChatStore } from "../store.ts";
import { placeInHistory } from "#src/utils/chat/timeline/history-sources.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { windowGaps } from "#src/utils/chat/timeline/window.ts";
import { foldHistory, keepWatermark, watermarkOf } from "./fold.ts";
import { load, type LoadOptions } from "./loads.ts";
import { loadTail } from "./tail.ts";

const DELTA = 200;
/** After more changes than these the newest page is the shorter way. */
const MOST_DELTAS = 3;

/** What changed since the conversation was last asked for. */
export async function catchUp(agentId: string, convId: string, options: LoadOptions): Promise<boolean> {
  for (let page = 0; page < MOST_DELTAS; page++) {
    const since = useChatStore.getState().historyDeltaCursorByConv[convId];
    if (!since) return true;
    let isMore = false;
    const outcome = await load({
      kind: "delta",
      agentId,
      convId,
      options,
      ask: (client) =>
        client.getChatSessionHistoryDelta(agentId, convId, { since, rowsLimit: DELTA, signal: options.signal }),
      take: (delta) => {
        isMore = delta.truncated;
        // What is left comes with the next answer.
        foldHistory(convId, (messages, window) =>
          reduceDelta(messages, { ...shownPartOf(delta, messages), truncated: false }, window),
        );
        keepWatermark(convId, nextOf(delta) ?? watermarkOf([...delta.messages, ...delta.activities]));
      },
    });
    if (outcome === "outdated") break;
    if (outcome !== "loaded") return false;
    if (!isMore) return true;
  }
  return loadTail(agentId, convId, options);
}

function nextOf({ next }: ChatHistoryDelta): HistoryWatermark | undefined {
  if (!isRecord(next)) return undefined;
  const { updated_seq, row_key } = next;
  return isSequence(updated_seq) && isSequence(row_key) ? { updated_seq, row_key } : undefined;
}

/** Rows of turns that the list has left out stay out: they come with their page. */
function shownPartOf(delta: ChatHistoryDelta, messages: readonly Message[]): ChatHistoryDelta {
  const { older, newerAfter } = windowGaps(messages);
  if (!older && !newerAfter) return delta;
  const turnIds = new Set(messages.map(({ turnId }) => turnId));
  const first = messages.map(placeInHistory).find((place) => place !== undefined) ?? 0;
  const last = newerAfter ? (placeInHistory(newerAfter) ?? Infinity) : Infinity;
  const isShown = ({ id = 0, turn_id }: ChatHistoryDelta["messages"][number]) =>
    (turn_id !== undefined && turnIds.has(turn_id)) || (id > first && id < last);
  return { ...delta, messages: delta.messages.filter(isShown), activities: delta.activities.filter(isShown) };
}
