import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";

const REASONS = {
  contentBlocked: "errors.contentBlocked",
  checksumMismatch: "errors.checksumMismatch",
  uploadRequired: "errors.uploadRequired",
  summaryFailed: "errors.summaryFailed",
  noSpeech: "errors.noSpeechDetected",
  durationExceeded: "errors.durationExceeded",
  invalidAudio: "errors.invalidAudio",
  serviceUnavailable: "errors.serviceUnavailable",
  consentRefused: "errors.uploadConsentRefused",
  sourceUnreadable: "errors.uploadSourceUnreadable",
  uploadAbandoned: "errors.uploadAbandoned",
  unknown: "processingFailed",
} as const;

export type MeetingFailure = {
  kind: keyof typeof REASONS;
  messageKey: (typeof REASONS)[keyof typeof REASONS];
  /** The device may try again with the same sound. */
  retryable: boolean;
  /** Only another sound helps. */
  replaceAudio: boolean;
};

const failure = (kind: MeetingFailure["kind"], helps?: "retry" | "other sound"): MeetingFailure => ({
  kind,
  messageKey: REASONS[kind],
  retryable: helps === "retry",
  replaceAudio: helps === "other sound",
});

/** Codes of the service that turns speech into words: sound that is empty, or none. */
const UNUSABLE_SOUND = new Set(["45000002", "45000151"]);
const TOO_LONG = "45000131";
const SILENT = "20000003";
/** It was asked for something that it doesn't do, and would be again. */
const NEVER = new Set(["45000001"]);

/** Why nothing came of a meeting's sound, and what helps. */
export function classifyMeetingFailure(
  meeting: Pick<Meeting, "error" | "error_code" | "audio_path" | "transcript_text" | "segments_json"> &
    Partial<Pick<Meeting, "has_transcript" | "speaker_count">>,
): MeetingFailure {
  const said = meeting.error.trim().toLowerCase();
  const code = meeting.error_code?.trim() ?? "";
  const service = /(?<!\d)\d{8}(?!\d)/.exec(said)?.[0] ?? "";
  const is = (wanted: string) => (code ? code === wanted : said.includes(wanted));
  if (is("content_blocked")) return failure("contentBlocked");
  if (is("checksum_mismatch")) return failure("checksumMismatch", "other sound");
  if (!meeting.audio_path) return failure("uploadRequired", "other sound");
  // The list comes without the transcript itself.
  const hasWords = meeting.has_transcript || meeting.transcript_text || meeting.speaker_count;
  if (hasWords || /\[\s*\{/.test(meeting.segments_json)) return failure("summaryFailed", "retry");
  if (code === "no_speech" || /no (valid )?speech/.test(said) || service === SILENT) return failure("noSpeech");
  if (service === TOO_LONG) return failure("durationExceeded", "other sound");
  if (UNUSABLE_SOUND.has(service)) return failure("invalidAudio", "other sound");
  if (NEVER.has(service)) return failure("unknown");
  return service.startsWith("550") ? failure("serviceUnavailable", "retry") : failure("unknown", "retry");
}

const UPLOADS: Readonly<Record<string, MeetingFailure["kind"]>> = {
  checksum_mismatch: "checksumMismatch",
  container_invalid: "invalidAudio",
  audio_too_long: "durationExceeded",
  client_consent_refused: "consentRefused",
  client_source_unreadable: "sourceUnreadable",
  client_upload_abandoned: "uploadAbandoned",
};

/** Why a meeting still waits for its sound. */
export const classifyMeetingUploadFailure = (code: string): MeetingFailure =>
  failure(UPLOADS[code.trim()] ?? "uploadRequired", "other sound");

/** What is in the way of a meeting, if anything is. */
export function failureOf(meeting: Meeting): MeetingFailure | undefined {
  if (meeting.status === "failed") return classifyMeetingFailure(meeting);
  const isAwaited = meeting.status === "recorded" && !meeting.audio_path && meeting.error_code;
  return isAwaited ? classifyMeetingUploadFailure(isAwaited) : undefined;
}
