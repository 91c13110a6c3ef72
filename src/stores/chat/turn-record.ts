import type { ChatEvent } from "#shared/chat-protocol.ts";
import type { Scope } from "#shared/scope.ts";

/**
 * The message with which this page started a turn. `goesBack` after Stop: should the turn end without an answer, its
 * message belongs in the composer again.
 */
export type TurnOwner = { convId: string; agentId: string; msgId: string; goesBack?: boolean };

/** How the observation of a turn ended. */
export type TurnCloseReason = "completed" | "interrupted" | "error" | "stopped";

/** Who sent a message for a purpose of its own follows that one turn. */
export type TurnObserver = {
  onEvent?: (event: ChatEvent) => void;
  onClosed?: (reason: TurnCloseReason) => void;
  /** Aborting it ends the observation. */
  signal?: AbortSignal;
};

/** How a turn ended, in the words of the device. */
export type EndReason = "stop" | "interrupt" | "error";

/** How far a turn has been told. */
export type TurnFrames = {
  /** The highest numbers of its frames that came so far, and the `seq` that came last. */
  seq: number;
  fanout: number;
  last: number;
};

/** All that this page knows of a turn besides what is drawn of it. */
export type Turn = {
  owner?: TurnOwner;
  observation?: { observer: TurnObserver; close: (reason: TurnCloseReason) => void; listening: Scope };
  /** When it gave its last sign of life, by this computer's clock. */
  heardAt?: number;
  /** Since when it has run at least, by the page's own time: a clock that is set must not make it older. */
  begunAt?: number;
  /** For which silence the device was asked whether it can still run. */
  doubtedAt?: number | undefined;
  frames?: TurnFrames;
  /** The device may not have told all of it. */
  isIncomplete?: true;
  /** Up to which number its frames come again, because the page asked for it. */
  replayedUpTo?: number;
  /** Its frames, where the device numbers nothing, and how many of them have come again since the last opening. */
  unnumbered?: { frames: string[]; again: number };
  /** Stop was pressed. This ends what happens if the device doesn't end the turn. */
  stopping?: Scope;
  /** It has ended here after Stop, although the device never said so. */
  isStopUnheard?: true;
  /** The account's socket has said that it is over; the chat's own should say so, too. */
  check?: ReturnType<typeof setTimeout>;
  /** Until when it counts as ended a moment ago. Late frames don't bring it back. */
  endedUntil?: number;
  /** What the account's socket knew of it when it ended there. */
  endedIn?: { sessionId: string; agentId: string | undefined; reason: EndReason; until: number };
};

const MOST_TURNS = 256;

/** By the turn's id; "pending-" and the id of its message as long as it has none. The newest ones stand last. */
const turns = new Map<string, Turn>();

const NOTHING: Turn = {};
export const turnRecord = (turnId: string | null | undefined): Readonly<Turn> => turns.get(turnId ?? "") ?? NOTHING;
export const turnRecords = (): ReadonlyMap<string, Readonly<Turn>> => turns;

/** Notes something of a turn; undefined takes it back. */
export function noteTurn(turnId: string, facts: { [Fact in keyof Turn]?: Turn[Fact] | undefined }): void {
  if (!turnId) return;
  const turn = { ...turns.get(turnId), ...facts };
  const isEmpty = Object.values(turn).every((fact) => fact === undefined);
  turns.delete(turnId);
  if (!isEmpty) turns.set(turnId, turn as Turn);
  if (turns.size > MOST_TURNS) forget(oldest());
}

/** Of those that are over, if there is one: a turn can wait for its user for days. */
const oldest = () => [...turns].find(([, turn]) => isOver(turn))?.[0] ?? turns.keys().next().value ?? "";
const isOver = ({ owner, observation, stopping, ...turn }: Turn) =>
  !owner && !observation && !stopping && (turn.endedUntil ?? turn.endedIn) !== undefined;

function forget(turnId: string): void {
  const { observation, stopping, check } = turnRecord(turnId);
  turns.delete(turnId);
  clearTimeout(check);
  stopping?.end();
  observation?.close("stopped");
}

/** They stood in a transcript that is gone, or belonged to another account. */
export function forgetTurns(turnIds: readonly string[] = [...turns.keys()]): void {
  for (const turnId of turnIds) forget(turnId);
}
