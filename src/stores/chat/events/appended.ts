import { toAppMessages } from "../converters/history-messages.ts";
import { isScheduledReport } from "../converters/history-row.ts";
import { chatFlows } from "../flows.ts";
import { useChatStore } from "../store.ts";
import { reduce } from "../timeline/reduce.ts";
import { isRunning } from "../timeline/status-rank.ts";
import { getTurnIdForConv } from "../turns.ts";
import type { Apply } from "./origin.ts";

/** A message that was written without this page. A conversation that isn't loaded gets it with its history. */
export const applyAppendedMessage: Apply = ({ data, turn_id, ts }, { sessionId }) => {
  const shown = useChatStore.getState().messagesByConv[sessionId];
  if (!shown) return;
  const { msg_id: id, kind, role, content, client_msg_id } = data;
  const row = { id, role, content, client_msg_id, turn_id, created_at: ts, ...(kind !== "message" && { kind }) };
  const [message] = toAppMessages([row]);
  if (!message) return;
  // What only says something together with its turn comes from the history.
  if (message.role === "agent" && message.content === "") {
    void chatFlows.loadIncrementalHistory(sessionId);
    return;
  }
  // A report of a scheduled task never stands in the middle of an answer.
  if (isScheduledReport(kind) && getTurnIdForConv(sessionId)) {
    chatFlows.parkCronMessage(sessionId, message);
    return;
  }
  const reply = shown.findLast((one) => one.role === "agent" && one.turnId !== undefined && one.turnId === turn_id);
  if (reply && message.role === "agent" && !isRunning(reply)) {
    // The device has put other words in the place of an answer. Its steps have changed as well.
    if (reply.content !== message.content) void chatFlows.loadIncrementalHistory(sessionId);
    return;
  }
  chatFlows.flushStreamBuffersNow();
  useChatStore.setState(({ messagesByConv }) => ({
    messagesByConv: {
      ...messagesByConv,
      [sessionId]: reduce(messagesByConv[sessionId] ?? [], { source: "delta", messages: [message] }),
    },
  }));
};
