import { isRecord } from "#shared/readers.ts";
import { createCronJobsClient } from "#src/services/local-server/domains/cron-jobs.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { CameraMonitoringPolicy } from "#src/services/local-server/domains/camera-policies.ts";
import { isUnclear, madeOnce, settled } from "../local-server/settled.ts";
import { isJobOn, type OrvellJob } from "#src/utils/schedule/job.ts";
import { createTask, isMissingJob, removeTask, turnTask } from "../schedules/task-changes.ts";
import { endCameraRecordings } from "./camera-recordings.ts";
import { cameraZoneCalibrationMatches, type ZoneCalibration } from "./camera-zones.ts";

const PASSED_ON = [
  "observation_seconds",
  "enabled",
  "origin_session_id",
  "subject_kind",
  "subject_ref",
  "predicate",
  "zone_id",
  "min_duration_seconds",
  "cooldown_seconds",
  "schedule_ref",
  "critical",
  "retention_days",
] as const;

export type CameraMonitoringChange = Partial<
  Record<(typeof PASSED_ON)[number] | "background_vision_consent", unknown>
> & { zone_calibration?: ZoneCalibration | undefined };

/** What an update sends: the policy as the device has it, with these changes. */
export function cameraMonitoringPolicyInput(
  policy: Partial<CameraMonitoringPolicy>,
  { zone_calibration: zone, ...changes }: CameraMonitoringChange = {},
): Record<string, unknown> {
  const reference = policy["visual_reference_id"];
  return {
    agent_id: policy.agent_id,
    ...(reference ? { visual_reference_id: reference } : {}),
    ...Object.fromEntries(PASSED_ON.map((field) => [field, policy[field]])),
    ...changes,
    ...(zone && {
      zone_calibration: {
        source_revision: zone.source_revision,
        polygon: zone.polygon.map(({ x, y }) => ({ x, y })),
        reference_image: zone.reference_image,
      },
    }),
  };
}

/** What the agent is told each time it looks. */
export const cameraSemanticMonitorPrompt = (policyId: string, isManaged = false): string =>
  isManaged
    ? `Use camera-semantic-evaluation. mode: periodic_observation\npolicy_id: ${policyId}`
    : `Use the camera-semantic-evaluation skill to evaluate only policy ${policyId}. Follow the skill instructions and return [SILENT] when no event is matched.`;

/** Whether a task only looks through a camera. Its words are for the agent's skill, and tell nobody anything. */
export const looksThroughCamera = ({ prompt }: Pick<OrvellJob, "prompt">): boolean =>
  /^Use (?:the )?camera-semantic-evaluation\b/.test(prompt);

/** The tasks that look for a watch, also those that it never heard of because an answer was lost. */
const isTaskOf =
  ({ policy_id: id, schedule_ref: known }: CameraMonitoringPolicy) =>
  ({ id: job, prompt }: OrvellJob): boolean =>
    job === known || [false, true].some((isManaged) => prompt === cameraSemanticMonitorPrompt(id, isManaged));

type Place = { client: LocalServerClient; cameraId: string; onPolicy: (policy: CameraMonitoringPolicy) => void };

/** A job that is gone already needs no more care. */
export const unlessMissing = (error: unknown): void => {
  if (!isMissingJob(error)) throw error;
};

