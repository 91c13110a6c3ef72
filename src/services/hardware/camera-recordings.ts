import { isRecord } from "#shared/readers.ts";
import {
  HardwareCameraRecordingRetentionMismatchError,
  type RecordingOrigin,
} from "#src/services/local-server/domains/camera-recordings.ts";
import type { CameraRuntimeCapabilities } from "#src/services/local-server/domains/cameras.ts";
import { isMissingRouteError, type LocalServerClient } from "#src/services/local-server/index.ts";
import { settledIf } from "../local-server/settled.ts";

const MAX_ACTIVE_CAMERAS = 64;
const SESSION_ID = /^[A-Za-z0-9][A-Za-z0-9_-]{0,63}$/;

export type HardwareCameraRecording = { camera_id: string; session_id: string; state: string; revision: number };

const isName = (value: unknown, most: number): value is string =>
  typeof value === "string" && value !== "" && value.length <= most;

function recordingOf(row: unknown): HardwareCameraRecording | undefined {
  if (!isRecord(row)) return undefined;
  const { camera_id, session_id, state, revision } = row;
  const isSound = isName(camera_id, 256) && isName(session_id, 256) && isName(state, 64);
  return isSound && Number.isSafeInteger(revision) && (revision as number) >= 0
    ? { camera_id, session_id, state, revision: revision as number }
    : undefined;
}

/** What records now. Undefined when that can't be told: a damaged list doesn't say that nothing does. */
export function visibleCameraRecordings(value: unknown): HardwareCameraRecording[] | undefined {
  if (!Array.isArray(value) || value.length > MAX_ACTIVE_CAMERAS) return undefined;
  const rows = value.flatMap((row) => recordingOf(row) ?? []);
  const sessions = new Set(rows.map(({ session_id }) => session_id));
  if (rows.length < value.length || sessions.size < rows.length) return undefined;
  return rows.filter(({ state }) => state !== "stopped" && state !== "awaiting_confirmation");
}

/** Ends one recording, or says that nobody knows whether it has ended. */
export async function stopCameraRecording(
  client: LocalServerClient,
  { camera_id, session_id }: Pick<HardwareCameraRecording, "camera_id" | "session_id">,
): Promise<void> {
  const answer = await client.stopHardwareCameraRecording(camera_id, session_id, { timeoutMs: 15_000 });
  const isSame = answer["camera_id"] === camera_id && answer["session_id"] === session_id;
  if (!isSame || answer["state"] !== "stopped") throw new Error("camera_recording_state_invalid");
}

/** Ends what one camera records, as far as the device can tell. */
export async function endCameraRecordings(client: LocalServerClient, cameraId: string): Promise<void> {
  const ofCamera = async () => {
    const told = await client.listActiveCameraRecordings().catch((error: unknown) => {
      if (!isMissingRouteError(error)) throw error;
    });
    return (visibleCameraRecordings(told?.snapshot) ?? []).filter(({ camera_id }) => camera_id === cameraId);
  };
  const hasEnded = async () => (await ofCamera()).length === 0;
  for (const recording of await ofCamera()) await settledIf(() => stopCameraRecording(client, recording), hasEnded);
}

type Wish = { retentionDays: number; origin: RecordingOrigin | undefined; capabilities: CameraRuntimeCapabilities };

/**
 * Begins to record. What the device prepared otherwise than it was asked to is taken back, and never begins; when even that
 * can't be proven, the failure names the session that still has to be stopped.
 */
export async function beginCameraRecording(
  client: LocalServerClient,
  cameraId: string,
  { retentionDays, origin, capabilities }: Wish,
): Promise<void> {
  if (!capabilities.recording) throw new Error("camera_recording_retention_unavailable");
  if (capabilities.recording_tolv_output && !origin) throw new Error("camera_recording_tolv_required");
  const asked = {
    timeoutMs: 15_000,
    ...(capabilities.recording_retention && { retentionDays }),
    ...(capabilities.recording_tolv_output && origin && { origin }),
  };
  const prepared = await client.prepareHardwareCameraRecording(cameraId, asked).catch(async (error: unknown) => {
    if (error instanceof HardwareCameraRecordingRetentionMismatchError && SESSION_ID.test(error.sessionId)) {
      const draft = { camera_id: cameraId, session_id: error.sessionId };
      error.draftCancelled = await stopCameraRecording(client, draft).then(
        () => true,
        () => false,
      );
    }
    throw error;
  });
  await client.confirmHardwareCameraRecording(cameraId, String(prepared["session_id"]));
}

/** The session that nobody could stop, of a recording that the device prepared otherwise than asked. */
export const draftLeftBy = (error: unknown): string | undefined =>
  error instanceof HardwareCameraRecordingRetentionMismatchError &&
  !error.draftCancelled &&
  SESSION_ID.test(error.sessionId)
    ? error.sessionId
    : undefined;
