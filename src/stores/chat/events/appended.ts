import { boundedId, isSequence } from "#shared/chat-protocol.ts";
import { oneAtATime } from "#src/utils/one-at-a-time.ts";
import { NEWS_PAUSE_MS } from "../account-events/refreshes.ts";
import { toAppMessages } from "#src/utils/chat/converters/history-messages.ts";
import { isScheduledReport } from "#src/utils/chat/converters/history-row.ts";
import { lookupRetractedTurn } from "../endings/retracted-turns.ts";
import { chatFlows } from "../flows.ts";
import { foldHistory } from "../history/fold.ts";
import { isLoading } from "../history/loads.ts";
import { useChatStore } from "../store.ts";
import { placeInHistory } from "#src/utils/chat/timeline/history-sources.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { reduce } from "#src/utils/chat/timeline/reduce.ts";
import { isRunning } from "#src/utils/chat/timeline/status-rank.ts";
import { isUnsent } from "#src/utils/chat/timeline/window.ts";
import { agentIdForConversation } from "../turns.ts";
import type { Apply } from "./origin.ts";

const whatIsNew = (forceTail: boolean) =>
  oneAtATime(async (convId) => {
    const agentId = agentIdForConversation(convId);
    const options = { preserveActiveConversation: true, forceTail };
    if (agentId) await chatFlows.loadChatSessionHistory(agentId, convId, options);
  }, NEWS_PAUSE_MS);
const loadNews = whatIsNew(false);
/** What belongs to no turn comes only with a whole page, and so does a message that was taken back, with its answer. */
export const loadWholePage = whatIsNew(true);

/** A message that was written without this page. A conversation that isn't loaded gets it with its history. */
export const applyAppendedMessage: Apply = ({ data, ts, turn_id = boundedId(data["turn_id"]) }, { sessionId }) => {
  const shown = useChatStore.getState().messagesByConv[sessionId];
  if (!shown) return;
  const { msg_id: id, kind, role, content, client_msg_id } = data;
  const row = { id, role, content, client_msg_id, turn_id, created_at: ts, ...(kind !== "message" && { kind }) };
  const [message] = isSequence(id) ? toAppMessages([row]) : [];
  // Some devices only tell that there is a message. What says something only together with its turn is stored, too.
  if (!message || (message.role === "agent" && message.content === "")) {
    (turn_id === undefined ? loadWholePage : loadNews)(sessionId);
    return;
  }
  // A report of a scheduled task never stands in the middle of an answer.
  if (isScheduledReport(kind) && chatFlows.sessionHoldsCronQueue(sessionId)) {
    chatFlows.parkCronMessage(sessionId, message);
    return;
  }
  const reply = shown.findLast((one) => one.role === "agent" && one.turnId !== undefined && one.turnId === turn_id);
  if (reply && message.role === "agent" && !isRunning(reply)) {
    // The device has put other words in the place of an answer. Its steps have changed as well.
    if (reply.content !== message.content) void chatFlows.loadIncrementalHistory(sessionId);
    return;
  }
  if (message.role === "agent" && turn_id !== undefined && lookupRetractedTurn(turn_id) === sessionId)
    return loadWholePage(sessionId);
  // Only the history knows whose answer it is, and whether it stands behind what was said here last.
  const isAnyones = message.role === "agent" && message.turnId === undefined;
  const last = shown.findLast((one) => !isUnsent(one));
  const isUnplaced = last !== undefined && placeInHistory(last) === undefined;
  if (isAnyones || isUnplaced) void takeInWithHistory(sessionId, message);
  else takeIn(sessionId, message);
};

function takeIn(convId: string, message: Message): void {
  if (!useChatStore.getState().messagesByConv[convId]) return;
  foldHistory(convId, (messages) => reduce(messages, { source: "delta", messages: [message] }));
}

async function takeInWithHistory(convId: string, message: Message): Promise<void> {
  await chatFlows.loadIncrementalHistory(convId);
  // A load that began since then brings it.
  if (!isLoading("delta", convId) && !isLoading("window", convId)) takeIn(convId, message);
}
