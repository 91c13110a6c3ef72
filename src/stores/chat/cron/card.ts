import { t } from "#src/i18n/chat.ts";
import {
  createCronJobsClient,
  type CronDeliver,
  serializeCronDeliver,
} from "#src/services/local-server/domains/cron-jobs.ts";
import { getCurrentLocalServerClient } from "../../connection/index.ts";
import { useChatStore } from "../store.ts";
import type { Message } from "../timeline/records.ts";
import { agentIdForConversation, messagePatch } from "../turns.ts";

/** A scheduled task that an agent wants to make, change or delete, as the card in its reply shows it. */
export type CronTask = {
  mode?: "create" | "edit" | "delete";
  name: string;
  schedule?: string;
  scheduleRaw?: string;
  cronExpr?: string;
  prompt?: string;
  action?: string;
  deliver?: CronDeliver;
  repeat?: { times: number | null; completed: number };
  jobId?: string;
  status?: "pending" | "confirmed" | "cancelled";
};

/** The user's answer to the card of a scheduled task. Fails when the device didn't do it; the card then stays open. */
export async function respondCronAction(
  convId: string,
  messageId: string,
  card: NonNullable<Message["cronTask"]>,
  choice: string,
): Promise<void> {
  const task = card as CronTask;
  if (choice !== "cancel") await carryOut(convId, task);
  const status = choice === "cancel" ? "cancelled" : "confirmed";
  useChatStore.setState((state) =>
    messagePatch(
      state,
      convId,
      ({ id }) => id === messageId,
      (message) =>
        message.cronTask && message.cronTask["status"] !== status
          ? { ...message, cronTask: { ...message.cronTask, status } }
          : message,
    ),
  );
}

async function carryOut(convId: string, task: CronTask): Promise<void> {
  const { mode = "create", name, deliver, repeat, jobId } = task;
  const agentId = agentIdForConversation(convId);
  const client = getCurrentLocalServerClient();
  if (!agentId || !client) throw impossible();
  const jobs = createCronJobsClient(client, agentId);
  const wanted = () => {
    if (!deliver) throw impossible();
    return {
      name,
      schedule: task.cronExpr || task.scheduleRaw || task.schedule || "",
      prompt: task.prompt || task.action || "",
      deliver: serializeCronDeliver(deliver),
    };
  };
  const known = () => {
    if (!jobId) throw impossible();
    return jobId;
  };
  if (mode === "create") {
    const origin = { platform: "mor_agent", chat_id: convId, chat_name: "" };
    await jobs.create({ ...wanted(), ...(repeat?.times && { repeat: repeat.times }), origin });
  } else if (mode === "edit") {
    const change = { ...wanted() };
    // The device replaces times and count as a pair; what has run already must not run again.
    const completed = repeat ? ((await jobs.get(known())).repeat?.completed ?? repeat.completed) : 0;
    await jobs.update(known(), { ...change, ...(repeat && { repeat: { times: repeat.times, completed } }) });
  } else if (mode === "delete") await jobs.remove(known());
}

const impossible = () => new Error(t("chat:card.actionFailed"));
