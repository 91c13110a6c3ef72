import {
  anything,
  bytes,
  constant,
  either,
  filledText,
  finite,
  flag,
  list,
  nullable,
  oneOf,
  optional,
  or,
  plainRecord,
  type ReadBy,
  record,
  text,
} from "../readers.ts";
import {
  deviceSn,
  LONGEST_PIECE,
  MEETING_SIDECAR_UPLOAD_ERROR_CODES,
  recordingScope,
  recordingSnapshot as snapshot,
} from "../recordings.ts";
import { recordingLevels, recordingPresence } from "../meeting-recording.ts";
import { group, mainWindow, oneWay, request, subscription } from "./kinds.ts";

const uploadResult = either(
  record({ ok: constant(true), meeting: plainRecord }),
  record({ ok: constant(false), code: oneOf(...MEETING_SIDECAR_UPLOAD_ERROR_CODES), message: text() }),
);
export type UploadResult = ReadBy<typeof uploadResult>;
const uploadProgress = record({ sessionId: text(64), meetingId: text(200), fraction: finite });

/** What the small window, the tray and the host ask of the page that records. */
const presenceCommand = oneOf("pause", "toggle-pause", "finish", "discard");
export type PresenceCommand = ReadBy<typeof presenceCommand>;

/** Recordings of meetings, which the host keeps until their device has them. */
export const recordingCalls = group("recordings", {
  /** For whom this window records; null for nobody. Everything else is refused before. */
  syncContext: request({ accepts: anything, answers: flag, from: mainWindow }),
  start: request({
    accepts: record({ mimeType: optional(text(100)), title: optional(text()) }),
    answers: snapshot,
    from: mainWindow,
  }),
  /** The user chooses a file; null when none. For a meeting that lacks its sound, or gets this one instead of its own. */
  selectAudio: request({
    accepts: [optional(text(200)), optional(text(1000))],
    answers: nullable(snapshot),
    from: mainWindow,
  }),
  /** After a failure the same piece comes again, and nothing else before it. */
  append: request({ accepts: [anything, anything], answers: snapshot, from: mainWindow }),
  setPaused: request({ accepts: [anything, anything], answers: snapshot, from: mainWindow }),
  /** `durationMs` is what the page has counted. */
  finish: request({ accepts: [anything, optional(finite)], answers: snapshot, from: mainWindow }),
  /** Then a meeting that is gone, and that this one replaces; last, the sound that this recording replaces. */
  bindMeeting: request({
    accepts: [anything, anything, optional(text(200)), optional(text(1000))],
    answers: snapshot,
    from: mainWindow,
  }),
  /**
   * Sends the sound to its meeting. Once the device has it, the recording is gone from this computer. `isResumable` for a
   * device that takes a file in pieces.
   */
  upload: request({
    accepts: record({
      sessionId: text(64),
      meetingId: text(200),
      token: filledText(4096),
      isResumable: or(flag, false),
    }),
    answers: uploadResult,
    from: mainWindow,
  }),
  onUploadProgress: subscription({ gives: uploadProgress, to: mainWindow }),
  discard: request({ accepts: anything, answers: flag, from: mainWindow }),
  /**
   * What isn't on the device yet, the newest first, without what is being recorded. A window says for whom when it works
   * with another device than the one for which it records.
   */
  listRecoverable: request({ accepts: optional(recordingScope), answers: list(snapshot), from: mainWindow }),

  /** For each recording of the account that isn't on its device yet: the device, also one that has left the account. */
  listWaiting: request({ answers: list(deviceSn), from: mainWindow }),
  /**
   * Puts copies of a device's recordings, and the `text` that waits for it, into a new folder where the user chooses. False
   * when they chose no place.
   */
  saveWaiting: request({
    accepts: record({ deviceSn, title: text(200), name: text(200), text: text(Infinity) }),
    answers: flag,
    from: mainWindow,
  }),
  deleteWaiting: request({ accepts: deviceSn, answers: flag, from: mainWindow }),

  reportPresence: oneWay({ accepts: recordingPresence, from: mainWindow }),
  reportLevels: oneWay({ accepts: recordingLevels, from: mainWindow }),
  onPresenceCommand: subscription({ gives: presenceCommand, to: mainWindow }),
  /** The small window is in sight, so the page needs no control of its own. */
  onWidgetVisibilityChange: subscription({ gives: flag, to: mainWindow }),
  /** Recordings were changed by somebody else than this page. */
  onChanged: subscription({ gives: anything, to: mainWindow }),
});

/** Recordings leave for their device while they are made. */
export const meetingRecordingCalls = group("meetingRecording", {
  /** Answers the transfer, or null when the recording is sent after its end. To ask again revives a transfer. */
  startStreamUpload: request({
    accepts: record({ sessionId: text(64), token: filledText(4096), baseUrl: text(2048) }),
    answers: nullable(text(128)),
    refused: null,
    from: mainWindow,
  }),
});

export const readPiece = (value: unknown): Uint8Array | undefined => {
  const piece = bytes(LONGEST_PIECE)(value);
  return piece?.length ? piece : undefined;
};

/** What the computer plays, for a recording of a meeting. */
export const meetingSoundCalls = group("meetingSystemAudio", {
  supported: request({ answers: flag, refused: false, from: mainWindow }),
  /** Answers the label of the input that has it. It ends with the page. */
  begin: request({ answers: nullable(text(200)), refused: null, from: mainWindow }),
  end: request({ answers: flag, refused: false, from: mainWindow }),
  /** The input was lost and is there again, so it has to be opened anew. */
  onChanged: subscription({ gives: anything, to: mainWindow }),
});
