import { cut } from "#shared/cut.ts";
import {
  finite,
  flag,
  isRecord,
  list,
  mapped,
  oneOf,
  openRecord,
  optional,
  or,
  type Reader,
  type ReadBy,
  record,
  shownText,
  text,
} from "#shared/readers.ts";
import { normalizeDeliverTargets } from "../deliver-targets.ts";

/** What a device tells of the runs of its tasks. */
const MAX_ID_CHARS = 512;
const MAX_NAME_CHARS = 300;
const MAX_SUMMARY_CHARS = 2000;
const MAX_REASON_CHARS = 300;
const MAX_FILE_CHARS = 512;
const MAX_RECEIPTS = 20;
const MAX_ATTACHMENTS = 1000;
const MAX_DOCUMENT_CHARS = 8_000_000;
export const MAX_CURSOR_CHARS = 4096;
export const MAX_ROWS = 50;
const MAX_FACETS = 500;

/** Cut where it is too long. */
const clamped = (cap: number): Reader<string> => or(shownText(cap, MAX_DOCUMENT_CHARS), "");
/** Empty where it is too long, as half an id names nothing. */
const bounded = (cap: number): Reader<string> => or(text(cap), "");
const filled = (cap: number): Reader<string> => mapped(text(cap), (value) => value || undefined);

const targets: Reader<string[]> = (value) => (Array.isArray(value) ? normalizeDeliverTargets(value) : undefined);

const receipt = record({
  target: mapped(text(1024), (target) => target.trim() || undefined),
  status: oneOf("sent", "failed"),
  reason: optional(mapped(text(MAX_DOCUMENT_CHARS), (reason) => cut(reason.trim(), MAX_REASON_CHARS) || undefined)),
});
export type CronDeliveryReceipt = ReadBy<typeof receipt>;

const receipts: Reader<CronDeliveryReceipt[]> = (value) =>
  Array.isArray(value) ? list(receipt)(value.slice(0, MAX_RECEIPTS)) : undefined;

/** A conversation of that agent, or nothing: no other may be opened for one of its runs. */
export function normalizeSessionId(value: unknown, agentId: string): string {
  const parts = (text(MAX_ID_CHARS)(value) ?? "").split(":");
  const isOwn = parts.length === 4 && parts.every(Boolean) && parts[0] === "morvane" && parts[2] === agentId;
  return isOwn ? parts.join(":") : "";
}

const positiveInt: Reader<number | null> = (value) =>
  Number.isSafeInteger(value) && (value as number) > 0 ? (value as number) : null;
const attachmentCount: Reader<number> = (value) =>
  Math.min(Math.max(Math.trunc(finite(value) ?? 0), 0), MAX_ATTACHMENTS);

const STATUS = ["success", "failed", "delivery_failed"] as const;
export type CronRunStatus = (typeof STATUS)[number] | "unknown";
const runStatus: Reader<CronRunStatus> = or(oneOf(...STATUS), "unknown" as const);

const retry = record({
  state: oneOf("running", "done", "stalled"),
  run: optional(filled(MAX_ID_CHARS)),
  requested_at: optional(filled(256)),
});
/** What became of the wish to run a failed task again. */
export type CronRunRetry = ReadBy<typeof retry>;
export const normalizeCronRunRetry = (value: unknown): CronRunRetry | null => retry(value) ?? null;

const card = (agentId: string) =>
  record({
    run_id: bounded(MAX_ID_CHARS),
    session_id: (value) => normalizeSessionId(value, agentId),
    anchor_message_id: positiveInt,
    status: runStatus,
    summary: clamped(MAX_SUMMARY_CHARS),
    attachment_count: attachmentCount,
    deliver_targets: or(targets, []),
    delivery: optional(receipts),
  });
/** The message that brought a run's result into a chat. */
export type CronRunCard = ReadBy<ReturnType<typeof card>>;
export const normalizeCronRunCard = (value: unknown, agentId: string): CronRunCard | null =>
  card(agentId)(value) ?? null;

const output = (agentId: string) =>
  openRecord({
    filename: filled(MAX_FILE_CHARS),
    content: or(text(MAX_DOCUMENT_CHARS), ""),
    created_at: optional(filled(256)),
    card: optional((value) => (value === undefined ? undefined : normalizeCronRunCard(value, agentId))),
    retry: optional((value) => (value === undefined ? undefined : normalizeCronRunRetry(value))),
    retry_of: optional(filled(MAX_FILE_CHARS)),
  });
