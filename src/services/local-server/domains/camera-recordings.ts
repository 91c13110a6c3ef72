import { isRecord, matching, type Reader } from "#shared/readers.ts";

const HARDWARE_ID = /^[A-Za-z0-9][A-Za-z0-9_-]{0,63}$/;
const CURSOR = /^[A-Za-z0-9_-]{0,512}$/;
const RETENTION_DAYS: readonly unknown[] = [0, 1, 7, 30];

const hardwareId = matching(HARDWARE_ID);
const originSession = matching(/^[A-Za-z0-9][A-Za-z0-9_:-]{0,255}$/);
const cursorText = matching(CURSOR);

/** 0 keeps recordings until they are deleted. */
export const isHardwareCameraRecordingRetentionDays = (days: unknown): boolean => RETENTION_DAYS.includes(days);

/** The chat that asked for a recording. */
export type RecordingOrigin = { agentId: string; sessionId: string };

/** The device got a recording ready that isn't the one that was asked for; it still has to be stopped. */
export class HardwareCameraRecordingRetentionMismatchError extends Error {
  override readonly name = "HardwareCameraRecordingRetentionMismatchError";
  readonly sessionId: string;
  /** Set by the caller once the recording is stopped. */
  draftCancelled = false;

  constructor(sessionId: string, message = "camera_recording_retention_mismatch") {
    super(message);
    this.sessionId = sessionId;
  }
}

export type CameraRecordingSegment = {
  id: string;
  session_id: string;
  camera_id: string;
  bytes: number;
  started_at: string;
  ended_at: string;
};
export type CameraRecordingHistoryPage = { items: CameraRecordingSegment[]; next_cursor?: string };
export type RecordingHistoryQuery = { limit?: number | undefined; cursor?: string | undefined };

export function cameraRecordingHistoryPath(cameraId: string, { limit = 20, cursor = "" }: RecordingHistoryQuery = {}) {
  const isLimit = Number.isInteger(limit) && limit >= 1 && limit <= 100;
  if (!hardwareId(cameraId) || !isLimit || cursorText(cursor) === undefined)
    throw new Error("camera_recording_history_query_invalid");
  const path = `/api/v1/hardware-connectors/cameras/${cameraId}/recording/segments?limit=${limit}`;
  return cursor ? `${path}&cursor=${cursor}` : path;
}

/** One film: there it is had whole, and deleted. */
export function cameraFilmPath(cameraId: string, id: string): string {
  if (!hardwareId(cameraId) || !hardwareId(id)) throw new Error("camera_recording_history_query_invalid");
  return `/api/v1/hardware-connectors/cameras/${cameraId}/recording/segments/${id}`;
}

const segmentOf =
  (cameraId: string): Reader<CameraRecordingSegment> =>
  (value) => {
    if (!isRecord(value)) return undefined;
    const { id, session_id, camera_id, bytes, started_at, ended_at } = value;
    const isNamed = hardwareId(id) && hardwareId(session_id) && camera_id === cameraId;
    const isFilled = Number.isSafeInteger(bytes) && (bytes as number) > 0;
    const isLasting =
      typeof started_at === "string" &&
      typeof ended_at === "string" &&
      Date.parse(ended_at) - Date.parse(started_at) > 0;
    return isNamed && isFilled && isLasting
      ? ({ id, session_id, camera_id, bytes, started_at, ended_at } as CameraRecordingSegment)
      : undefined;
  };

/** Read whole or not at all: a damaged page must not look like an empty history. */
export function parseCameraRecordingHistory(
  answer: unknown,
  cameraId: string,
  limit = 20,
): CameraRecordingHistoryPage | undefined {
  if (!isRecord(answer) || !Array.isArray(answer["items"]) || answer["items"].length > limit) return undefined;
  const cursor = answer["next_cursor"] ?? "";
  const items = answer["items"].map(segmentOf(cameraId));
  const ids = new Set(items.map((item) => item?.id));
  if (cursorText(cursor) === undefined || ids.has(undefined) || ids.size !== items.length) return undefined;
  return { items: items as CameraRecordingSegment[], ...(cursor !== "" && { next_cursor: cursor as string }) };
}

/** What a preparation sends, checked before it leaves. */
export function preparationOf(retentionDays?: number, origin?: RecordingOrigin): Record<string, unknown> {
  if (origin && !(hardwareId(origin.agentId) && originSession(origin.sessionId)))
    throw new Error("camera_recording_origin_invalid");
  if (retentionDays !== undefined && !isHardwareCameraRecordingRetentionDays(retentionDays))
    throw new Error("camera_recording_retention_invalid");
  return {
    ...(retentionDays !== undefined && { retention_days: retentionDays }),
    ...(origin && { agent_id: origin.agentId, origin_session_id: origin.sessionId }),
  };
}

/** Whether the device prepared exactly what it was asked for. */
export function requirePrepared(answer: Record<string, unknown>, asked: Record<string, unknown>): void {
  const sessionId = typeof answer["session_id"] === "string" ? answer["session_id"] : "";
  const differs = (field: string) => field in asked && answer[field] !== asked[field];
  if (differs("agent_id") || differs("origin_session_id"))
    throw new HardwareCameraRecordingRetentionMismatchError(sessionId, "camera_recording_origin_mismatch");
  if (differs("retention_days")) throw new HardwareCameraRecordingRetentionMismatchError(sessionId);
}
