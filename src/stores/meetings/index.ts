import { desktop } from "#src/utils/desktop.ts";
import { signOutSteps, tokenStorage } from "#src/utils/session/index.ts";
import { isRecordingActive, useMeetingRecorder } from "./recorder/state.ts";

/** A recording goes on with the page alone, so it has its end before the page is left; what one left behind is told. */
export function startMeetings(): void {
  if (!desktop()?.recordings?.start) return;
  signOutSteps.fill("finishRecording", async () => {
    const { finish } = useMeetingRecorder.getState();
    if (isRecordingActive(useMeetingRecorder.getState())) await finish();
  });
  if (tokenStorage.hasSession()) {
    void import("./recorder/recordings.ts").then(({ tellOfInterrupted }) => tellOfInterrupted()).catch(() => {});
  }
}
