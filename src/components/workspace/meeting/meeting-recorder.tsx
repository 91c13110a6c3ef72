type RecorderPhase = "idle" | "starting" | "recording" | "paused" | "finishing" | "error";

type MeetingRecorder = {
  phase: RecorderPhase;
  /** The user has left the full page of a recording that goes on. */
  recordingPageDismissed: boolean;
  setRecordingPageDismissed: (dismissed: boolean) => void;
  /** Hides the small floating control of the recording. */
  setPillSuppressed: (suppressed: boolean) => void;
};

const noRecorder: MeetingRecorder = {
  phase: "idle",
  recordingPageDismissed: false,
  setRecordingPageDismissed: () => {},
  setPillSuppressed: () => {},
};

/** Meetings can't be recorded yet. */
export const useMeetingRecorder = (): MeetingRecorder => noRecorder;

/** Nothing is ever recorded, so there is nothing to show. */
export const MeetingRecordingPage = (_props: { onBack: () => void }) => null;
