import { plainRecord } from "#shared/readers.ts";
import { activeTurnMeta } from "./history-active-turn.ts";

type Row = Record<string, unknown>;

const rowsOf = (value: unknown): Row[] => (Array.isArray(value) ? value.map((row) => plainRecord(row) ?? {}) : []);
const isUnderWay = ({ status }: Row) => status === "streaming" || status === "running";
const isFinishedReply = ({ role, kind, status }: Row) => role === "assistant" && !kind && status === "done";

/**
 * The rows that an answer has under a name. A device that went down in the middle of a turn keeps its rows as they
 * were, growing or running, for ever. Only the turn in flight has such rows, so all others have ended. Older devices
 * don't say which turn that is.
 */
export function storedRows(answer: Row, name: "messages" | "activities", ownTurnId?: string): Row[] {
  const rows = rowsOf(answer[name]);
  const { active_turn: active } = answer;
  if (active === undefined || !rows.some(isUnderWay)) return rows;
  const inFlight: unknown[] = [activeTurnMeta(active)?.turnId, ownTurnId];
  const replies = name === "messages" ? rows : rowsOf(answer["messages"]);
  const finished = new Set(replies.filter(isFinishedReply).map((row) => row["turn_id"]));
  return rows.map((row) => {
    const turnId = row["turn_id"];
    if (!isUnderWay(row) || inFlight.includes(turnId)) return row;
    return { ...row, status: finished.has(turnId) ? "done" : "aborted" };
  });
}
