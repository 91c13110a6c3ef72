import { LoaderCircle, Pause, Play, Square, Trash2 } from "lucide-react";
import type { ReactNode } from "react";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { formatMeetingRecordingToolbarDuration } from "#shared/meeting-recording.ts";
import { useTranslation } from "#src/i18n/meeting.ts";
import { RecordingWaveIcon } from "./wave-icon.tsx";

type RecordingCapsuleProps = {
  phase: "starting" | "recording" | "paused" | "finishing";
  elapsedMs: number;
  levels: () => readonly number[];
  /** All buttons are always there. */
  unfolded?: boolean;
  grip?: ReactNode;
  className?: string;
  onShow: () => void;
  onTogglePause: () => void;
  onFinish: () => void;
  onDiscard: () => void;
};

const key =
  "grid size-7 shrink-0 cursor-pointer place-items-center rounded-control text-secondary transition-colors hover:bg-fill hover:text-primary";

/** A recording in small. Under the pointer, or with the keyboard in it, it also offers to finish and to discard. */
export function RecordingCapsule(props: RecordingCapsuleProps) {
  const { t } = useTranslation("meeting");
  const { phase, unfolded = false } = props;
  const canSteer = phase === "recording" || phase === "paused";
  return (
    <div
      className={cn("group/capsule flex h-10 w-max items-center gap-1 rounded-full bg-elevated px-2", props.className)}
    >
      {props.grip}
      <button
        type="button"
        aria-label={t("showRecording")}
        className="flex h-8 cursor-pointer items-center gap-2.5 rounded-full px-2 hover:bg-fill"
        onClick={props.onShow}
      >
        {canSteer ? (
          <RecordingWaveIcon
            animated={phase === "recording"}
            levels={props.levels}
            className={phase === "paused" ? "text-rest" : "text-error"}
          />
        ) : (
          <LoaderCircle className="motion-turn text-rest" aria-hidden />
        )}
        {phase === "paused" ? (
          <span className="text-small font-medium text-secondary">{t("paused")}</span>
        ) : (
          <time className="text-small font-medium tabular-nums">
            {formatMeetingRecordingToolbarDuration(props.elapsedMs)}
          </time>
        )}
      </button>
      {canSteer && (
        <>
          <IconTooltipButton
            label={t(phase === "paused" ? "resume" : "pause")}
            className={key}
            onClick={props.onTogglePause}
          >
            {phase === "paused" ? <Play fill="currentColor" /> : <Pause fill="currentColor" />}
          </IconTooltipButton>
          <span
            className={cn(
              "flex gap-0.5 overflow-hidden transition-[width,opacity] duration-[180ms]",
              !unfolded &&
                "w-0 shown-near touch:w-[58px] group-focus-within/capsule:w-[58px] group-focus-within/capsule:opacity-100 group-hover/capsule:w-[58px] group-hover/capsule:opacity-100 motion-reduce:transition-none",
            )}
          >
            <IconTooltipButton label={t("finish")} className={key} onClick={props.onFinish}>
              <Square size={14} className="text-error" fill="currentColor" />
            </IconTooltipButton>
            <IconTooltipButton label={t("discardRecording")} className={key} onClick={props.onDiscard}>
              <Trash2 />
            </IconTooltipButton>
          </span>
        </>
      )}
    </div>
  );
}
