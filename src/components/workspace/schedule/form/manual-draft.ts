import { dictionary, flag, list, oneOf, optional, record, text } from "#shared/readers.ts";
import { CLOUD_DEFAULT_MODEL_IDS, isCloudDefaultModelId } from "#src/services/cloud-models/index.ts";
import type { NewJob } from "#src/services/local-server/domains/cron-jobs.ts";
import { plainTyped } from "#src/utils/plain-typed.ts";
import { cronDayField, parseClock } from "#src/utils/schedule/cron-fields.ts";
import {
  deliverStringFromTargets,
  jobSupportsDeliverTargets,
  sameDeliverTargets,
} from "#src/utils/schedule/deliver-targets.ts";
import type { OrvellJob } from "#src/utils/schedule/job.ts";
import { describeExpiryOccurrences, MAX_OCCURRENCES } from "#src/utils/schedule/occurrences.ts";
import {
  buildSchedule,
  dateIn,
  localInstant,
  type TaskDraft,
  taskDraftToUpdate,
  type TaskPatch,
} from "#src/utils/schedule/task-draft.ts";
import { deviceTimezone } from "#src/utils/schedule/zones.ts";

/** Which of the cloud's models does the task, lowest tier first. */
export const TASK_MODEL_IDS = CLOUD_DEFAULT_MODEL_IDS;
export const isTaskModelId = (value: unknown): value is string =>
  typeof value === "string" && isCloudDefaultModelId(value);
/** The highest one does it where nothing else was chosen. */
const USUAL_MODEL = "max";
export const taskModelOf = (value: unknown): string => (isTaskModelId(value) ? value : USUAL_MODEL);

export type ScheduledTaskManualDraft = TaskDraft & {
  agentId: string;
  repeatMode: "forever" | "once" | "limited";
  repeatTimes: string;
  deliverTargets: readonly string[];
  model: string;
};

const words = optional(text());

/** Reads what an earlier page has left of a form. */
export const keptDraft = record({
  name: words,
  agentId: words,
  prompt: optional(text(Infinity)),
  deliverTargets: optional(list(text())),
  model: words,
  sentIn: optional(dictionary(text())),
  plan: optional(
    record({
      scheduleKind: oneOf("daily", "weekly", "monthly", "once"),
      time: text(),
      weekdays: optional(list(text())),
      monthDays: optional(list(text())),
      onceDate: words,
      hasExpiryDate: flag,
      expiryDate: words,
      isEndless: optional(flag),
      repeatMode: oneOf("forever", "once", "limited"),
      repeatTimes: text(),
    }),
  ),
});

/** The plan is one thing. Days that it doesn't need are only proposed, and on another day others are. */
export function draftToKeep(draft: ScheduledTaskManualDraft) {
  const { name, agentId, prompt, deliverTargets, model, ...plan } = draft;
  const { scheduleKind: kind, weekdays, monthDays, onceDate, expiryDate } = plan;
  const days = {
    weekdays: kind === "weekly" ? weekdays : undefined,
    monthDays: kind === "monthly" ? monthDays : undefined,
    onceDate: kind === "once" ? onceDate : undefined,
    expiryDate: plan.hasExpiryDate ? expiryDate : undefined,
  };
  return { name, agentId, prompt, deliverTargets, model, plan: { ...plan, ...days } };
}

export function createScheduledTaskManualDraft(agentId = "", now = new Date()): ScheduledTaskManualDraft {
  return {
    name: "",
    agentId,
    prompt: "",
    scheduleKind: "daily",
    time: "09:00",
    weekdays: ["1"],
    monthDays: ["1"],
    onceDate: dateIn(1, now),
    hasExpiryDate: false,
    expiryDate: dateIn(7, now, deviceTimezone()),
    repeatMode: "forever",
    repeatTimes: "5",
    deliverTargets: [],
    model: USUAL_MODEL,
  };
}

/** Whoever fills in a new task finds today's day chosen, by the device's calendar. */
export function beginningToday(draft: ScheduledTaskManualDraft, now = new Date()): ScheduledTaskManualDraft {
  const today = new Date(dateIn(0, now, deviceTimezone()));
  return { ...draft, weekdays: [String(today.getUTCDay())], monthDays: [String(today.getUTCDate())] };
}

export type DraftField =
  | "name"
  | "agent"
  | "prompt"
  | "time"
  | "weekdays"
  | "monthDays"
  | "onceDate"
  | "oncePast"
  | "expiryDate"
  | "expiryPast"
  | "expiryBeforeFirstRun"
  | "expiryTooMany"
  | "repeatTimes";

/** Names the first field that keeps the draft from being a task. */
export class ScheduledTaskValidationError extends Error {
  override readonly name = "ScheduledTaskValidationError";
  readonly field: DraftField;

  constructor(field: DraftField) {
    super(field);
    this.field = field;
  }
}

const EXPIRY_FIELDS = {
  invalidDate: "expiryDate",
  past: "expiryPast",
  beforeFirstRun: "expiryBeforeFirstRun",
  tooMany: "expiryTooMany",
} as const;

function repeatOf(draft: ScheduledTaskManualDraft, now: Date): number | undefined {
  const clock = parseClock(draft.time);
  if (draft.scheduleKind === "once" || draft.repeatMode === "once") return 1;
  if (draft.hasExpiryDate && clock) {
    const runs = describeExpiryOccurrences(draft, clock, draft.expiryDate, now, deviceTimezone());
    if (runs.kind !== "ok") throw new ScheduledTaskValidationError(EXPIRY_FIELDS[runs.kind]);
    return runs.count;
  }
  if (draft.repeatMode !== "limited") return undefined;
  const times = draft.repeatTimes.trim() ? Number(plainTyped(draft.repeatTimes)) : Number.NaN;
  if (!Number.isInteger(times) || times < 1 || times > MAX_OCCURRENCES)
    throw new ScheduledTaskValidationError("repeatTimes");
  return times;
}

