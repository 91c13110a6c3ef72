import { LoaderCircle, Mic } from "lucide-react";
import { ExplainedButton } from "#src/components/ui/explained-button.tsx";
import { useTranslation } from "#src/i18n/meeting.ts";
import { recorderActions, useMeetingRecorder } from "#src/stores/meetings/recorder/state.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { desktop } from "#src/utils/desktop.ts";

/** Begins a recording. There is one at a time. */
export function MeetingRecordButton() {
  const { t } = useTranslation("meeting");
  const phase = useMeetingRecorder((recorder) => recorder.phase);
  const { start } = recorderActions();
  const hasDevice = useConnectionStore(({ targetSn }) => targetSn !== null);
  const isSupported = desktop()?.recordings?.start !== undefined;
  const isFree = phase === "idle" || phase === "error";
  const hint = !isSupported ? t("unsupported") : !hasDevice ? t("noDevice") : undefined;
  const label = phase === "starting" ? t("starting") : isFree ? t("start") : t("recording");
  return (
    <ExplainedButton size="toolbar" reason={hint} disabled={!isFree} onClick={() => void start()}>
      {phase === "starting" ? <LoaderCircle className="motion-turn" aria-hidden /> : <Mic />}
      {label}
    </ExplainedButton>
  );
}
