import { CRON_ACTION_FENCE } from "#shared/chat-wire.ts";
import {
  anything,
  count,
  type Reader,
  filledText,
  isRecord,
  nullable,
  oneOf,
  optional,
  plainRecord,
  readJson,
  record,
  text,
} from "#shared/readers.ts";
import type { CronDeliver } from "#src/services/local-server/domains/cron-jobs.ts";
import { fencedBlocks, openBlock } from "./fenced-blocks.ts";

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
  changedFields?: string[];
  previousValues?: Record<string, string>;
};

const MAX_CRON_ACTION_PREVIEW_BYTES = 65_536;
const MOST_CHANGES = 16;

const textOf = (value: unknown): string | undefined => (typeof value === "string" ? value : undefined);

/** Where the results go. Null for anything that names no place. */
export function normalizeDeliver(value: unknown): CronDeliver | null {
  if (!isRecord(value)) return null;
  const mode = oneOf("origin", "new_session", "specified")(value["mode"]);
  if (!mode) return null;
  if (mode !== "specified") {
    const chatName = textOf(value["chat_name"]) ?? textOf(value["chatName"]);
    return { mode, ...(chatName !== undefined && { chatName }) };
  }
  const to = value["send_to"] ?? value["sendTo"];
  if (!isRecord(to)) return null;
  const channel = textOf(to["channel"])?.trim();
  const chatName = (textOf(to["chat_name"]) ?? textOf(to["chatName"]))?.trim();
  if (!channel || !chatName) return null;
  const chatType = textOf(to["chat_type"]) ?? textOf(to["chatType"]) ?? "group";
  return { mode, sendTo: { channel, chatName, chatType } };
}

const preview = record({
  mode: oneOf("create", "edit", "delete"),
  job_id: optional(filledText(512)),
  name: optional(filledText()),
  deliver: optional(anything),
  schedule_human: optional(filledText()),
  schedule: optional(filledText()),
  cronExpr: optional(filledText()),
  prompt: optional(text()),
  repeat: optional(record({ times: nullable(count), completed: optional(count) })),
  changedFields: optional((value: unknown) => (Array.isArray(value) ? (value as unknown[]) : undefined)),
  previousValues: optional(plainRecord),
});

const looksLikeCronExpr = (schedule: string) => /^[\d*,/-]+(?:\s+[\w*,/#-]+){4}$/.test(schedule.trim());

const task: Reader<CronTask> = (value) => {
  const read = preview(value);
  if (!read) return undefined;
  const { mode, job_id: jobId, name, schedule, prompt = "", repeat, changedFields, previousValues } = read;
  const deliver = mode === "delete" ? null : normalizeDeliver(read.deliver);
  if (mode === "delete" ? !jobId : !name || !deliver) return undefined;
  const cronExpr = read.cronExpr ?? (schedule && looksLikeCronExpr(schedule) ? schedule : undefined);
  const texts = Object.entries(previousValues ?? {}).filter(
    (entry): entry is [string, string] => textOf(entry[1]) !== undefined,
  );
  return {
    mode,
    name: name ?? jobId ?? "",
    schedule: read.schedule_human ?? schedule ?? "",
    ...(schedule !== undefined && { scheduleRaw: schedule }),
    ...(cronExpr !== undefined && { cronExpr }),
    prompt,
    action: mode === "delete" ? `Delete ${jobId}` : prompt,
    ...(deliver && { deliver }),
    ...(repeat && { repeat: { times: repeat.times, completed: repeat.completed ?? 0 } }),
    ...(jobId !== undefined && { jobId }),
    status: "pending",
    ...(changedFields && {
      changedFields: changedFields.filter((field) => typeof field === "string").slice(0, MOST_CHANGES),
    }),
    ...(previousValues && { previousValues: Object.fromEntries(texts.slice(0, MOST_CHANGES)) }),
  };
};

/** What an agent proposes to do with a scheduled task. Null when it proposes nothing, or nothing that can be read. */
export function parseCronActionPreview(
  content: string,
): { preBody: string; cronTask: CronTask; postBody: string } | null {
  const [block] = content ? fencedBlocks(content, CRON_ACTION_FENCE) : [];
  if (!block || block.body.length > MAX_CRON_ACTION_PREVIEW_BYTES) return null;
  const cronTask = readJson(block.body, task);
  if (!cronTask) return null;
  return {
    preBody: content.slice(0, block.start).trimEnd(),
    cronTask,
    postBody: content.slice(block.end).trimStart(),
  };
}

/** All that a reply proposes, and whether something of it can't be read. */
export function proposedTasks(content: string): { tasks: CronTask[]; isIncomplete: boolean } {
  const blocks = fencedBlocks(content, CRON_ACTION_FENCE);
  const tasks = blocks.flatMap(({ body }) =>
    body.length > MAX_CRON_ACTION_PREVIEW_BYTES ? [] : (readJson(body, task) ?? []),
  );
  const isOpen = openBlock(content, CRON_ACTION_FENCE, blocks.at(-1)?.end) !== undefined;
  return { tasks, isIncomplete: isOpen || tasks.length < blocks.length };
}

/** The text without such proposals, readable or not. */
export function stripCronActionPreview(content: string): string {
  if (!content.includes(`\`\`\`${CRON_ACTION_FENCE}`)) return content;
  const closed = fencedBlocks(content, CRON_ACTION_FENCE);
  const open = openBlock(content, CRON_ACTION_FENCE, closed.at(-1)?.end);
  const blocks = open ? [...closed, open] : closed;
  const kept = blocks.map(({ start }, at) => content.slice(blocks[at - 1]?.end ?? 0, start).trimEnd());
  return [...kept, content.slice(blocks.at(-1)?.end).trimStart()].filter(Boolean).join("\n\n");
}
