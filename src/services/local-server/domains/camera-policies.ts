import { anything, filledText, isRecord, openRecord, optional, type ReadBy, text } from "#shared/readers.ts";
import { RECORD_ANSWER } from "../answer-limits.ts";
import { call, domain, path } from "../device-call.ts";
import { unwrapped } from "./hardware-answer.ts";
import { isTrue, rowsOf, words } from "./readers.ts";

const CAMERAS = "/api/v1/hardware-connectors/cameras";
const TIMEOUT_MS = 15_000;
const policy = openRecord({
  policy_id: filledText(256),
  agent_id: words(256),
  enabled: isTrue,
  schedule_ref: optional(text(256)),
});
/** What an agent watches for through a camera. */
export type CameraMonitoringPolicy = ReadBy<typeof policy>;

const one = { timeoutMs: TIMEOUT_MS, maxBytes: RECORD_ANSWER, reads: unwrapped(policy) };
const policiesOf = (cameraId: string) => CAMERAS + path`/${cameraId}/monitoring/policies`;
type Body = Record<string, unknown>;

/** What cameras are watched for, and which of them record. */
export const createCameraPoliciesDomain = domain({
  listCameraPolicies: (cameraId: string) =>
    call("GET", policiesOf(cameraId), {
      timeoutMs: TIMEOUT_MS,
      maxBytes: RECORD_ANSWER,
      reads: unwrapped(rowsOf("policies", policy, 256)),
    }),
  createCameraPolicy: (cameraId: string, body: Body) => call("POST", policiesOf(cameraId), { ...one, body }),
  updateCameraPolicy: (cameraId: string, id: string, body: Body) =>
    call("PUT", policiesOf(cameraId) + path`/${id}`, { ...one, body }),
  deleteCameraPolicy: (cameraId: string, id: string) =>
    call("DELETE", policiesOf(cameraId) + path`/${id}`, { timeoutMs: TIMEOUT_MS }),
  confirmHardwareCameraRecording: (cameraId: string, sessionId: string) =>
    call("POST", CAMERAS + path`/${cameraId}/recording/confirm`, {
      timeoutMs: TIMEOUT_MS,
      body: { session_id: sessionId },
    }),
  /** As the device tells it: whoever shows it checks it. */
  listActiveCameraRecordings: () =>
    call("GET", `${CAMERAS}/recordings/active`, {
      timeoutMs: 10_000,
      maxBytes: RECORD_ANSWER,
      reads: unwrapped((answer) => ({ snapshot: isRecord(answer) ? answer["recordings"] : anything(answer) })),
    }),
});