/** A run of one task, with the document that it left. */
export type CronRunOutput = ReadBy<ReturnType<typeof output>>;
export const cronRunOutputs = (agentId: string): Reader<CronRunOutput[]> => list(output(agentId), 100);

/** Milliseconds since 1970. Devices also write seconds or an ISO text. */
function normalizeTimestamp(value: unknown): number {
  const time = typeof value === "string" ? Date.parse(value) : (finite(value) ?? 0);
  const milliseconds = typeof value === "number" && time < 1e11 ? time * 1000 : time;
  return milliseconds > 0 && milliseconds <= 8.64e15 ? Math.trunc(milliseconds) : 0;
}

const filledId = filled(MAX_ID_CHARS);
const run = mapped(
  record({
    run_id: filledId,
    job_id: filledId,
    job_name: clamped(MAX_NAME_CHARS),
    agent_id: filledId,
    session_id: bounded(MAX_ID_CHARS),
    anchor_message_id: positiveInt,
    status: runStatus,
    finished_at: normalizeTimestamp,
    summary: clamped(MAX_SUMMARY_CHARS),
    attachment_count: attachmentCount,
    output_file: optional(filled(MAX_FILE_CHARS)),
    deliver_targets: optional(targets),
    delivery: optional(receipts),
    retry: optional(retry),
    retry_of: optional(filled(MAX_FILE_CHARS)),
  }),
  (read) => ({ ...read, session_id: normalizeSessionId(read.session_id, read.agent_id) }),
);
/** A run of any task, as the list of all runs has it. */
export type CronRun = ReadBy<typeof run>;

const facet = record({
  agent_id: filledId,
  job_id: filledId,
  name: clamped(MAX_NAME_CHARS),
  count: (value) => Math.max(Math.trunc(finite(value) ?? 0), 0),
  last_finished_at: optional((value) => normalizeTimestamp(value) || undefined),
  deleted: optional(flag),
});
/** A task that has runs, as the device counts them. */
export type CronRunFacet = ReadBy<typeof facet>;

const skipped = record({ agent_id: filledId });
/** An agent whose runs couldn't be read. */
export type SkippedRuns = ReadBy<typeof skipped>;

/** Ids of runs are unique within one agent. */
export const cronRunKey = ({ agent_id, run_id }: Pick<CronRun, "agent_id" | "run_id">): string =>
  `${agent_id}\n${run_id}`;

export type CronRunsPage = {
  runs: CronRun[];
  facets: CronRunFacet[];
  skipped: SkippedRuns[];
  nextCursor: string | null;
};

const firstOf = <T>(value: unknown, most: number, row: Reader<T>): T[] =>
  Array.isArray(value) ? (list(row)(value.slice(0, most)) ?? []) : [];

export function readCronRunsPage(value: unknown): CronRunsPage {
  const page = isRecord(value) ? value : {};
  const runs = new Map<string, CronRun>();
  for (const read of firstOf(page["runs"], MAX_ROWS, run))
    if (!runs.has(cronRunKey(read))) runs.set(cronRunKey(read), read);
  return {
    runs: [...runs.values()],
    facets: firstOf(page["facets"], MAX_FACETS, facet),
    skipped: firstOf(page["skipped"], 100, skipped),
    nextCursor: filled(MAX_CURSOR_CHARS)(page["next_cursor"]) ?? null,
  };
}

/** Which run is meant: by its document, by its card, or by about when it ended. */
export type CronRunLocator = { outputFile?: string; runId?: string; finishedAt?: number };
const LOCATE_TIME_WINDOW_MS = 600_000;

export function findRunOutputForLocator(
  outputs: readonly CronRunOutput[],
  locator: CronRunLocator | null | undefined,
): CronRunOutput | null {
  if (!locator) return null;
  const { outputFile, runId, finishedAt = 0 } = locator;
  const named =
    (outputFile && outputs.find(({ filename }) => filename === outputFile)) ||
    (runId && outputs.find(({ card }) => card?.run_id === runId));
  if (named) return named;
  if (finishedAt <= 0) return null;
  const near = outputs
    .map((one) => ({ one, away: Math.abs(Date.parse(one.created_at ?? "") - finishedAt) }))
    .filter(({ away }) => away <= LOCATE_TIME_WINDOW_MS)
    .toSorted((a, b) => a.away - b.away);
  return near[0]?.one ?? null;
}
