import { taskKey } from "#src/utils/schedule/job.ts";
import { formEntry } from "./own-entry.ts";

/** `agent` is the agent's key, with its device. */
export const agentForm = (what: string, agent: string): string => `${what} of ${agent}`;
export const taskForm = (key: string): string => `task ${key}`;

const inTask = formEntry(taskForm(""));
/** The task whose form has left these words. */
export const taskOfForm = (name: string): string | undefined =>
  name.startsWith(inTask) && !name.includes("\n") ? name.slice(inTask.length) : undefined;

/** Whether the words were left in a form about the agent, or about one of its tasks. */
export function isFormAbout(name: string, agent: string, agentId: string): boolean {
  const tasks = taskKey(agentId, "").slice(0, -2);
  return taskOfForm(name)?.startsWith(tasks) ?? (name.startsWith(formEntry("")) && name.endsWith(agentForm("", agent)));
}
