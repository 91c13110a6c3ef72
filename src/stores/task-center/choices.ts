import type { CenterTab, CenterTask } from "./records.ts";

export const RAIL_STATUS_RANK: Partial<Record<CenterTask["status"], number>> = { running: 0, queued: 1, paused: 2 };

export type RailSelection = { tasks: CenterTask[]; overflowCount: number; overflowTab?: CenterTab };

/** Their order never follows their progress: rows would swap places while one looks at them. */
function compareRailTasks(a: CenterTask, b: CenterTask): number {
  const rank = (RAIL_STATUS_RANK[a.status] ?? 9) - (RAIL_STATUS_RANK[b.status] ?? 9);
  const age = (Number.isFinite(b.createdAt) ? b.createdAt : 0) - (Number.isFinite(a.createdAt) ? a.createdAt : 0);
  return rank || age || (a.id < b.id ? -1 : Number(a.id > b.id));
}

/** What is under way, the most active first, in one pass over a history that can be long. */
export function selectRecentRailTasks(
  tasks: readonly CenterTask[],
  backgroundTasks: readonly CenterTask[],
  limit = 3,
): RailSelection {
  const keep = Number.isFinite(limit) ? Math.max(0, Math.floor(limit)) : 3;
  const first: CenterTask[] = [];
  let underWay = 0;
  for (const list of [tasks, backgroundTasks])
    for (const task of list) {
      if (RAIL_STATUS_RANK[task.status] === undefined) continue;
      underWay++;
      let place = first.length;
      while (place > 0 && compareRailTasks(task, first[place - 1]!) < 0) place--;
      if (place > keep) continue;
      first.splice(place, 0, task);
      if (first.length > keep + 1) first.pop();
    }
  const shown = first.slice(0, keep);
  const overflowCount = underWay - shown.length;
  const next = first[keep];
  return { tasks: shown, overflowCount, ...(overflowCount > 0 && next && { overflowTab: next.type }) };
}

/** The ended ones; those that failed are the only record of what is missing. */
export function selectClearableTasks(tasks: readonly CenterTask[], mode: "completed" | "failed"): CenterTask[] {
  const wanted = mode === "completed" ? ["completed", "cancelled"] : ["failed", "partial_failed"];
  return tasks.filter(({ status }) => wanted.includes(status));
}

export const canPauseTask = ({ status, autoRetry, albumAttaching, ofImport, ofPage }: CenterTask): boolean =>
  !albumAttaching && !ofImport && !ofPage && (status === "running" || status === "queued" || autoRetry !== undefined);
