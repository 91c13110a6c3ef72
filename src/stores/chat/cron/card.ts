import { dictionary, oneOf, text } from "#shared/readers.ts";
import { t } from "#src/i18n/chat.ts";
import {
  createCronJobsClient,
  type NewJob,
  serializeCronDeliver,
} from "#src/services/local-server/domains/cron-jobs.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { changeTask, createTask, isAsWanted, isMissingJob, removeTask } from "#src/services/schedules/task-changes.ts";
import type { CronTask } from "#src/utils/chat-text/cron-proposals.ts";
import { isJobActive, type OrvellJob, type RepeatBudget } from "#src/utils/schedule/job.ts";
import type { TaskPatch } from "#src/utils/schedule/task-draft.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { getCurrentLocalServerClient } from "../../connection/index.ts";
import { plannedTask } from "../../destination-guides/index.ts";
import { useChatStore } from "../store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { agentIdForConversation, messagePatch } from "../turns.ts";

type Answer = "confirmed" | "cancelled";

/**
 * By turn: what the user has answered to its proposal, and behind a "confirmed" the task that came of it. The stored
 * history has no word of it.
 */
const KEY = STORAGE_KEYS.cronAnswers;
const MOST_REMEMBERED = 500;
const stored = dictionary(text(1024));
const readAnswers = () => stored(storage.getObject(KEY)) ?? {};
const readAnswer = oneOf("confirmed", "cancelled");
const placeOf = (convId: string, { turnId, id }: Pick<Message, "turnId" | "id">, nth: number) =>
  [convId, turnId ?? id, ...(nth > 0 ? [nth] : [])].join(" ");

/** What the user has said to a task of the reply; `nth` is its place among several. */
export function cronAnswerOf(convId: string, message: Message, nth = 0): Answer | undefined {
  const status = nth === 0 ? message.cronTask?.["status"] : undefined;
  if (status === "confirmed" || status === "cancelled") return status;
  return readAnswer(readAnswers()[placeOf(convId, message, nth)]?.split(" ")[0]);
}

/** The task that the user's yes has made or changed, where this computer knows it. */
export const cronJobOf = (convId: string, message: Message, nth = 0): string | undefined =>
  /^confirmed (.+)$/s.exec(readAnswers()[placeOf(convId, message, nth)] ?? "")?.[1];

function remember(convId: string, message: Message | undefined, nth: number, answer: string): void {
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
  // Another window may have said yes meanwhile. That holds for both, and happens once.
  const isDone = message !== undefined && cronAnswerOf(convId, message, nth) === "confirmed";
  const status: Answer = choice === "cancel" && !isDone ? "cancelled" : "confirmed";
  if (!isDone && status === "confirmed") {
    const jobId = await carryOut(convId, card as CronTask, message?.createdAt);
    remember(convId, message, nth, [status, jobId].join(" "));
  } else if (!isDone) {
    if (card["mode"] !== "edit" && card["mode"] !== "delete")
      (await plannedTask()).clearScheduledShortcutIntent(convId);
    remember(convId, message, nth, status);
  }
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

/**
 * How often the task runs in all once the proposal is agreed to; undefined where it says nothing of that. `job` is the
 * task that it changes. Agents count its runs from now on where they don't know how many it has made.
 */
export function wantedRepeat({ repeat }: CronTask, job?: OrvellJob): RepeatBudget | undefined {
  if (!repeat) return undefined;
  const completed = job?.repeat?.completed ?? repeat.completed;
  // Nobody plans a task that never runs.
  const times = repeat.times || null;
  const isFromNow = times !== null && repeat.completed === 0 && completed >= times;
  return { times: isFromNow ? times + completed : times, completed };
}

/** Of a change: what the proposal leaves out stays as it is. */
function saidOf(task: CronTask, job: OrvellJob | undefined): TaskPatch {
  const repeat = wantedRepeat(task, job);
  const texts = Object.fromEntries(Object.entries(wantedTask(task)).filter(([, text]) => text !== ""));
  return { ...texts, ...(repeat && { repeat }) };
}

/** Whether a task was made from the proposal. One that was made before it, and runs no more, is another. */
const isMadeFrom =
  (convId: string, task: CronTask, proposedAt: string | undefined) =>
  (job: OrvellJob): boolean => {
    const { deliver, ...wanted } = wantedTask(task);
    const { times = null } = wantedRepeat(task) ?? {};
    // What happens once has one run, whether the proposal says so or not.
    const repeat = job.schedule?.kind === "once" && times === null ? undefined : { times, completed: 0 };
    const made = Date.parse(job.created_at ?? "") - Date.parse(proposedAt ?? "");
    return (
      job.origin?.chat_id === convId &&
      isAsWanted(job, { ...wanted, ...(repeat && { repeat }) }) &&
      (made >= -60_000 || (isJobActive(job) && isAsWanted(job, { deliver })))
    );
  };

/**
 * The task for which the device has done already all that the card shows: from another window, or before an answer got
 * lost.
 */
export async function findCronActionDone(
  client: LocalServerClient,
  convId: string,
  task: CronTask,
  proposedAt: string | undefined,
): Promise<string | undefined> {
  const agentId = agentIdForConversation(convId);
  if (!agentId) return undefined;
  const jobs = createCronJobsClient(client, agentId);
  if (task.mode === "create") {
    const isMade = isMadeFrom(convId, task, proposedAt);
    const { deliver } = wantedTask(task);
    return (await jobs.list(true)).find((job) => isMade(job) && isAsWanted(job, { deliver }))?.id;
  }
  try {
    const job = await jobs.get(task.jobId ?? "");
    return task.mode === "edit" && isAsWanted(job, saidOf(task, job)) ? job.id : undefined;
  } catch (error) {
    if (task.mode === "delete" && isMissingJob(error)) return task.jobId;
    throw error;
  }
}

const modeOf = oneOf("create", "edit", "delete");

/** Answers which task it was. */
async function carryOut(convId: string, task: CronTask, proposedAt: string | undefined): Promise<string> {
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
    const isMade = isMadeFrom(convId, task, proposedAt);
    const job = await createTask(client, agentId, request, { isMade, mayExist: true });
    pointTo(job);
    return job.id;
  }
  if (mode === "edit") {
    // The device replaces times and count as a pair; what has run already must not run again.
    const known = repeat && (await createCronJobsClient(client, agentId).get(jobId!));
    await changeTask(client, agentId, jobId!, saidOf(task, known));
  } else await removeTask(client, agentId, jobId!);
  return jobId!;
}

const impossible = () => new Error(t("chat:card.actionFailed"));