/** Unless the device itself looks from time to time, a task of the agent's does. It stands still until the watch is on. */
async function withTask(
  { client, cameraId, onPolicy }: Place,
  policy: CameraMonitoringPolicy,
  name: string,
): Promise<CameraMonitoringPolicy> {
  if (policy["observation_seconds"]) return policy;
  const { agent_id: agentId, policy_id: id, schedule_ref: known } = policy;
  // Among the schedules it may have been deleted, as any other.
  if (known && (await createCronJobsClient(client, agentId).get(known).catch(unlessMissing))) return policy;
  const chat_id = typeof policy["origin_session_id"] === "string" ? policy["origin_session_id"] : "";
  const job = await createTask(
    client,
    agentId,
    {
      name,
      schedule: "*/5 * * * *",
      prompt: cameraSemanticMonitorPrompt(id),
      deliver: "local",
      origin: { platform: "morvane_agent", chat_id, chat_name: "" },
    },
    { isMade: isTaskOf(policy), mayExist: true },
  );
  try {
    await turnTask(client, agentId, job.id, "pause");
    const input = cameraMonitoringPolicyInput(policy, { schedule_ref: job.id });
    const stored = await settled(
      () => client.updateCameraPolicy(cameraId, id, input),
      async () =>
        (await client.listCameraPolicies(cameraId)).find((one) => one.policy_id === id && one.schedule_ref === job.id),
    );
    onPolicy(stored);
    return stored;
  } catch (error) {
    // Else it would look for ever, for nobody, or stand among the schedules. Only the watch itself knows whether it has it.
    const isOfWatch = async () =>
      (await client.listCameraPolicies(cameraId)).some((one) => one.policy_id === id && one.schedule_ref === job.id);
    const mayBeNeeded = isUnclear(error) && (await isOfWatch().catch(() => true));
    if (!mayBeNeeded) await removeTask(client, agentId, job.id).catch(() => {});
    throw error;
  }
}

/**
 * Turns a watch on or off, with the task that looks for it. What the device answers is shown in any case, so that nobody
 * believes in a watch that isn't there.
 */
export async function switchCameraWatch(
  place: Place,
  shown: CameraMonitoringPolicy,
  { enabled, isAgreed, name }: { enabled: boolean; /** To background vision. */ isAgreed: boolean; name: string },
): Promise<void> {
  const { client, cameraId, onPolicy } = place;
  const policy = enabled ? await withTask(place, shown, name) : shown;
  const update = async (changes: CameraMonitoringChange) => {
    const input = cameraMonitoringPolicyInput(policy, changes);
    const stored = await client.updateCameraPolicy(cameraId, policy.policy_id, input);
    onPolicy(stored);
    return stored;
  };
  const stored = await update({ enabled, ...(isAgreed && { background_vision_consent: true }) });
  if (stored.enabled !== enabled) throw new Error("camera_monitoring_state_unconfirmed");
  if (isAgreed && stored["background_vision_consent"] !== true) {
    await update({ enabled: false });
    throw new Error("camera_monitoring_consent_unconfirmed");
  }
  if (!policy.schedule_ref) return;
  try {
    await turnTask(client, policy.agent_id, policy.schedule_ref, enabled ? "resume" : "pause");
  } catch (error) {
    // Without its task nobody looks.
    if (enabled) await update({ enabled: false });
    else if (isMissingJob(error)) return;
    throw error;
  }
}

/** The device stops it first, then its task goes, and the watch itself last. Each try goes on where the last one ended. */
export async function deleteCameraWatch(
  { client, cameraId, onPolicy }: Place,
  policy: CameraMonitoringPolicy,
  isCurrent: () => boolean,
): Promise<void> {
  if (policy.enabled) {
    const input = cameraMonitoringPolicyInput(policy, { enabled: false });
    const stored = await client.updateCameraPolicy(cameraId, policy.policy_id, input);
    if (!isCurrent()) return;
    if (stored.enabled) throw new Error("camera_monitoring_stop_unconfirmed");
    onPolicy(stored);
  }
  const jobs = createCronJobsClient(client, policy.agent_id);
  // An agent that is gone has no tasks either.
  const all = (await jobs.list(true).catch(unlessMissing)) ?? [];
  for (const { id } of all.filter(isTaskOf(policy))) {
    await jobs.pause(id).catch(unlessMissing);
    await removeTask(client, policy.agent_id, id);
  }
  if (isCurrent()) await client.deleteCameraPolicy(cameraId, policy.policy_id).catch(unlessMissing);
}

