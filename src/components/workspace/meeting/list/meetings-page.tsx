import { Mic, Upload } from "lucide-react";
import { useEffect } from "react";
import type { RecordingManifest } from "#shared/recordings.ts";
import { Button } from "#src/components/ui/button.tsx";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { DesktopModuleHeader } from "#src/components/ui/window/desktop-module-header.tsx";
import { ModuleFrame } from "#src/components/ui/window/module-frame.tsx";
import { useTranslation } from "#src/i18n/meeting.ts";
import { importRecording, refreshRecordings } from "#src/stores/meetings/recorder/recordings.ts";
import { isRecordingActive, recorderActions, useMeetingRecorder } from "#src/stores/meetings/recorder/state.ts";
import { desktop } from "#src/utils/desktop.ts";
import { MeetingRecordingPage } from "../recording/recording-page.tsx";
import { LocalRecordingRow } from "./local-recording-row.tsx";
import { dayOf } from "./meeting-times.ts";
import { MeetingRecordButton } from "./record-button.tsx";
import { MeetingRecordingRow } from "./recording-row.tsx";

/** The meetings, or the one that is being recorded. */
export function MeetingsPage() {
  const isActive = useMeetingRecorder(isRecordingActive);
  const isDismissed = useMeetingRecorder((recorder) => recorder.recordingPageDismissed);
  const { setPillSuppressed, setRecordingPageDismissed } = recorderActions();
  const showsRecording = isActive && !isDismissed;
  useEffect(() => {
    setPillSuppressed(showsRecording);
    return () => setPillSuppressed(false);
  }, [showsRecording, setPillSuppressed]);
  return showsRecording ? <MeetingRecordingPage onBack={() => setRecordingPageDismissed(true)} /> : <MeetingList />;
}

function MeetingList() {
  const { t } = useTranslation("meeting");
  const recoverable = useMeetingRecorder((recorder) => recorder.recoverable);
  const isActive = useMeetingRecorder(isRecordingActive);
  useEffect(() => void refreshRecordings(), []);
  const isEmpty = recoverable?.length === 0 && !isActive;
  return (
    <ModuleFrame>
      <DesktopModuleHeader
        start={<h1 className="truncate text-body font-semibold">{t("title")}</h1>}
        end={
          <>
            {desktop()?.recordings?.selectAudio && (
              <Button variant="outline" size="toolbar" onClick={() => void importRecording()}>
                <Upload />
                {t("import")}
              </Button>
            )}
            <MeetingRecordButton />
          </>
        }
      />
      <div className="min-h-0 flex-1 overflow-auto">
        {isEmpty ? (
          <EmptyState icon={Mic} title={t("empty.title")} description={t("empty.description")} className="h-full" />
        ) : (
          <div className="mx-auto w-full max-w-[752px] px-4 pt-2 pb-8">
            <MeetingRecordingRow />
            {days(recoverable ?? []).map(({ day, recordings }) => (
              <section key={day.key}>
                <h2 className="mt-2 flex h-10 items-center gap-1.5 text-footnote font-semibold">
                  {day.date} <span className="font-normal text-tertiary">{day.weekday}</span>
                </h2>
                <ul>
                  {recordings.map((recording) => (
                    <LocalRecordingRow key={recording.clientKey ?? recording.sessionId} recording={recording} />
                  ))}
                </ul>
              </section>
            ))}
          </div>
        )}
      </div>
    </ModuleFrame>
  );
}

function days(recordings: readonly RecordingManifest[]) {
  const grouped = Map.groupBy(recordings, ({ startedAt }) => dayOf(startedAt).key);
  return [...grouped.values()].map((recordings) => ({ day: dayOf(recordings[0]?.startedAt ?? 0), recordings }));
}
