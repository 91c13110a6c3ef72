import { BoundedMap } from "#shared/bounded-map.ts";
import { normalizeMeetingId } from "#shared/meeting-id.ts";
import { trackingFlowId, trackRecordEvent } from "./index.ts";

/** Records that the user wants to record. What it answers records that it has begun. */
export function beginRecordingTracking(entry: string): () => void {
  const properties = { entry, start_attempt_id: trackingFlowId(), recording_session_id: trackingFlowId() };
  trackRecordEvent("tolv_record_startclick", properties);
  let hasBegun = false;
  return () => {
    if (!hasBegun) trackRecordEvent("tolv_record_startsuccess", properties);
    hasBegun = true;
  };
}

type Imported = { id: unknown; duration_sec?: unknown };

/** Records that the user wants to import a sound. What it answers records the meeting that came of it. */
export function beginRecordImportTracking(entry: string): (meeting: Imported) => void {
  const properties = { import_flow_id: trackingFlowId(), import_source: "local_file" };
  trackRecordEvent("tolv_record_importclick", { entry, ...properties });
  let isTold = false;
  return ({ id, duration_sec: seconds }) => {
    const recordId = normalizeMeetingId(id);
    if (isTold || !recordId) return;
    isTold = true;
    const isKnown = typeof seconds === "number" && Number.isFinite(seconds) && seconds > 0;
    trackRecordEvent("tolv_record_importsuccess", {
      ...properties,
      record_id: recordId,
      ...(isKnown && { duration_seconds: seconds }),
    });
  };
}

/** Imports whose sound the application still brings to the device, by its copy of it. */
export const importsUnderWay = new BoundedMap<string, (meeting: Imported) => void>(50);
