import { type ChatEvent, type ChatFrameType, isSequence, validTime } from "#shared/chat-protocol.ts";
import { attachmentFromWire } from "../timeline/card-from-wire.ts";
import { findRow, rowsOf } from "../timeline/host-rows.ts";
import type { ActivityDelta, LiveBatch, SteerFact } from "../timeline/batches.ts";
import type { AppActivity, Message, MessagePatch } from "../timeline/records.ts";
import { isTerminal, rankOfRow } from "../timeline/status-rank.ts";
import { deviceTime } from "../timeline/turn-clock.ts";
import { todoListOf } from "../timeline/turn-items.ts";
import {
  compactionActivity,
  itemCompletedPatch,
  itemStartedActivity,
  subagentFrameActivity,
  todoFrame,
  toolStartActivity,
} from "./live-frames.ts";
import { turnEnd, turnFailure } from "./live-frames-endings.ts";
import { approvalFrameBatch, clarifyFrameBatch } from "./live-frames-questions.ts";
import { toolEnd } from "./live-frames-tool-end.ts";
import { replyCardsFrom } from "./reply-cards.ts";
import { liveSteerFact } from "./steer-facts.ts";
import { compactionStatus, validItemId, validItemIndex } from "./wire-items.ts";

export type FrameClock = {
  /** This computer's time. */
  now: number;
  /** The frame comes again after a resume: its time says nothing of the device's clock now. */
  replayed?: boolean;
};

/** A frame with what its reading needs to know. */
export type Told = {
  data: Record<string, unknown>;
  host: Message;
  turnId: string | undefined;
  at: number;
  /** Whether the device said when, or this computer reckons it. */
  atSource: "server" | "estimated";
  /** The frame's fan-out number, when it has one. */
  reach: { lastFanoutSeq?: number };
};
export type Change = Omit<LiveBatch, "source" | "host">;

/**
 * What one frame of a turn changes in the reply that hosts the turn; undefined when it changes nothing there.
 * Increments (`liveDelta`) may be collected and reduced together, but before any other frame of their turn.
 */
export function liveBatch(frame: ChatEvent, host: Message, clock: FrameClock): LiveBatch | undefined {
  const source = clock.replayed ? "resume" : "live";
  const delta = liveDelta(frame);
  if (delta) return { source, host: { id: host.id, create: host }, deltas: [delta] };

  const seq = isSequence(frame.fanout_seq) ? frame.fanout_seq : undefined;
  if (seq !== undefined && seq <= (host.followedUpTo ?? -1)) return undefined;
  const told: Told = {
    data: frame.data,
    host,
    turnId: frame.turn_id || undefined,
    at: validTime(frame.ts) ? frame.ts : deviceTime(host, clock.now),
    atSource: validTime(frame.ts) ? "server" : "estimated",
    reach: seq === undefined ? {} : { lastFanoutSeq: seq },
  };
  const change = changes[frame.type]?.(told);
  if (!change) return undefined;
  const showsClock = !clock.replayed && validTime(frame.ts) && host.turnClockOffsetMs === undefined;
  const turn: MessagePatch = {
    ...(seq !== undefined && { lastFanoutSeq: seq, followedUpTo: seq }),
    ...(showsClock && { turnClockOffsetMs: told.at - clock.now }),
    ...change.turn,
  };
  return { source, host: { id: host.id, create: host }, ...change, turn };
}

/** A streamed increment; undefined for every other frame. */
export function liveDelta({ type, turn_id, ts, fanout_seq, data }: ChatEvent): ActivityDelta | undefined {
  if ((type !== "text.delta" && type !== "reasoning.delta") || typeof data["text"] !== "string") return undefined;
  return {
    kind: type === "text.delta" ? "text" : "thinking",
    text: data["text"],
    ...(turn_id && { turnId: turn_id }),
    ...(validItemId(data["item_id"]) && { itemId: data["item_id"] }),
    ...(validItemIndex(data["index"]) && { index: data["index"] }),
    ...(validTime(ts) && { startedAt: ts }),
    ...(isSequence(fanout_seq) && { lastFanoutSeq: fanout_seq }),
  };
}

