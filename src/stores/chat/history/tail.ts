import type { ChatHistoryPage } from "#src/services/local-server/index.ts";
import { tailBatch } from "#src/utils/chat/converters/history.ts";
import { unprovenMessageIds } from "../delivery/receipts.ts";
import { recentlyEndedTurnIds } from "../endings/ended-turns.ts";
import { forgetVanishedRetractions } from "../endings/retracted-turns.ts";
import { chatFlows } from "../flows.ts";
import { useChatStore } from "../store.ts";
import { reduce } from "#src/utils/chat/timeline/reduce.ts";
import { isTerminal } from "#src/utils/chat/timeline/status-rank.ts";
import { getTurnIdForConv, ownerOfTurn } from "../turns.ts";
import { without } from "#src/utils/without.ts";
import { recordFailure } from "./failures.ts";
import { foldHistory, keepWatermark, watermarkOf } from "./fold.ts";
import { load, type LoadOptions } from "./loads.ts";
import { keptReclaimedTurnForSnapshot, settleKeptReclaimedTurn } from "./reclaimed-turns.ts";

/** How many messages a page has. */
export const PAGE = 50;
const MOST_TRIES = 3;

/** The newest page takes the place of what is shown. */
export async function loadTail(agentId: string, convId: string, options: LoadOptions = {}): Promise<boolean> {
  for (let attempt = 0; attempt < MOST_TRIES; attempt++) {
    const endedBeforePage = endedTurnsOf(convId);
    const outcome = await load({
      kind: "window",
      agentId,
      convId,
      options,
      ask: (client) => client.getChatSessionHistory(agentId, convId, { limit: PAGE, signal: options.signal }),
      take: (page) => showTail(convId, page, endedBeforePage),
    });
    if (outcome !== "outdated") return outcome === "loaded";
  }
  recordFailure(convId, undefined);
  return false;
}

const endedTurnsOf = (convId: string): ReadonlySet<string> =>
  new Set(
    (useChatStore.getState().messagesByConv[convId] ?? []).flatMap((message) =>
      message.role === "agent" && message.turnId && isTerminal(message) ? [message.turnId] : [],
    ),
  );

function showTail(convId: string, page: ChatHistoryPage, endedBeforePage: ReadonlySet<string>): void {
  const { activeConversationId, historyLoadFailureByConv } = useChatStore.getState();
  foldHistory(
    convId,
    (messages, window) => {
      const batch = tailBatch(page, window);
      const kept = keptReclaimedTurnForSnapshot(convId, batch.snapshot, messages, batch.activeTurn?.turnId);
      const flushedCron = chatFlows.flushedCronOrder(convId);
      const next = reduce(messages, {
        ...batch,
        live: {
          sendingMessageIds: messagesOnTheirWay(convId),
          recentlyEndedTurnIds: recentlyEndedTurnIds(),
          endedBeforePage,
          ...(kept !== undefined && { keptReclaimedTurnId: kept }),
          ...(flushedCron && { flushedCron }),
        },
      });
      return kept === undefined ? next : settleKeptReclaimedTurn(convId, kept, next);
    },
    {
      historyLoadFailureByConv: without(historyLoadFailureByConv, convId),
      ...(activeConversationId === convId && { loadingHistory: false }),
    },
  );
  forgetVanishedRetractions(
    convId,
    page.messages.map(({ id = Infinity }) => id),
  );
  keepWatermark(convId, watermarkOf(page.messages) ?? { updated_seq: 0, row_key: 0 });
  chatFlows.rebindFlushedCronAnchor(convId);
}

function messagesOnTheirWay(convId: string): Set<string> {
  const starter = ownerOfTurn(getTurnIdForConv(convId))?.msgId;
  // What was on its way when its window went leaves with the queue.
  const waiting = useChatStore.getState().messageQueue[convId] ?? [];
  return new Set([...unprovenMessageIds(convId), ...waiting, ...(starter === undefined ? [] : [starter])]);
}
