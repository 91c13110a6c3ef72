import { useLocation } from "@tanstack/react-router";
import { useEffect, useEffectEvent, useState } from "react";
import type { PresenceCommand } from "#shared/bridge/recording-calls.ts";
import { liveSound } from "#src/stores/meetings/recorder/live-sound.ts";
import { isRecordingActive, useMeetingRecorder } from "#src/stores/meetings/recorder/state.ts";
import { useTranslation } from "#src/i18n/meeting.ts";
import { desktop } from "#src/utils/desktop.ts";
import { signOutNotes } from "#src/utils/session/sign-out-notes.ts";
import { createMeetingRecordingPresenceReporter } from "./presence-reporter.ts";
import { MeetingRecordingPill } from "./recording-pill.tsx";
import { useDiscardRecording } from "./use-discard-recording.ts";

const LEVELS_MS = 80;

/** Where a recording is seen and steered beside its own page. */
export function RecordingSurroundings() {
  const { t } = useTranslation("meeting");
  useMeetingRecordingPresence();
  useEffect(
    () => signOutNotes.add(() => (isRecordingActive(useMeetingRecorder.getState()) ? t("signOutEnds") : undefined)),
    [t],
  );
  // Each page has another bar, and the pill finds its place in it before it is seen.
  const path = useLocation({ select: ({ pathname }) => pathname });
  return (
    <>
      <MeetingRecordingPill key={path} isElsewhere={useMeetingRecordingWidgetVisible()} />
      <RecordingNews />
    </>
  );
}

const NEWS: Partial<Record<string, "recording" | "paused" | "savingRecording">> = {
  recording: "recording",
  paused: "paused",
  finishing: "savingRecording",
};

/** Says that it has begun, rests or ends to who can't see it, whoever has steered it. */
function RecordingNews() {
  const { t } = useTranslation("meeting");
  const news = useMeetingRecorder(({ phase }) => NEWS[phase]);
  return (
    <p role="status" className="sr-only">
      {news && t(news)}
    </p>
  );
}

/** Tells the host how the recording is, and does what the user asks of it outside the page. */
function useMeetingRecordingPresence(): void {
  const discard = useDiscardRecording();
  const onCommand = useEffectEvent((command: PresenceCommand) => {
    const { togglePause, pauseAfterSleep, finish } = useMeetingRecorder.getState();
    if (command === "discard") discard();
    else if (command === "pause") void pauseAfterSleep();
    else void (command === "finish" ? finish() : togglePause());
  });
  useEffect(() => {
    const { reportPresence, onPresenceCommand } = desktop()?.recordings ?? {};
    if (!reportPresence) return undefined;
    const reporter = createMeetingRecordingPresenceReporter(reportPresence);
    const tell = () => {
      const { phase, elapsedMs, pauseFailed } = useMeetingRecorder.getState();
      // The hand-over to the device is no recording any more.
      reporter.report(phase === "uploading" ? "idle" : phase, elapsedMs, pauseFailed);
    };
    tell();
    const offState = useMeetingRecorder.subscribe(tell);
    const offCommand = onPresenceCommand?.(onCommand);
    return () => {
      offState();
      offCommand?.();
      reporter.report("idle", 0);
      reporter.dispose();
    };
  }, []);

  const isRecording = useMeetingRecorder(({ phase }) => phase === "recording");
  useEffect(() => {
    const tell = desktop()?.recordings?.reportLevels;
    if (!isRecording || !tell) return undefined;
    const timer = setInterval(() => tell(liveSound.levels), LEVELS_MS);
    return () => clearInterval(timer);
  }, [isRecording]);
}

function useMeetingRecordingWidgetVisible(): boolean {
  const [isVisible, setVisible] = useState(false);
  useEffect(() => desktop()?.recordings?.onWidgetVisibilityChange?.(setVisible), []);
  return isVisible;
}
