import { useEffect, useEffectEvent, useState } from "react";
import { type AppTask, fetchAppTasks, followAppTasks } from "#src/services/apps/beside/tasks.ts";
import { httpStatusOf, type LocalServerClient } from "#src/services/local-server/index.ts";
import { pause } from "#src/utils/pause.ts";

const AGAIN_MS = [1000, 2000, 4000, 8000, 15_000];
/** A device without live events is asked instead. */
const LOOK_EVERY_MS = 10_000;
const NO_STREAM: readonly unknown[] = [404, 405];

type Board = {
  tasks: readonly AppTask[] | undefined;
  /** "failed": nothing new comes at the moment. "over": it isn't tried any more. */
  trouble: "failed" | "over" | undefined;
};

/**
 * What the device tells of an app's tasks, as it happens. After a cut the line is opened anew; meanwhile the board is
 * read, so that a line which never comes back leaves no old one standing as if it were true.
 */
async function keepCurrent(
  client: LocalServerClient,
  app: string,
  show: (board: Partial<Board>) => void,
  signal: AbortSignal,
): Promise<void> {
  let hasStream = true;
  for (let failures = 0; !signal.aborted;) {
    if (hasStream) {
      const onBoard = (tasks: AppTask[]) => {
        failures = 0;
        show({ tasks, trouble: undefined });
      };
      const error: unknown = await followAppTasks(client, app, onBoard, signal).then(
        () => undefined,
        (reason: unknown) => reason,
      );
      hasStream = !NO_STREAM.includes(httpStatusOf(error));
      if (signal.aborted) return;
    }
    try {
      const tasks = await fetchAppTasks(client, app);
      if (signal.aborted) return;
      show({ tasks, trouble: undefined });
      // A line that breaks each time before it has told anything is none.
      if (failures >= AGAIN_MS.length) hasStream = false;
      if (!hasStream) {
        failures = 0;
        await pause(LOOK_EVERY_MS);
        continue;
      }
    } catch {
      if (signal.aborted) return;
      show({ trouble: failures >= AGAIN_MS.length ? "over" : "failed" });
    }
    if (failures >= AGAIN_MS.length) return;
    await pause(AGAIN_MS[failures++]!);
  }
}

export function useTaskBoard(client: LocalServerClient, app: string): Board {
  const [board, setBoard] = useState<Board>({ tasks: undefined, trouble: undefined });
  const show = useEffectEvent((change: Partial<Board>) => setBoard((before) => ({ ...before, ...change })));
  useEffect(() => {
    const life = new AbortController();
    void keepCurrent(client, app, (change) => show(change), life.signal);
    return () => life.abort();
  }, [client, app]);
  return board;
}
