import { useNavigate } from "@tanstack/react-router";
import { AudioLines, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import type { RecordingSnapshot } from "#shared/recordings.ts";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/meeting.ts";
import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";
import { processAgain } from "#src/stores/meetings/list/changes.ts";
import { isMeetingCreditFailure } from "#src/stores/meetings/credit-failure.ts";
import { useMeetingUploads } from "#src/stores/meetings/uploads/state.ts";
import { failureOf } from "#src/services/meetings/failure.ts";
import { MeetingRow } from "./meeting-row.tsx";
import { clockTime, lengthOf } from "./meeting-times.ts";
import { untitledLabel } from "./untitled.ts";
import { LocalUploadStatus, Uploading } from "./upload-status.tsx";
import { useMeetingActions } from "./use-meeting-actions.tsx";

type MeetingRecordRowProps = { meeting: Meeting; local: RecordingSnapshot | undefined };

/** A meeting that the device knows. A press opens its page. */
export function MeetingRecordRow({ meeting, local }: MeetingRecordRowProps) {
  const { t } = useTranslation("meeting");
  const navigate = useNavigate();
  const { items, dialogs } = useMeetingActions(meeting);
  const { id, title, created_at, duration_sec } = meeting;
  // The device measures it once it has the sound.
  const length = duration_sec ? duration_sec * 1000 : (local?.sourceDurationMs ?? local?.durationMs);
  const subtitle = [clockTime(Date.parse(created_at)), length ? lengthOf(length) : ""];
  return (
    <>
      <MeetingRow
        icon={<AudioLines />}
        title={title || t(untitledLabel(meeting))}
        subtitle={subtitle.filter(Boolean).join(" · ")}
        state={<MeetingStatus meeting={meeting} local={local} />}
        onPress={() => void navigate({ to: "/workspace/meetings", search: { meetingId: id } })}
        menu={items}
      />
      {dialogs}
    </>
  );
}

function MeetingStatus({ meeting, local }: MeetingRecordRowProps): ReactNode {
  const { t } = useTranslation("meeting");
  const { id, status, audio_path } = meeting;
  const sent = useMeetingUploads((uploads) => uploads.running[id]);
  if (local) return <LocalUploadStatus recording={local} />;
  if (sent !== undefined) return <Uploading fraction={sent} />;
  if (status === "done" || status === "unknown") return null;
  const failure = failureOf(meeting);
  if (failure) {
    return (
      <span className="relative flex items-center gap-1.5 text-error">
        <TriangleAlert size={14} aria-hidden />
        {t(isMeetingCreditFailure(meeting) ? "errors.creditsUsedUp" : failure.messageKey)}
        {failure.retryable && (
          <Button
            variant="link"
            size="auto"
            className="ml-1.5 text-footnote text-error underline"
            onClick={() => void processAgain(id)}
          >
            {t("tryAgain")}
          </Button>
        )}
      </span>
    );
  }
  if (status === "recorded" && !audio_path) return t("status.awaitingUpload");
  return (
    <span className="flex items-center gap-3">
      {t(status === "summarizing" ? "status.summarizing" : "status.transcribing")}
      <span className="motion-blink size-1.5 rounded-[1.5px] bg-lamp" aria-hidden />
    </span>
  );
}
