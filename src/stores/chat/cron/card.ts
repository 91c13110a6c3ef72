import { dictionary, oneOf } from "#shared/readers.ts";
import { t } from "#src/i18n/chat.ts";
import {
  createCronJobsClient,
  type NewJob,
  serializeCronDeliver,
} from "#src/services/local-server/domains/cron-jobs.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { changeTask, createTask, isAsWanted, isMissingJob, removeTask } from "#src/services/schedules/task-changes.ts";
import type { CronTask } from "#src/utils/chat-text/cron-proposals.ts";
import { isJobActive, type OrvellJob } from "#src/utils/schedule/job.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { getCurrentLocalServerClient } from "../../connection/index.ts";
import { plannedTask } from "../../destination-guides/index.ts";
import { useChatStore } from "../store.ts";
import type { Message } from "../timeline/records.ts";
import { agentIdForConversation, messagePatch } from "../turns.ts";

type Answer = "confirmed" | "cancelled";

/** By turn: what the user has answered to its proposal. The stored history has no word of it. */
const KEY = STORAGE_KEYS.cronAnswers;
const MOST_REMEMBERED = 500;
const stored = dictionary(oneOf("confirmed", "cancelled"));
const readAnswers = () => stored(storage.getObject(KEY)) ?? {};
const placeOf = (convId: string, { turnId, id }: Pick<Message, "turnId" | "id">, nth: number) =>
  [convId, turnId ?? id, ...(nth > 0 ? [nth] : [])].join(" ");

/** What the user has said to a task of the reply; `nth` is its place among several. */
export function cronAnswerOf(convId: string, message: Message, nth = 0): Answer | undefined {
  const status = nth === 0 ? message.cronTask?.["status"] : undefined;
  if (status === "confirmed" || status === "cancelled") return status;
  return readAnswers()[placeOf(convId, message, nth)];
}

function remember(convId: string, message: Message | undefined, nth: number, answer: Answer): void {
  if (!message) return;
  const all = Object.entries({ ...readAnswers(), [placeOf(convId, message, nth)]: answer });
  storage.keep(KEY, Object.fromEntries(all.slice(-MOST_REMEMBERED)));
}

/** The user's answer to the card of a scheduled task. Fails when the device didn't do it; the card then stays open. */
export async function respondCronAction(
  convId: string,
  messageId: string,
  card: NonNullable<Message["cronTask"]>,
  choice: string,
  nth = 0,
): Promise<void> {
  const message = useChatStore.getState().messagesByConv[convId]?.find(({ id }) => id === messageId);
  if (choice !== "cancel") await carryOut(convId, card as CronTask, message?.createdAt);
  else if (card["mode"] !== "edit" && card["mode"] !== "delete")
    (await plannedTask()).clearScheduledShortcutIntent(convId);
  const status = choice === "cancel" ? "cancelled" : "confirmed";
  remember(convId, message, nth, status);
  useChatStore.setState((state) =>
    messagePatch(
      state,
      convId,
      ({ id }) => id === messageId,
      // The message is there for one card only; the others are drawn anew by it.
      (shown) => (nth === 0 ? { ...shown, cronTask: { ...card, status } } : { ...shown }),
    ),
  );
}

/** What the device gets of a proposal. The card shows these words and no others. */
export const wantedTask = ({ name, deliver, cronExpr, scheduleRaw, schedule, prompt, action }: CronTask) => ({
  name,
  schedule: cronExpr || scheduleRaw || schedule || "",
  prompt: prompt || action || "",
  deliver: deliver ? serializeCronDeliver(deliver) : "",
});

/** Of a change: what the proposal leaves out stays as it is. */
const saidOf = (task: CronTask) =>
  Object.fromEntries(Object.entries(wantedTask(task)).filter(([, text]) => text !== ""));

/** Whether a task was made from the proposal. One that was made before it, and runs no more, is another. */
const isMadeFrom =
  (convId: string, task: CronTask, proposedAt: string | undefined) =>
  (job: OrvellJob): boolean => {
    const { deliver: _deliver, ...wanted } = wantedTask(task);
    const made = Date.parse(job.created_at ?? "") - Date.parse(proposedAt ?? "");
    return job.origin?.chat_id === convId && isAsWanted(job, wanted) && (made >= -60_000 || isJobActive(job));
  };

/** Whether the device has done already what the card proposes: from another window, or before an answer got lost. */
export async function isCronActionDone(
  client: LocalServerClient,
  convId: string,
  task: CronTask,
  proposedAt: string | undefined,
): Promise<boolean> {
  const agentId = agentIdForConversation(convId);
  if (!agentId) return false;
  const jobs = createCronJobsClient(client, agentId);
  if (task.mode === "create") return (await jobs.list(true)).some(isMadeFrom(convId, task, proposedAt));
  try {
    const job = await jobs.get(task.jobId ?? "");
    return task.mode === "edit" && isAsWanted(job, saidOf(task));
  } catch (error) {
    if (task.mode === "delete" && isMissingJob(error)) return true;
    throw error;
  }
}

const modeOf = oneOf("create", "edit", "delete");

async function carryOut(convId: string, task: CronTask, proposedAt: string | undefined): Promise<void> {
  const { deliver, repeat, jobId } = task;
  const mode = modeOf(task.mode ?? "create");
  // What a newer agent wants with a task isn't guessed.
  if (!mode) throw impossible();
  const agentId = agentIdForConversation(convId);
  const client = getCurrentLocalServerClient();
  if (!agentId || !client || (mode !== "delete" && !deliver) || (mode !== "create" && !jobId)) throw impossible();
  const wanted = wantedTask(task);
  if (mode === "create") {
    const origin = { platform: "mor_agent", chat_id: convId, chat_name: "" };
    const request: NewJob = { ...wanted, ...(repeat?.times && { repeat: repeat.times }), origin };
    const pointTo = (await plannedTask()).expectCreatedTask(agentId, convId);
    pointTo(
      await createTask(client, agentId, request, { isMade: isMadeFrom(convId, task, proposedAt), mayExist: true }),
    );
  } else if (mode === "edit") {
    // The device replaces times and count as a pair; what has run already must not run again.
    const known = repeat && (await createCronJobsClient(client, agentId).get(jobId!)).repeat;
    const change = repeat && { repeat: { times: repeat.times, completed: known?.completed ?? repeat.completed } };
    await changeTask(client, agentId, jobId!, { ...saidOf(task), ...change });
  } else await removeTask(client, agentId, jobId!);
}

const impossible = () => new Error(t("chat:card.actionFailed"));
