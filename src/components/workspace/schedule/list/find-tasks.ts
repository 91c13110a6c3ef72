import type { OrvellJob } from "#src/utils/schedule/job.ts";
import { searchFor } from "#src/utils/search-words.ts";
import { agentOf } from "../use-task-actions.ts";

type Wanted = { query: string; agentId: string; agentName: (id: string) => string };

/** The tasks in which every word stands: in the name, in what is done or in who does it. */
export function findTasks(tasks: readonly OrvellJob[], { query, agentId, agentName }: Wanted): readonly OrvellJob[] {
  if (!query.trim() && !agentId) return tasks;
  const fits = searchFor(query);
  return tasks.filter(
    (job) => (!agentId || agentOf(job) === agentId) && fits(job.name, job.prompt, agentName(agentOf(job))),
  );
}
