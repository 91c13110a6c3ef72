import { count, isRecord, list, listOrNull, optional, or, record, text, type ReadBy } from "#shared/readers.ts";
import { call, run } from "#src/services/local-server/device-call.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { addressOf, ask } from "./ask.ts";

const words = or(text(10_000), "");

const taskRun = record({ at: words, status: words, error: words, attempts: or(count, 1) });
export type TaskRun = ReadBy<typeof taskRun>;
const activeRun = record({ started_at: words, triggered_at: words, phase: words });
export type ActiveRun = ReadBy<typeof activeRun>;

const task = record({
  spec_id: words,
  name: words,
  /** "app": the device calls the app itself. Else an agent does the work. */
  executor: words,
  trigger: words,
  schedule: words,
  timezone: words,
  next_run_at: words,
  event: words,
  event_path: words,
  last_run_at: words,
  last_result: words,
  last_error: words,
  recent_runs: or(list(taskRun, 500), []),
  active_run: optional(activeRun),
});
export type AppTask = ReadBy<typeof task>;

/** What an app does by itself. Other data is no board. */
export const taskBoard = (value: unknown): AppTask[] | undefined =>
  isRecord(value) ? listOrNull(task, 1000)(value["tasks"]) : undefined;

export const fetchAppTasks = (client: LocalServerClient, app: string): Promise<AppTask[]> =>
  ask(client, addressOf(app, "/tasks"), taskBoard);

/** Tells the board as it is and after each change. Settles when the device stops telling; how it ended is its failure. */
export const followAppTasks = (
  client: LocalServerClient,
  app: string,
  onBoard: (tasks: AppTask[]) => void,
  signal: AbortSignal,
): Promise<void> =>
  run(
    client,
    call("GET", addressOf(app, "/tasks/events"), {
      events: {
        signal,
        // A frame without a name is a board, too.
        hasNamelessFrames: true,
        onEvent: (event, data) => {
          const board = event === "tasks" || event === "message" ? taskBoard(data) : undefined;
          if (board && !signal.aborted) onBoard(board);
        },
      },
    }),
  );
