import { canonicalSn } from "./device-serial.ts";
import { normalizeMeetingId } from "./meeting-id.ts";
import {
  count,
  finite,
  flag,
  mapped,
  matching,
  oneOf,
  optional,
  record,
  text,
  within,
  type ReadBy,
} from "./readers.ts";

/** Recordings of meetings as this computer keeps them until their device has them. */

/** Below it and its session's id, the sound of a recording is served to the pages. */
export const RECORDING_SOUND_PATH = "/@recordings";

export const RECORDING_TYPE = "audio/webm";
export const recordingType = oneOf(
  "audio/webm",
  "audio/mp4",
  "audio/mpeg",
  "audio/wav",
  "audio/ogg",
  "audio/flac",
  "audio/webm;codecs=opus",
  "audio/ogg;codecs=opus",
);
/** The kinds of files that can be imported. */
export const IMPORTED: Readonly<Record<string, ReturnType<typeof recordingType>>> = {
  ".m4a": "audio/mp4",
  ".mp3": "audio/mpeg",
  ".wav": "audio/wav",
  ".webm": "audio/webm",
  ".ogg": "audio/ogg",
  ".flac": "audio/flac",
};
export const LONGEST_RECORDING_TITLE = 120;
/** The most that a page hands over at once. */
export const LONGEST_PIECE = 16 * 1024 * 1024;

export const sessionId = matching(/^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/);
/** Names of accounts, agents and tasks, which others have given. */
export const opaqueId = matching(/^[^\s/\\\p{Cc}]{1,200}$/u);
export const deviceSn = mapped(text(200), canonicalSn);
const notNegative = (value: unknown) => ((finite(value) ?? -1) >= 0 ? (value as number) : undefined);
const devicePath = (longest: number) => matching(new RegExp(`^/[^\\0]{0,${longest - 1}}$`));

export const RECORDING_STATUSES = ["recording", "paused", "ready", "uploading", "failed"] as const;

const manifest = {
  sessionId,
  status: oneOf(...RECORDING_STATUSES),
  startedAt: finite,
  /** Without pauses; 0 for imported sound. */
  durationMs: notNegative,
  pausedTotalMs: notNegative,
  pausedAt: optional(finite),
  bytes: count,
  mimeType: recordingType,
  title: text(LONGEST_RECORDING_TITLE),
  clientKey: optional(sessionId),
  uploadFilename: optional(matching(/^[^/\\\0]{1,250}$/)),
  meetingId: optional(normalizeMeetingId),
  /** The meeting that was without this sound when it was last sent there in one piece. */
  sentTo: optional(normalizeMeetingId),
  /** The sound of that meeting which this one takes the place of. */
  replacesAudio: optional(text(1000)),
  error: optional(text(300)),
  /** What an imported file says of itself. */
  sourceDurationMs: optional(within(1, Number.MAX_SAFE_INTEGER)),
  /** When it was noticed that nobody had ended the recording. */
  interruptedAt: optional(finite),
  uploadMode: optional(oneOf("sidecar")),
  recordsDir: optional(devicePath(1024)),
  taskId: optional(opaqueId),
  /** Names its file to the device while that isn't whole; the recording's own key at first. */
  uploadKey: optional(sessionId),
  checksumRetries: optional(within(0, 100)),
  pausedByUser: optional(flag),
  cancelledByUser: optional(flag),
  serverPath: optional(devicePath(2048)),
  uploadDiscarded: optional(flag),
  attachErrorCode: optional(matching(/^[A-Z\d_]{1,64}$/)),
};
/** What changes about a recording. A field of its way to the device that can't be read is left out, and only that one. */
export const recordingManifest = record(manifest);
export type RecordingManifest = ReadBy<typeof recordingManifest>;
/** What pages are told of it: also for which device it is, whichever they work with by now. */
export const recordingSnapshot = record({ ...manifest, deviceSn });
export type RecordingSnapshot = ReadBy<typeof recordingSnapshot>;

/** Whose recording it is. */
export const recordingOwner = record({
  /** In seconds; only for imported sound. */
  sourceMtime: optional(finite),
  sessionId,
  accountId: opaqueId,
  deviceSn,
  agentId: optional(opaqueId),
  startedAt: finite,
  mimeType: recordingType,
  title: text(LONGEST_RECORDING_TITLE),
  clientKey: optional(sessionId),
});
export type RecordingOwner = ReadBy<typeof recordingOwner>;

/** An account, and one of its devices. */
export const recordingScope = record({ accountId: opaqueId, deviceSn });
export type RecordingScope = ReadBy<typeof recordingScope>;

/** For whom a window records. */
export const recordingContext = record({
  accountId: opaqueId,
  deviceSn,
  sessionEpoch: optional(count),
  agentId: optional(opaqueId),
  baseUrl: optional(text(2048)),
});
export type RecordingContext = ReadBy<typeof recordingContext>;

const withoutEnding = (path: string) => path.replace(/\.\w+$/, "");
/** Whether a meeting's sound is the file that was sent. The device may keep it in another format, beside that one. */
export const isSoundAt = (audioPath: unknown, serverPath: string): boolean =>
  typeof audioPath === "string" && withoutEnding(audioPath) === withoutEnding(serverPath);

/** Why the sound of a recording didn't reach its meeting. */
export const MEETING_SIDECAR_UPLOAD_ERROR_CODES = [
  "unavailable",
  "auth",
  "offline",
  "source_missing",
  "storage_full",
  "checksum_failed",
  "busy",
  "too_long",
  "rejected",
] as const;
export type MeetingSidecarUploadErrorCode = (typeof MEETING_SIDECAR_UPLOAD_ERROR_CODES)[number];