const MIDNIGHT = { hour: 0, minute: 0 };

function wrongFields({ scheduleKind: kind, ...draft }: ScheduledTaskManualDraft): DraftField[] {
  const clock = parseClock(draft.time);
  const isWrong = {
    name: !draft.name.trim(),
    agent: !draft.agentId.trim(),
    prompt: !draft.prompt.trim(),
    time: !clock,
    weekdays: kind === "weekly" && !cronDayField(draft.weekdays, 0, 6),
    monthDays: kind === "monthly" && !cronDayField(draft.monthDays, 1, 31),
    onceDate: kind === "once" && !localInstant(draft.onceDate, clock ?? MIDNIGHT),
  };
  return (Object.keys(isWrong) as (keyof typeof isWrong)[]).filter((field) => isWrong[field]);
}

export function buildManualTaskBase(draft: ScheduledTaskManualDraft, now = new Date()) {
  const [wrong] = wrongFields(draft);
  if (wrong) throw new ScheduledTaskValidationError(wrong);
  const repeat = repeatOf(draft, now);
  return {
    agentId: draft.agentId.trim(),
    request: {
      name: draft.name.trim(),
      prompt: draft.prompt.trim(),
      schedule: buildSchedule(draft),
      ...(repeat !== undefined && { repeat }),
      ...(isTaskModelId(draft.model) && { model: draft.model }),
    },
  };
}

/** All fields that are wrong, in their order, for the form to point at. */
export function validateScheduledTaskManualDraft(draft: ScheduledTaskManualDraft, now = new Date()): DraftField[] {
  const wrong = wrongFields(draft);
  // Without a plan nobody can say how often it runs.
  if (wrong.some((field) => field !== "name" && field !== "agent" && field !== "prompt")) return wrong;
  const isPast = draft.scheduleKind === "once" && Date.parse(buildSchedule(draft)) <= now.getTime();
  if (isPast) return [...wrong, "oncePast"];
  try {
    repeatOf(draft, now);
    return wrong;
  } catch (error) {
    if (error instanceof ScheduledTaskValidationError) return [...wrong, error.field];
    throw error;
  }
}

/** The user, as the ids of the conversations with agents name them. */
export function userIdFromSessionIds(sessionIds: Iterable<string>): string | null {
  for (const id of sessionIds) {
    const [first, user = "", , rest = "", ...more] = id.split(":");
    const isOther = user.startsWith("u64_") || rest === "calendar-reminders" || rest.startsWith("channel-");
    if (first === "morvane" && user && rest && more.length === 0 && !isOther) return user;
  }
  return null;
}

type Origin = { agentId: string; knownSessionIds?: Iterable<string>; iamUserId?: string | undefined };

/** The conversation that the task will report to. Its first run begins it. */
export function resolveManualOriginSessionId({ agentId, knownSessionIds = [], iamUserId }: Origin): string | null {
  const user = userIdFromSessionIds(knownSessionIds) ?? iamUserId?.trim();
  if (!agentId || agentId.includes(":") || !user || user.includes(":")) return null;
  return `morvane:${user}:${agentId}:${crypto.randomUUID()}`;
}

export function buildManualCronOrigin(sessionId: string | null | undefined, agentId: string): NewJob["origin"] | null {
  const parts = sessionId?.split(":") ?? [];
  const isOwn = parts.length === 4 && parts.every(Boolean) && parts[0] === "morvane" && parts[2] === agentId;
  return sessionId && isOwn ? { platform: "morvane_agent", chat_id: sessionId, chat_name: "" } : null;
}

export const MISSING_ORIGIN_SESSION = "MISSING_ORIGIN_SESSION";

type RequestOptions = { now?: Date; originSessionId: string | null; deliverySelectable: boolean };

export function scheduledTaskManualDraftToRequest(
  draft: ScheduledTaskManualDraft,
  { now = new Date(), originSessionId, deliverySelectable }: RequestOptions,
): { agentId: string; request: NewJob } {
  const { agentId, request } = buildManualTaskBase(draft, now);
  const origin = buildManualCronOrigin(originSessionId, agentId);
  if (!origin) throw new Error(MISSING_ORIGIN_SESSION);
  const deliver = deliverySelectable ? deliverStringFromTargets(draft.deliverTargets) : "origin";
  return { agentId, request: { ...request, deliver, origin } };
}

type Edit = {
  job: OrvellJob;
  /** Both absent where the form can't show the schedule. */
  draft?: TaskDraft | undefined;
  baseline?: TaskDraft | undefined;
  deliverTargets?: readonly string[] | undefined;
  baselineDeliverTargets?: readonly string[] | undefined;
  model?: string | undefined;
  now?: Date;
};

/** Only what was changed; nothing for a form that was saved as it was opened. */
export function buildTaskEditPatch(edit: Edit): TaskPatch {
  const { job, draft, baseline, deliverTargets, baselineDeliverTargets, model, now = new Date() } = edit;
  const patch: TaskPatch = draft && baseline ? taskDraftToUpdate(draft, baseline, job, now) : {};
  if (deliverTargets && baselineDeliverTargets && !sameDeliverTargets(deliverTargets, baselineDeliverTargets))
    patch.deliver = deliverStringFromTargets(deliverTargets);
  if (!isTaskModelId(model)) return patch;
  const isChosen = model !== taskModelOf(job.model);
  // With other changes the device also learns the model that the form has shown.
  const isShownOnly = !isTaskModelId(job.model) && Object.keys(patch).length > 0 && jobSupportsDeliverTargets(job);
  return isChosen || isShownOnly ? { ...patch, model } : patch;
}
