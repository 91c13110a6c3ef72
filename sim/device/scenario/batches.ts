import { logLine } from "#shared/delegation-log.ts";
import { accountFrame, changeRow, type Play, type Turn } from "./turn.ts";

export type BatchTask = {
  index: number;
  goal: string;
  status: string;
  subagent_id: string;
  /** What the sub-agent has written so far. */
  log: string;
  duration_seconds?: number;
};

/** Tasks that an agent has handed on together. */
export type Batch = {
  delegation_id: string;
  kind: "delegation" | "agent_call";
  turn_id: string;
  started: number;
  updated_at: number;
  tasks: BatchTask[];
};

export function openBatch(turn: Turn, kind: Batch["kind"], goals: readonly string[]): Batch {
  const delegation_id = `${turn.turnId}-d${turn.index + 1}`;
  const started = turn.now();
  const tasks = goals.map((goal, index) => {
    return { index, goal, status: "running", subagent_id: `${delegation_id}-${index + 1}`, log: "" };
  });
  const batch = { delegation_id, kind, turn_id: turn.turnId, started, updated_at: started, tasks };
  turn.batches.push(batch);
  return batch;
}

/** Ends a task that still runs; the log says how. */
export function endTask(batch: Batch, task: BatchTask, status: string, now: number, summary = ""): void {
  if (task.status !== "running") return;
  task.status = status;
  task.duration_seconds = (now - batch.started) / 1000;
  task.log += logLine(
    "final",
    `status=${status} duration=${task.duration_seconds}s${summary && ` summary: ${summary}`}`,
  );
  batch.updated_at = now;
}

export const tellOfTask = (turn: Turn, { kind, tasks }: Batch, task: BatchTask, more: Record<string, unknown> = {}) =>
  accountFrame(turn, "delegation.status", {
    task_index: task.index,
    task_count: tasks.length,
    subagent_id: task.subagent_id,
    goal: task.goal,
    status: task.status,
    kind,
    ...(task.duration_seconds !== undefined && { duration_seconds: task.duration_seconds }),
    ...more,
  });

/** Calls of other agents have a card of their own, which the agent writes itself. */
export function storeSummary(turn: Turn, { delegation_id, kind, started, updated_at, tasks }: Batch): void {
  if (kind !== "delegation") return;
  changeRow(turn, turn.host, {
    delegation_summary: {
      delegation_id,
      kind,
      task_count: tasks.length,
      status: tasks.every(({ status }) => status === "completed") ? "completed" : "partial",
      duration_seconds: (updated_at - started) / 1000,
      tasks: tasks.map(({ index, goal, status, duration_seconds }) => ({
        task_index: index,
        goal,
        status,
        duration_seconds,
      })),
    },
  });
}

/** Nobody works on for a turn that has ended. */
export function* endBatches(turn: Turn): Play {
  for (const batch of turn.batches) {
    const running = batch.turn_id === turn.turnId ? batch.tasks.filter(({ status }) => status === "running") : [];
    for (const task of running) {
      endTask(batch, task, "interrupted", turn.now());
      yield tellOfTask(turn, batch, task);
    }
    if (running.length > 0) storeSummary(turn, batch);
  }
}
