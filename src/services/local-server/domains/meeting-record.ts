import { normalizeMeetingId } from "#shared/meeting-id.ts";
import { numeric, mapped, nullable, optional, or, record, text, wordOf, type ReadBy } from "#shared/readers.ts";
import { absoluteDevicePath, isAbsoluteDevicePath } from "./device-paths.ts";
import { clamped, filledCut, filledWhole, isTrue, maybe, words } from "./readers.ts";

const ONE_DAY_S = 86_400;
const id = or(filledWhole(200), "");
const long = 200_000;
const longest = 2_000_000;

/** A path as the device writes it: to a thing within a folder, never to the root. Nothing is corrected. */
export const safeAbsoluteNasPath = (value: unknown): string | undefined =>
  isAbsoluteDevicePath(value) && value !== "/" && !value.includes("\\") ? value : undefined;

/** The one reader of a recorded meeting. A row without id or status reads as none. */
export const normalizeMeeting = record({
  id: normalizeMeetingId,
  user_id: id,
  title: words(160),
  title_source: maybe(32),
  status: mapped(filledCut(32), wordOf("recorded", "transcribing", "summarizing", "done", "failed")),
  // A cut path would lead somewhere else.
  audio_path: or(text(1000), ""),
  duration_sec: mapped(or(numeric, 0), (seconds) => Math.min(Math.max(seconds, 0), ONE_DAY_S)),
  started_at: or(numeric, 0),
  agent_id: id,
  session_id: id,
  asr_job_id: id,
  transcript_text: words(long),
  segments_json: words(longest),
  speaker_names: words(long),
  summary_overall: words(long),
  summary_per_speaker_json: words(longest),
  /** Null says that the report was cleared; absent, that this answer doesn't speak of it. */
  report_json: optional(nullable(filledCut(longest))),
  speaker_names_revision: optional(numeric),
  summary_speaker_names_revision: optional(numeric),
  summary_name_state: maybe(32),
  summary_refresh_due_at: optional(nullable(filledCut(80))),
  summary_name_error: maybe(1000),
  speaker_count: optional(clamped(0, 10_000)),
  has_transcript: isTrue,
  retry_of: optional(filledWhole(200)),
  retried_at: maybe(80),
  error_code: maybe(128),
  client_key: optional(filledWhole(128)),
  processing_stage: maybe(32),
  report_doc_path: optional(mapped(absoluteDevicePath, safeAbsoluteNasPath)),
  error: words(1000),
  created_at: words(80),
  updated_at: words(80),
});
export type Meeting = ReadBy<typeof normalizeMeeting>;

/** Whose names a summary has after speakers were renamed. No device has told these words yet. */
export const SUMMARY_NAMES = { old: "stale", renewing: "refreshing" } as const;
