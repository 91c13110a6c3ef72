import { oneOf, openRecord, record, type ReadBy } from "#shared/readers.ts";
import { RECORD_ANSWER } from "../answer-limits.ts";
import type { LocalServerCore } from "../core.ts";
import { call, type CallLimits, domain, path, run } from "../device-call.ts";
import {
  cameraFilmPath,
  cameraRecordingHistoryPath,
  parseCameraRecordingHistory,
  preparationOf,
  type RecordingHistoryQuery,
  type RecordingOrigin,
  requirePrepared,
} from "./camera-recordings.ts";
import { unwrapped } from "./hardware-answer.ts";
import { isTrue, rowsOf } from "./readers.ts";

const open = openRecord({});
const one = { maxBytes: RECORD_ANSWER, reads: unwrapped(open) };
const cameraPath = (id: string) => path`/api/v1/hardware-connectors/cameras/${id}`;

const runtime = openRecord({
  live: isTrue,
  recording: isTrue,
  monitoring: isTrue,
  recording_retention: isTrue,
  recording_tolv_output: isTrue,
  monitoring_visual_consent: isTrue,
});
export type CameraRuntimeCapabilities = ReadBy<typeof runtime>;

const agentAccess = record({
  level: oneOf("off", "read", "write"),
  /** The running agent goes on as before until it starts anew. */
  persisted_but_running_instance_unchanged: isTrue,
});

const calls = domain({
  getHardwareCameraRuntimeCapabilities: (limits: CallLimits = {}) =>
    call("GET", "/api/v1/hardware-connectors/cameras/capabilities", {
      ...limits,
      reads: unwrapped((answer) => runtime(answer ?? {})),
    }),
  /** Whether an agent may look through the cameras of the home. */
  setHardwareCameraAgentAccess: (agentId: string, level: "off" | "read", limits: CallLimits = {}) =>
    call("PUT", path`/api/v1/hardware-connectors/cameras/agents/${agentId}/access`, {
      ...limits,
      body: { level },
      reads: unwrapped(agentAccess),
    }),
  stopHardwareCameraRecording: (id: string, sessionId: string, limits: CallLimits = {}) =>
    call("POST", `${cameraPath(id)}/recording/stop`, { ...one, ...limits, body: { session_id: sessionId } }),
  listHardwareCameraSemanticEvents: (id: string, { eventId, ...limits }: CallLimits & { eventId?: string } = {}) => {
    const asked = eventId ? path`event_id=${eventId}` : "limit=50";
    const reads = unwrapped(rowsOf("events", open, 1000));
    return call("GET", `${cameraPath(id)}/monitoring/events?${asked}`, { ...one, ...limits, reads });
  },
  /** Answers what the device has noted, and when. */
  setHardwareCameraEventFeedback: (
    id: string,
    eventId: string,
    feedback: "matches" | "false_alarm",
    limits: CallLimits = {},
  ) =>
    call("PUT", cameraPath(id) + path`/monitoring/events/${eventId}/feedback`, {
      ...one,
      ...limits,
      body: { feedback },
    }),
  listHardwareCameraRecordings: (id: string, { limit, cursor, ...limits }: CallLimits & RecordingHistoryQuery = {}) =>
    call("GET", cameraRecordingHistoryPath(id, { limit, cursor }), {
      ...limits,
      maxBytes: RECORD_ANSWER,
      reads: unwrapped((answer) => parseCameraRecordingHistory(answer, id, limit)),
      unreadable: "camera_recording_history_invalid",
    }),
  deleteHardwareCameraRecording: (id: string, film: string) =>
    call("DELETE", cameraFilmPath(id, film), { timeoutMs: 15_000 }),
});

/** Cameras in the device's network, their recordings and what they noticed. */
export const createCamerasDomain = (core: LocalServerCore) => ({
  ...calls(core),
  prepareHardwareCameraRecording: async (
    id: string,
    { retentionDays, origin, ...limits }: CallLimits & { retentionDays?: number; origin?: RecordingOrigin } = {},
  ) => {
    const asked = preparationOf(retentionDays, origin);
    const prepared = await run(
      core,
      call("POST", `${cameraPath(id)}/recording/prepare`, { ...one, ...limits, body: asked }),
    );
    requirePrepared(prepared, asked);
    return prepared;
  },
});
