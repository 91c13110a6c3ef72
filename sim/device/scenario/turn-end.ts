import type { HistoryRow, TurnError } from "#shared/chat-history.ts";
import { endBatches } from "./batches.ts";
import { accountFrame, type Beat, changeRow, chatFrame, type Play, type Steer, storeRow, type Turn } from "./turn.ts";

export type EndReason = "stop" | "length" | "interrupt" | "error";

export function* endTurn(turn: Turn, reason: EndReason): Play {
  yield* dropSteers(turn);
  yield* endBatches(turn);
  const data = { reason, final_text: turn.text, session_id: turn.sessionId, agent_id: turn.agentId };
  const end = chatFrame(turn, "turn.end", data);
  closeRows(turn, reason === "interrupt" ? "aborted" : reason === "error" ? "error" : "done");
  yield end;
  yield accountFrame(turn, "turn.end", data);
}

export function* interruptTurn(turn: Turn): Play {
  yield chatFrame(turn, "interrupt");
  yield* endTurn(turn, "interrupt");
}

export function* failTurn(turn: Turn, error: TurnError): Play {
  yield* dropSteers(turn);
  yield* endBatches(turn);
  const data = { ...error, session_id: turn.sessionId, agent_id: turn.agentId };
  const end = chatFrame(turn, "error", data);
  closeRows(turn, "error", { error });
  yield end;
  yield accountFrame(turn, "error", data);
}

/** Everything that still ran ends with its turn. */
function closeRows(turn: Turn, status: string, more: Partial<HistoryRow> = {}): void {
  const at = turn.now();
  turn.storeText();
  for (const row of turn.rows) {
    if (row !== turn.host && (row.status === "streaming" || row.status === "running"))
      changeRow(turn, row, { status: row.kind === "tool" ? "error" : status, finished_at: at });
  }
  changeRow(turn, turn.host, { status, content: turn.text, turn_completed_at: at, ...more });
  turn.waiting = null;
  turn.over = true;
}

/** The user's input for a running turn; the next step takes it up, or it is dropped with the turn's end. */
export function admitSteer(turn: Turn, text: string, clientMsgId: string): { beat: Beat; row: HistoryRow } {
  const steer = { id: `s${turn.counters.row + 1}`, text, clientMsgId };
  const beat = chatFrame(turn, "steer.admitted", steerData(steer));
  const row = storeRow(turn, {
    role: "assistant",
    kind: "steer",
    status: "accepted",
    steer: { ...steerData(steer), phase: "admitted" },
    last_fanout_seq: turn.fanout,
  });
  turn.steers.push({ ...steer, row });
  return { beat, row };
}

export function* applySteers(turn: Turn): Play {
  for (const steer of turn.steers.splice(0)) {
    const index = turn.index++;
    const beat = chatFrame(turn, "steer.applied", { ...steerData(steer), index });
    changeRow(turn, steer.row, { item_index: index, steer: { ...steerData(steer), phase: "applied", index } });
    yield beat;
  }
}

function* dropSteers(turn: Turn): Play {
  for (const steer of turn.steers.splice(0)) {
    const beat = chatFrame(turn, "steer.dropped", steerData(steer));
    changeRow(turn, steer.row, { status: "superseded" });
    yield beat;
  }
}

const steerData = (steer: Omit<Steer, "row">) => ({
  steer_id: steer.id,
  client_msg_id: steer.clientMsgId,
  text: steer.text,
});
