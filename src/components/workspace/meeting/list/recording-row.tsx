import { formatMeetingRecordingPresenceDuration } from "#shared/meeting-recording.ts";
import { useTranslation } from "#src/i18n/meeting.ts";
import { liveSound } from "#src/stores/meetings/recorder/live-sound.ts";
import { isRecordingActive, useMeetingRecorder } from "#src/stores/meetings/recorder/state.ts";
import { RecordingWaveIcon } from "../recording/wave-icon.tsx";
import { clockTime } from "./meeting-times.ts";
import { MeetingRow } from "./meeting-row.tsx";

const levels = () => liveSound.levels;

/** What is being recorded, at the top of the list. It leads back to its page. */
export function MeetingRecordingRow() {
  const { t } = useTranslation("meeting");
  const recorder = useMeetingRecorder();
  const { phase, elapsedMs, activeRecording, setRecordingPageDismissed } = recorder;
  if (!isRecordingActive(recorder) || !activeRecording) return null;
  const state = phase === "paused" ? t("paused") : t("recording");
  return (
    <MeetingRow
      icon={<RecordingWaveIcon animated={phase === "recording"} levels={levels} />}
      title={activeRecording.title || t("newRecording")}
      subtitle={clockTime(activeRecording.startedAt)}
      state={
        phase === "finishing" ? t("savingRecording") : `${state} · ${formatMeetingRecordingPresenceDuration(elapsedMs)}`
      }
      onPress={() => setRecordingPageDismissed(false)}
    />
  );
}
