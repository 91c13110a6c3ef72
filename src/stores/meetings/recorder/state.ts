import { create } from "zustand";
import type { RecordingSnapshot } from "#shared/recordings.ts";

export type RecorderPhase = "idle" | "starting" | "recording" | "paused" | "finishing" | "uploading" | "error";

/** What is heard now; what the computer plays can't be had everywhere. */
export type RecordingSources = { microphone: boolean; system: boolean };

export type MeetingRecorder = {
  phase: RecorderPhase;
  /** The user wanted a pause, and the recording goes on. */
  pauseFailed: boolean;
  /** Why it ended by itself. */
  autoStopReason: string | null;
  /** In whole seconds, without pauses. */
  elapsedMs: number;
  /** For the user, why the last start or end failed. */
  error: string | null;
  sources: RecordingSources;
  activeRecording: RecordingSnapshot | null;
  /** The files of the last recording. There are several when it's longer than its device takes in one piece. */
  parts: readonly string[];
  /** The user is being asked whether to discard it. */
  isDiscardAsked: boolean;
  /** Recordings that aren't on the device in use yet, the newest first; null until they are known. */
  recoverable: readonly RecordingSnapshot[] | null;
  /** Grows whenever recordings have changed. */
  revision: number;
  /** The user has left the full page of a recording that goes on. */
  recordingPageDismissed: boolean;
  /** Hides the small floating control of the recording. */
  pillSuppressed: boolean;

  start: () => Promise<void>;
  togglePause: () => Promise<void>;
  /** The meeting may be over by now, or go on: the user is told, and decides. */
  pauseAfterSleep: () => Promise<void>;
  /** With a reason it wasn't the user's wish. */
  finish: (reason?: string) => Promise<void>;
  /** Does nothing unless the user agrees. */
  discard: (ask: () => Promise<boolean>) => Promise<void>;
  setRecordingPageDismissed: (dismissed: boolean) => void;
  setPillSuppressed: (suppressed: boolean) => void;
};

/** The first screen does without all that records. */
const flows = async () => (await import("./recorder.ts")).recorder;

/** The one recording of this window. It goes on whatever page is on show, also without the device. */
export const useMeetingRecorder = create<MeetingRecorder>((set) => ({
  phase: "idle",
  pauseFailed: false,
  autoStopReason: null,
  elapsedMs: 0,
  error: null,
  sources: { microphone: false, system: false },
  activeRecording: null,
  parts: [],
  isDiscardAsked: false,
  recoverable: null,
  revision: 0,
  recordingPageDismissed: false,
  pillSuppressed: false,

  start: async () => (await flows()).start(),
  togglePause: async () => (await flows()).togglePause(),
  pauseAfterSleep: async () => (await flows()).pauseAfterSleep(),
  finish: async (reason) => (await flows()).finish(reason),
  discard: async (ask) => (await flows()).discard(ask),
  setRecordingPageDismissed: (recordingPageDismissed) => set({ recordingPageDismissed }),
  setPillSuppressed: (pillSuppressed) => set({ pillSuppressed }),
}));

/** What screens ask of the recorder. These functions never change. */
export const recorderActions = (): Pick<
  MeetingRecorder,
  "start" | "togglePause" | "finish" | "discard" | "setRecordingPageDismissed" | "setPillSuppressed"
> => useMeetingRecorder.getState();

const ACTIVE: ReadonlySet<RecorderPhase> = new Set(["starting", "recording", "paused", "finishing"]);
export const isRecordingActive = ({ phase }: Pick<MeetingRecorder, "phase">): boolean => ACTIVE.has(phase);

/** Whoever discards a recording means all of it, so nothing of it goes to the device before it's clear that it's kept. */
export function mayBeDiscarded(sessionId: string): boolean {
  const recorder = useMeetingRecorder.getState();
  return (isRecordingActive(recorder) || recorder.isDiscardAsked) && recorder.parts.includes(sessionId);
}