const changes: Partial<Record<ChatFrameType, (told: Told) => Change | undefined>> = {
  "turn.start": ({ host, turnId, at }) =>
    isTerminal(host) ? undefined : { turn: { ...(turnId && { turnId }), ...thinks(host), turnStartedAt: at } },
  "typing.start": ({ host }) => (isTerminal(host) ? undefined : { turn: thinks(host) }),
  "item.started": ({ data, turnId, at, reach }) =>
    validItemId(data["item_id"])
      ? { turn: { willRetry: undefined }, started: { ...itemStartedActivity(data, turnId, at), ...reach } }
      : undefined,
  "item.completed": ({ data, turnId, at, reach }) =>
    validItemId(data["item_id"])
      ? {
          completed: {
            startRow: itemStartedActivity(data, turnId, at),
            patch: { ...itemCompletedPatch(data, at), ...reach },
          },
        }
      : undefined,
  "text.reset": ({ reach }) => ({ withdrawText: reach }),
  "tool.start": ({ data, turnId, at, reach }) => row(toolStartActivity(data, turnId, at), reach),
  "tool.end": toolEnd,
  "todo.update": ({ data, turnId, reach }) => {
    const todo = todoFrame(data, turnId);
    if (!todo) return undefined;
    return "identified" in todo ? row(todo.identified, reach) : { turn: { todoList: todoListOf(todo.legacyItems) } };
  },
  "delegation.status": ({ data, turnId, reach }) => row(subagentFrameActivity(data, turnId), reach),
  "context.compaction": compaction,
  approval: ({ data, host, reach }) => approvalFrameBatch(data, host, replayTarget(host, reach)),
  clarify: ({ data, host, reach }) => clarifyFrameBatch(data, host, replayTarget(host, reach)),
  attachment: ({ data, host, turnId }) => {
    const attachment = attachmentFromWire(data);
    if (!attachment) return undefined;
    const isTryingAgain = attachment.payload["will_retry"] === true && !isTerminal(host);
    return {
      attachmentUpserts: [{ attachment, hostId: host.id, ...(turnId && { turnId }) }],
      ...(isTryingAgain && { turn: { willRetry: true } }),
    };
  },
  "reply.cards": ({ data }) => ({ turn: replyCardsFrom(data) }),
  "steer.admitted": (told) => steer(told, "admitted"),
  "steer.applied": (told) => steer(told, "applied"),
  "steer.dropped": (told) => steer(told, "dropped"),
  "turn.end": turnEnd,
  error: turnFailure,
};

/** A reply that already shows work doesn't go back to thinking. */
const thinks = (host: Message): MessagePatch => (host.agentStatus === "streaming" ? {} : { agentStatus: "thinking" });

const row = (made: AppActivity | undefined, reach: Told["reach"]): Change | undefined =>
  made && { items: [{ ...made, ...reach }] };

/** The question that a replayed frame asks again, as the device named it when the turn was resumed. */
function replayTarget({ resumeQuestionTarget: target }: Message, { lastFanoutSeq }: Told["reach"]): string | undefined {
  const isReplayed = target && lastFanoutSeq !== undefined && lastFanoutSeq <= target.untilFanoutSeq;
  return isReplayed ? target.questionItemId : undefined;
}

function steer({ data, turnId, reach }: Told, phase: SteerFact["phase"]): Change | undefined {
  const fact = liveSteerFact(turnId, phase, data);
  return fact && { steer: { ...fact, ...reach } };
}

/** A compaction that has ended keeps its result, whatever comes late. */
function compaction({ data, host, turnId, at, reach }: Told): Change | undefined {
  const told = compactionStatus(data["state"]);
  if (!told || (told === "running" && isTerminal(host))) return undefined;
  const rows = rowsOf(host);
  const found = rows[findRow(rows, compactionActivity(data, told, undefined, at, turnId))];
  const previous = found?.kind === "context_compaction" ? found : undefined;
  const status = previous && rankOfRow(previous) > 1 ? previous.status : told;
  return {
    ...row(compactionActivity(data, status, previous, at, turnId), reach),
    ...(status === "running" && { turn: thinks(host) }),
  };
}
