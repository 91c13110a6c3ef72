import type { OrvellJob } from "#src/utils/schedule/job.ts";
import { agentOf } from "../use-task-actions.ts";

type Wanted = { query: string; agentId: string; agentName: (id: string) => string };

/** The tasks in which every word stands: in the name, in what is done or in who does it. */
export function findTasks(tasks: readonly OrvellJob[], { query, agentId, agentName }: Wanted): readonly OrvellJob[] {
  const words = query.toLocaleLowerCase().split(/\s+/).filter(Boolean);
  if (!words.length && !agentId) return tasks;
  return tasks.filter((job) => {
    if (agentId && agentOf(job) !== agentId) return false;
    const text = `${job.name} ${job.prompt} ${agentName(agentOf(job))}`.toLocaleLowerCase();
    return words.every((word) => text.includes(word));
  });
}
