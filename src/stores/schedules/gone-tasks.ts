import { list, readJson, text } from "#shared/readers.ts";
import { createCronJobsClient } from "#src/services/local-server/domains/cron-jobs.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { isMissingJob } from "#src/services/schedules/task-changes.ts";
import { type OrvellJob, orvellJobScopedKey } from "#src/utils/schedule/job.ts";
import { taskOfForm } from "../chat/drafts/form-names.ts";
import { useDraftStore } from "../chat/drafts/index.ts";
import { takeFormAlong } from "../chat/sessions/deletion.ts";

/**
 * The device has listed its tasks. What was left in the form of one that it doesn't have any more would be where no page
 * leads, so it goes to the task's agent.
 */
export async function noticeGoneTasks(
  client: LocalServerClient,
  listed: readonly OrvellJob[],
  isOver: () => boolean,
): Promise<void> {
  const there = new Set(listed.map(orvellJobScopedKey));
  for (const form of Object.keys(useDraftStore.getState().draftsByConv)) {
    const key = taskOfForm(form);
    const [agentId, id] = (key !== undefined && !there.has(key) && readJson(key, list(text()))) || [];
    if (agentId === undefined || id === undefined) continue;
    const isGone = await createCronJobsClient(client, agentId)
      .get(id)
      .then(() => false, isMissingJob);
    if (isOver()) return;
    if (isGone) takeFormAlong(form, agentId);
  }
}
