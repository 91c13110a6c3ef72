import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { useTranslation } from "#src/i18n/meeting.ts";
import { useMeetingRecorder } from "#src/stores/meetings/recorder/state.ts";

/** Asks before anything is deleted; the recording goes on meanwhile. */
export function useDiscardRecording(): () => void {
  const { t } = useTranslation("meeting");
  const confirm = useConfirm();
  const discard = useMeetingRecorder((recorder) => recorder.discard);
  return () =>
    void discard(() =>
      confirm({
        appearance: "standard",
        status: "warning",
        title: t("discardRecordingTitle"),
        description: t("discardRecordingDescription"),
        confirmLabel: t("discardRecording"),
        cancelLabel: t("keepRecording"),
        tone: "destructive",
      }),
    );
}
