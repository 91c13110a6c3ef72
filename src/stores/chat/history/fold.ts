import type { HistoryWatermark } from "#shared/chat-history.ts";
import { isSequence } from "#shared/chat-protocol.ts";
import { removeRetractedSnapshotMessages } from "../endings/retracted-turns.ts";
import { chatFlows } from "../flows.ts";
import type { ChatState } from "../state.ts";
import { useChatStore } from "../store.ts";
import type { WindowContext } from "#src/utils/chat/timeline/batches.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { getTurnIdForConv } from "../turns.ts";

const MOST_MESSAGES = 2000;

function windowOf(convId: string): WindowContext {
  const turnId = getTurnIdForConv(convId);
  return { maxRows: MOST_MESSAGES, ...(turnId !== null && { currentTurnId: turnId, preserveTurnId: turnId }) };
}

/** Folds stored rows into a conversation. What has streamed in before them must be there first. */
export function foldHistory(
  convId: string,
  change: (messages: Message[], window: WindowContext) => Message[],
  patch: Partial<ChatState> = {},
): void {
  chatFlows.flushStreamBuffersNow();
  useChatStore.setState(({ messagesByConv }) => {
    const before = messagesByConv[convId];
    const after = removeRetractedSnapshotMessages(convId, change(before ?? [], windowOf(convId)));
    return { ...patch, ...(after !== before && { messagesByConv: { ...messagesByConv, [convId]: after } }) };
  });
}

type Row = Readonly<Record<string, unknown>>;

/** The last write that a page knows of. Whatever changed after it has a higher number. */
export function watermarkOf(rows: readonly Row[]): HistoryWatermark | undefined {
  let last: HistoryWatermark | undefined;
  for (const { updated_seq, id } of rows) {
    if (!isSequence(updated_seq) || !isSequence(id)) continue;
    if (!last || updated_seq > last.updated_seq || (updated_seq === last.updated_seq && id > last.row_key))
      last = { updated_seq, row_key: id };
  }
  return last;
}

export function keepWatermark(convId: string, watermark: HistoryWatermark | undefined): void {
  if (!watermark) return;
  useChatStore.setState(({ historyDeltaCursorByConv }) => ({
    historyDeltaCursorByConv: { ...historyDeltaCursorByConv, [convId]: watermark },
  }));
}
