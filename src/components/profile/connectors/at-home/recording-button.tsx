import { CircleDot } from "lucide-react";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import type { Recording } from "./use-recording.ts";
import { stepTrouble } from "./use-step.ts";

type Props = { recording: Recording; days: number; isOn: boolean; size?: "sm" | undefined };

/** Begins a recording at the press, and ends it at the next one. */
export function RecordingButton({ recording, days, isOn, size }: Props) {
  const { t } = useTranslation("connections");
  const { abilities, running, draft, busy, failure, begin, stop } = recording;
  const needsChat = failure?.cause instanceof Error && failure.cause.message === "camera_recording_tolv_required";
  const isOver = !running && !draft;
  return (
    <div className="grid justify-items-start gap-2">
      {failure && (
        <p role="alert" className="text-footnote text-error">
          {needsChat ? t("atHome.recording.needsChat") : draft ? t("atHome.recording.draft") : stepTrouble(failure)}
        </p>
      )}
      <Button
        variant="outline"
        size={size}
        busy={busy !== undefined}
        disabled={isOver && (!abilities?.recording || !isOn)}
        onClick={() => (isOver ? begin(days) : stop())}
      >
        {!draft && <CircleDot aria-hidden className={running && "text-error"} />}
        {t(draft ? "atHome.recording.cancelDraft" : running ? "atHome.recording.stop" : "atHome.recording.begin")}
      </Button>
    </div>
  );
}
