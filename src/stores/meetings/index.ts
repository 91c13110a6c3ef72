import { desktop } from "#src/utils/desktop.ts";
import { signOutSteps, subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { isRecordingActive, useMeetingRecorder } from "./recorder/state.ts";

/** A recording goes on with the page alone, so it has its end before the page is left; what one left behind is told. */
export function startMeetings(): void {
  if (!desktop()?.recordings?.start) return;
  signOutSteps.fill("finishRecording", async () => {
    const { finish } = useMeetingRecorder.getState();
    if (isRecordingActive(useMeetingRecorder.getState())) await finish();
  });
  void Promise.all([import("./recorder/recordings.ts"), import("./uploads/uploads.ts")])
    .then(([{ tellOfInterrupted }, { startUploads }]) => {
      startUploads();
      // Whoever has to sign in first hears of it then.
      subscribeSessionEpochBoundary(() => void tellOfInterrupted());
      return tellOfInterrupted();
    })
    .catch((error: unknown) => console.warn("[meeting] recordings of this computer must wait:", error));
}
