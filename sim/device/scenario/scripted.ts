import type { HistoryRow } from "#shared/chat-history.ts";
import type { ChatEvent } from "#shared/chat-protocol.ts";
import { playTurn } from "./play.ts";
import type { Step } from "./steps.ts";
import { openTurn, storeUserMessage, type Turn, type TurnIds } from "./turn.ts";

export type ScriptedTurn = TurnIds & {
  /** When the turn begins; later times follow from the script. */
  at?: number;
  /** What the user answers to approvals and questions, in order; else the first choice that the script offers. */
  answers?: string[];
  plainText?: boolean;
  /** Texts leave in one piece; for turns of which only the rows matter. */
  unwatched?: boolean;
  counters?: Turn["counters"];
  batches?: Turn["batches"];
};

export type SocketFrame = { socket: "chat" | "events"; frame: ChatEvent };

/** The frames of a whole turn, as the chat socket and the account's event socket carry them. */
export function framesOf(steps: Step[], ids: ScriptedTurn): SocketFrame[] {
  const frames: SocketFrame[] = [];
  playAtOnce(steps, ids, (sent) => frames.push(sent));
  return frames;
}

/** The same turn as the device stores it: live frames and these rows must give the same screen. */
export function rowsOf(steps: Step[], ids: ScriptedTurn): HistoryRow[] {
  return playAtOnce(steps, ids, () => {});
}

function playAtOnce(steps: Step[], ids: ScriptedTurn, onFrame: (sent: SocketFrame) => void): HistoryRow[] {
  let time = ids.at ?? Date.UTC(2027, 0, 4, 9);
  const answers = [...(ids.answers ?? [])];
  const turn = openTurn(ids, () => time, ids);
  const play = playTurn(turn, steps);
  let answer: string | undefined;
  for (let next = play.next(); !next.done; next = play.next(answer)) {
    const beat = next.value;
    if ("frame" in beat) onFrame(beat);
    else if ("pause" in beat) time += beat.pause;
    else if ("answer" in beat) {
      answer = answers.shift() ?? beat.choices[0] ?? "";
      storeUserMessage(turn, { text: answer, replyToItemId: turn.waiting?.itemId ?? "" });
    }
  }
  return turn.rows;
}
