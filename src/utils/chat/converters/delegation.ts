import { boundedId } from "#shared/chat-protocol.ts";
import {
  count,
  finite,
  from,
  list,
  mapped,
  optional,
  or,
  type ReadBy,
  type Reader,
  record,
  shownText,
  text,
} from "#shared/readers.ts";

/** What agents hand on to sub-agents, as the device tells of it. */
export const MAX_DELEGATION_TASKS = 32;

const taskIndex = mapped(count, (index) => (index < MAX_DELEGATION_TASKS ? index : undefined));
const notNegative = mapped(finite, (value) => (value >= 0 ? value : undefined));
/** Free text of an agent is cut rather than lost. */
const prose = shownText(4000, Infinity);

const ENDED: ReadonlySet<string> = new Set([
  "completed",
  "done",
  "success",
  "failed",
  "error",
  "timeout",
  "interrupted",
  "cancelled",
  "aborted",
]);

export function isDelegationTaskTerminal(status: string | undefined): boolean {
  return status !== undefined && ENDED.has(status);
}

/** One "delegation.status": the state of one task of a batch. */
export const delegationStatus = record({
  sessionId: from("session_id", boundedId),
  turnId: optional(text(160), "turn_id"),
  kind: optional(text(40)),
  taskCount: from("task_count", or(count, 0)),
  taskIndex: from("task_index", taskIndex),
  subagentId: optional(text(160), "subagent_id"),
  childSessionId: optional(boundedId, "child_session_id"),
  goal: optional(prose),
  status: optional(text(40)),
  tool: optional(text(120)),
  preview: optional(prose),
  toolCount: optional(notNegative, "tool_count"),
  durationSeconds: optional(notNegative, "duration_seconds"),
});

/** One row of the device's list of batches. */
export const delegationEntry = record({
  delegationId: from("delegation_id", text(160)),
  sessionId: from("session_id", boundedId),
  turnId: optional(text(160), "turn_id"),
  kind: optional(text(40)),
  taskCount: from("task_count", or(count, 0)),
  updatedAt: optional(notNegative, "updated_at"),
  tasks: or(
    list(
      record({ taskIndex: from("task_index", taskIndex), goal: optional(prose), status: optional(text(40)) }),
      MAX_DELEGATION_TASKS,
    ),
    [],
  ),
});
export type DelegationEntry = ReadBy<typeof delegationEntry>;

/** A task as a poll reports it. */
export const polledTask = record({ index: taskIndex, status: text(40) });

const summaryTask = record({
  taskIndex: from("task_index", taskIndex),
  goal: optional(prose),
  status: optional(text(40)),
  durationSeconds: optional(notNegative, "duration_seconds"),
  childSessionId: optional(boundedId, "child_session_id"),
});
const firstTasks: Reader<ReadBy<typeof summaryTask>[]> = (value) =>
  list(summaryTask)(Array.isArray(value) ? value.slice(0, MAX_DELEGATION_TASKS) : []);

/** The summary of an ended batch that a stored message carries. */
export const delegationSummaryFromWire = mapped(
  record({
    delegationId: optional(text(160), "delegation_id"),
    kind: optional(text(40)),
    taskCount: from("task_count", or(count, 0)),
    status: optional(text(40)),
    durationSeconds: optional(notNegative, "duration_seconds"),
    tasks: or(firstTasks, []),
  }),
  (summary) => ({ ...summary, taskCount: Math.max(summary.taskCount, summary.tasks.length) }),
);
export type DelegationSummary = ReadBy<typeof delegationSummaryFromWire>;
