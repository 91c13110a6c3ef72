import { laterComponent } from "#src/hooks/later-module.ts";
import { useMeetingRecorder } from "#src/stores/meetings/recorder/state.ts";

export { isRecordingActive, recorderActions, useMeetingRecorder } from "#src/stores/meetings/recorder/state.ts";

/** The whole page of the recording that runs. */
export const MeetingRecordingPage = laterComponent(
  async () => (await import("./recording/recording-page.tsx")).MeetingRecordingPage,
);

const RecordingSurroundings = laterComponent(
  async () => (await import("./recording/recording-surroundings.tsx")).RecordingSurroundings,
);

/** Shows a recording wherever the user is. It stands above the device's gate: a meeting goes on without the device. */
export function MeetingRecorderProvider() {
  const isWanted = useMeetingRecorder(({ phase }) => phase !== "idle");
  return isWanted && <RecordingSurroundings />;
}