/** What a camera is watched for. A watch whose task was paused or deleted among the schedules is off: nobody looks. */
export async function listCameraWatches(
  client: LocalServerClient,
  cameraId: string,
): Promise<CameraMonitoringPolicy[]> {
  const policies = await client.listCameraPolicies(cameraId);
  const byTask = policies.filter((policy) => policy.enabled && policy.schedule_ref && !policy["observation_seconds"]);
  const agents = [...new Set(byTask.map(({ agent_id }) => agent_id))];
  const jobs = await Promise.all(
    agents.map(async (agent) => (await createCronJobsClient(client, agent).list(true).catch(unlessMissing)) ?? []),
  );
  const running = new Set(jobs.flat().flatMap((job) => (isJobOn(job) ? job.id : [])));
  return policies.map((policy) =>
    byTask.includes(policy) && !running.has(policy.schedule_ref ?? "") ? { ...policy, enabled: false } : policy,
  );
}

/** Ends all watches of a camera. Only the user brings one back: that may need their consent. */
export async function endCameraWatches(client: LocalServerClient, cameraId: string): Promise<void> {
  const place = { client, cameraId, onPolicy: () => {} };
  const watches = (await client.listCameraPolicies(cameraId).catch(unlessMissing)) ?? [];
  for (const policy of watches) {
    const { enabled, agent_id: agentId, schedule_ref: task } = policy;
    if (enabled) await switchCameraWatch(place, policy, { enabled: false, isAgreed: false, name: "" });
    // An earlier try may have ended between the two.
    else if (task) await turnTask(client, agentId, task, "pause").catch(unlessMissing);
  }
}

/** What looks through a camera goes before the camera, or it would go on without anybody who could end it. */
export async function removeCamera(client: LocalServerClient, cameraId: string): Promise<void> {
  await endCameraRecordings(client, cameraId);
  const place = { client, cameraId, onPolicy: () => {} };
  const watches = (await client.listCameraPolicies(cameraId).catch(unlessMissing)) ?? [];
  for (const policy of watches) await deleteCameraWatch(place, policy, () => true);
  await client.deleteHardwareCamera(cameraId).catch(unlessMissing);
}

export type NewWatch = {
  agentId: string;
  sessionId: string;
  subject: string;
  retentionDays: number;
  zone: ZoneCalibration | undefined;
};

/** A new watch is off until it is switched on. */
export async function createCameraWatch(
  { client, cameraId, onPolicy }: Place,
  { agentId, sessionId, subject, retentionDays, zone }: NewWatch,
): Promise<CameraMonitoringPolicy> {
  const wished: Partial<CameraMonitoringPolicy> = {
    agent_id: agentId,
    enabled: false,
    origin_session_id: sessionId,
    subject_kind: subject,
    subject_ref: "",
    predicate: "appears",
    zone_id: zone ? "drawn" : "",
    min_duration_seconds: 0,
    cooldown_seconds: 300,
    critical: false,
    retention_days: retentionDays,
  };
  const input = cameraMonitoringPolicyInput(wished, { zone_calibration: zone });
  const made = await madeOnce(
    () => client.createCameraPolicy(cameraId, input),
    () => client.listCameraPolicies(cameraId),
    { idOf: ({ policy_id }) => policy_id, isIt: (one) => one.agent_id === agentId && one["subject_kind"] === subject },
  );
  onPolicy(made);
  if (!cameraZoneCalibrationMatches(zone, made["zone_calibration"]))
    throw new Error("camera_monitoring_zone_unconfirmed");
  return made;
}

/** How far a closer look at something has come. */
export const observationOf = (policy: Record<string, unknown>) => {
  const { observation_seconds: seconds, observation_ended_at: endedAt, observation_end_reason: reason } = policy;
  if (!Number.isSafeInteger(seconds) || (seconds as number) <= 0) return undefined;
  const time = (field: string) => Date.parse(typeof policy[field] === "string" ? policy[field] : "");
  const [start, end] = [time("observation_started_at"), time("observation_deadline")];
  const hasEnded = Boolean(endedAt) || Boolean(reason);
  return { seconds: seconds as number, hasEnded, ...(end > start && { start, end }) };
};

/** What a camera noticed. */
export type CameraSemanticEvent = Record<string, unknown> & { event_id: string; camera_id: string };
export const isCameraEvent = (row: unknown): row is CameraSemanticEvent =>
  isRecord(row) && typeof row["event_id"] === "string" && typeof row["camera_id"] === "string";
