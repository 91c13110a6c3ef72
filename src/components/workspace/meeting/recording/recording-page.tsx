import { Pause, Play, Square, TriangleAlert } from "lucide-react";
import { Button } from "#src/components/ui/button.tsx";
import { DesktopModuleHeader } from "#src/components/ui/window/desktop-module-header.tsx";
import { ModuleBackButton } from "#src/components/ui/window/module-back-button.tsx";
import { ModuleFrame } from "#src/components/ui/window/module-frame.tsx";
import { formatMeetingRecordingToolbarDuration } from "#shared/meeting-recording.ts";
import { useTranslation } from "#src/i18n/meeting.ts";
import { recorderActions, useMeetingRecorder } from "#src/stores/meetings/recorder/state.ts";
import { MeetingRecordingWave } from "./large-wave.tsx";
import { useDiscardRecording } from "./use-discard-recording.ts";

export function MeetingRecordingPage({ onBack }: { onBack: () => void }) {
  const { t } = useTranslation("meeting");
  const { t: common } = useTranslation();
  const phase = useMeetingRecorder((recorder) => recorder.phase);
  const { togglePause, finish } = recorderActions();
  const discard = useDiscardRecording();
  const canSteer = phase === "recording" || phase === "paused";
  return (
    <ModuleFrame>
      <DesktopModuleHeader
        start={
          <div className="flex min-w-0 items-center gap-3">
            <ModuleBackButton aria-label={common("back")} onClick={onBack} />
            <h1 className="truncate text-small font-semibold">{t("newRecording")}</h1>
          </div>
        }
      />
      <section className="grid min-h-0 flex-1 content-center justify-items-center overflow-auto px-6 pb-4">
        <Elapsed />
        <Sources />
        <div className="mt-7 mb-8 flex w-full justify-center">
          <MeetingRecordingWave animated={phase === "recording"} />
        </div>
        <div
          role="group"
          aria-label={t("recording")}
          tabIndex={-1}
          data-meeting-controls=""
          className="flex flex-wrap justify-center gap-2 outline-none"
        >
          <Button variant="ghost" disabled={!canSteer} onClick={discard}>
            {t("discardRecording")}
          </Button>
          <Button variant="outline" disabled={!canSteer} onClick={() => void togglePause()}>
            {phase === "paused" ? <Play fill="currentColor" /> : <Pause fill="currentColor" />}
            {t(phase === "paused" ? "resume" : "pause")}
          </Button>
          <Button disabled={!canSteer} busy={phase === "finishing"} onClick={() => void finish()}>
            {phase !== "finishing" && <Square size={14} fill="currentColor" />}
            {t(phase === "finishing" ? "savingRecording" : "finish")}
          </Button>
        </div>
      </section>
    </ModuleFrame>
  );
}

function Elapsed() {
  const elapsedMs = useMeetingRecorder((recorder) => recorder.elapsedMs);
  return (
    <time role="timer" className="text-[2.75rem]/[3.25rem] font-semibold tracking-tight tabular-nums">
      {formatMeetingRecordingToolbarDuration(elapsedMs)}
    </time>
  );
}

/** What is heard, so that nobody learns after the meeting that half of it is missing. */
function Sources() {
  const { t } = useTranslation("meeting");
  const { microphone, system } = useMeetingRecorder((recorder) => recorder.sources);
  const phase = useMeetingRecorder((recorder) => recorder.phase);
  if (phase === "starting" || phase === "paused")
    return <p className="mt-1 text-small text-tertiary">{t(phase === "paused" ? "paused" : "starting")}</p>;
  const heard = microphone && system ? "both" : microphone ? "microphone" : system ? "system" : "none";
  return (
    <p role="status" className="mt-1 flex items-center gap-1.5 text-center text-small text-tertiary">
      {heard !== "both" && <TriangleAlert size={14} className="shrink-0 text-warning" aria-hidden />}
      {t(`sources.${heard}`)}
    </p>
  );
}
