import {
  constant,
  filledText,
  finite,
  list,
  nullable,
  optional,
  type ReadBy,
  record,
  wholeList,
} from "#shared/readers.ts";
import { createCronJobsClient } from "#src/services/local-server/domains/cron-jobs.ts";
import { pause } from "#src/utils/pause.ts";
import type { OrvellJob } from "#src/utils/schedule/job.ts";
import { deleteOwnedRecord, readOwnedRecord, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { getCurrentLocalServerClient, makeConnectionGuard } from "../connection/index.ts";
import { readSeen, useShortcutDestinationGuideStore } from "./index.ts";

/*
 * A task that the user wants planned, from the start page's draft on until the rail has pointed to it. The agent may
 * make it by itself or propose it with a card, at once or after some talk.
 */

const KEY = STORAGE_KEYS.workspaceScheduledShortcutIntent;
/** A plan that has come to nothing by then gives way to the next one. */
const SCHEDULED_INTENT_TTL_MS = 2 * 3600_000;
const LOCAL_CLOCK_SKEW_MS = 5 * 60_000;
const MOST_JOBS = 2000;
const ATTEMPTS_AFTER_MS = [0, 750, 2000];

const id = filledText(512);
const intentRecord = record({
  version: constant(2),
  id,
  sessionId: id,
  agentId: id,
  deviceSn: id,
  createdAt: finite,
  /** The agent's tasks before it was asked; null when they couldn't be listed. */
  knownJobIds: nullable(list(id, MOST_JOBS)),
  confirmedJobId: optional(id),
});
type ScheduledShortcutIntent = ReadBy<typeof intentRecord>;

export function readScheduledShortcutIntent(now = Date.now()): ScheduledShortcutIntent | undefined {
  const intent = intentRecord(readOwnedRecord(KEY));
  const age = now - (intent?.createdAt ?? 0);
  if (intent && (intent.confirmedJobId || (age <= SCHEDULED_INTENT_TTL_MS && age >= -LOCAL_CLOCK_SKEW_MS)))
    return intent;
  deleteOwnedRecord(KEY);
  return undefined;
}

/** False while there is another one. */
export function armScheduledShortcutIntent(
  sessionId: string,
  agentId: string,
  deviceSn: string,
  knownJobIds: string[] | null,
  createdAt = Date.now(),
): boolean {
  if (readScheduledShortcutIntent(createdAt)) return false;
  const own = { id: crypto.randomUUID(), sessionId: sessionId.trim(), agentId: agentId.trim() };
  const intent = intentRecord({ version: 2, ...own, deviceSn: deviceSn.trim(), createdAt, knownJobIds });
  return intent !== undefined && writeOwnedRecord(KEY, intent);
}

/** The user doesn't want the task that a chat has proposed. One that exists is no longer a matter of that chat. */
export function clearScheduledShortcutIntent(sessionId: string): void {
  const intent = readScheduledShortcutIntent();
  if (intent?.sessionId === sessionId && !intent.confirmedJobId) deleteOwnedRecord(KEY);
}

/** Where a task was seen: in the answer to its creation, or among all of them. */
type JobReceipt = { intentId: string; deviceSn: string; sessionId: string; source: "create-response" | "list" };

function scheduledShortcutJobMatches(
  intent: ScheduledShortcutIntent,
  job: Pick<OrvellJob, "id" | "origin">,
  agentId: string,
  { intentId, deviceSn, sessionId, source }: JobReceipt,
): boolean {
  const isOwn = agentId === intent.agentId && intentId === intent.id && deviceSn === intent.deviceSn;
  if (!job.id.trim() || !isOwn || sessionId !== intent.sessionId) return false;
  const chat = job.origin?.chat_id ?? "";
  if (source === "create-response") return chat === "" || chat === sessionId;
  return chat === sessionId && intent.knownJobIds?.includes(job.id) === false;
}

/** Whether it is the task that the user has wanted. The rail then points to it. */
export function consumeScheduledShortcutJob(
  job: Pick<OrvellJob, "id" | "origin">,
  agentId: string,
  receipt: JobReceipt,
): boolean {
  const intent = readScheduledShortcutIntent();
  if (!intent || !scheduledShortcutJobMatches(intent, job, agentId, receipt)) return false;
  if (readSeen().schedules) deleteOwnedRecord(KEY);
  else if (!writeOwnedRecord(KEY, { ...intent, confirmedJobId: job.id })) return false;
  restoreConfirmedScheduledGuide();
  return true;
}

/** Before the user lets a task be made that a chat has proposed. The result is told the task. */
export function expectCreatedTask(agentId: string, sessionId: string): (job: OrvellJob) => void {
  const client = getCurrentLocalServerClient();
  const intent = readScheduledShortcutIntent();
  return (job) => {
    if (!client || !intent || getCurrentLocalServerClient() !== client) return;
    const receipt = { intentId: intent.id, deviceSn: client.deviceSn, sessionId, source: "create-response" } as const;
    consumeScheduledShortcutJob(job, agentId, receipt);
  };
}

/** Points to the task as soon as its device's rail is there; it stays known until the user has seen that. */
export function restoreConfirmedScheduledGuide(): void {
  const { guideDeviceSn, requestGuide } = useShortcutDestinationGuideStore.getState();
  const intent = readScheduledShortcutIntent();
  if (!intent?.confirmedJobId || intent.deviceSn !== guideDeviceSn) return;
  if (readSeen().schedules) deleteOwnedRecord(KEY);
  else requestGuide({ destination: "schedules" });
}

type PreparedShortcut = { deviceSn: string; knownJobIds: string[] | null; isCurrent: () => boolean };

/** Before the agent is asked: which tasks it has already. The clocks of device and computer couldn't tell that later. */
export async function prepareScheduledShortcut(agentId: string): Promise<PreparedShortcut | undefined> {
  const client = getCurrentLocalServerClient();
  if (!client || readSeen().schedules || readScheduledShortcutIntent()) return undefined;
  const { deviceSn } = client;
  const isOver = makeConnectionGuard(deviceSn);
  const known = await createCronJobsClient(client, agentId)
    .list(true, { timeoutMs: 2000 })
    .catch(() => undefined);
  const knownJobIds = wholeList(id, MOST_JOBS)(known?.map((job) => job.id)) ?? null;
  return { deviceSn, knownJobIds, isCurrent: () => !isOver() };
}

const underWay = new Set<string>();

/** Looks for the wanted task among the agent's, in a chat or wherever the wish came from. */
export async function reconcilePlannedTask(sessionId?: string): Promise<void> {
  const intent = readScheduledShortcutIntent();
  const client = getCurrentLocalServerClient();
  if (!intent?.knownJobIds || intent.confirmedJobId || (sessionId ?? intent.sessionId) !== intent.sessionId) return;
  if (client?.deviceSn !== intent.deviceSn || underWay.has(intent.id)) return;
  const isOver = makeConnectionGuard(client.deviceSn);
  const jobs = createCronJobsClient(client, intent.agentId);
  const receipt = {
    intentId: intent.id,
    deviceSn: intent.deviceSn,
    sessionId: intent.sessionId,
    source: "list",
  } as const;
  underWay.add(intent.id);
  try {
    for (const ms of ATTEMPTS_AFTER_MS) {
      await pause(ms);
      const now = readScheduledShortcutIntent();
      if (isOver() || now?.id !== intent.id || now.confirmedJobId) return;
      const listed = await jobs.list(true, { timeoutMs: 5000 }).catch(() => []);
      if (isOver() || listed.some((job) => consumeScheduledShortcutJob(job, intent.agentId, receipt))) return;
    }
  } finally {
    underWay.delete(intent.id);
  }
}

/**
 * The user has taken the draft of a task into the composer. The result is told the chat that it was sent in, and sees to
 * it that the rail points to what comes of it.
 */
export async function expectPlannedTask(agentId: string): Promise<(sessionId: string) => void> {
  const prepared = await prepareScheduledShortcut(agentId);
  return (sessionId) => {
    if (!prepared?.isCurrent()) return;
    const { deviceSn, knownJobIds } = prepared;
    if (armScheduledShortcutIntent(sessionId, agentId, deviceSn, knownJobIds)) void reconcilePlannedTask(sessionId);
  };
}
