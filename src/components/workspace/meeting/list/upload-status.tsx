import { TriangleAlert } from "lucide-react";
import type { RecordingSnapshot } from "#shared/recordings.ts";
import { Button } from "#src/components/ui/button.tsx";
import { Progress } from "#src/components/ui/progress.tsx";
import { useTranslation } from "#src/i18n/meeting.ts";
import { useMeetingList } from "#src/stores/meetings/list/list.ts";
import { USUAL_LIMIT_S } from "#src/stores/meetings/recorder/context.ts";
import { useMeetingUploads } from "#src/stores/meetings/uploads/state.ts";
import { uploadNow } from "#src/stores/meetings/uploads/uploads.ts";
import { useNow } from "#src/hooks/use-now.ts";
import { lengthOf } from "./meeting-times.ts";

/** Seconds until the time, told each second as long as there is one. */
function useMeetingSyncCountdown(dueAt: number | undefined): number {
  const now = useNow(1000, dueAt !== undefined);
  return dueAt === undefined ? 0 : Math.max(0, Math.ceil((dueAt - now) / 1000));
}

export function Uploading({ fraction }: { fraction: number }) {
  const { t } = useTranslation("meeting");
  return (
    <span className="flex items-center gap-3">
      {t("status.uploading", { percent: Math.floor(fraction * 100) })}
      <Progress value={fraction} ariaLabel={t("status.uploadingLabel")} className="w-26 max-md:hidden" />
    </span>
  );
}

/** How long a recording may be for the device in use. Those that don't tell take as much as all others. */
export const useLongestMs = (): number =>
  1000 * useMeetingList(({ offers }) => offers?.max_audio_duration_sec ?? USUAL_LIMIT_S);

/** Where a recording stands on its way from this computer to its device. */
export function LocalUploadStatus({ recording }: { recording: RecordingSnapshot }) {
  const { t } = useTranslation("meeting");
  const { sessionId, attachErrorCode } = recording;
  const running = useMeetingUploads((uploads) => uploads.running[sessionId]);
  const retry = useMeetingUploads((uploads) => uploads.retries[sessionId]);
  const refused = useMeetingUploads((uploads) => uploads.refused[sessionId]) ?? attachErrorCode?.toLowerCase();
  const longestMs = useLongestMs();
  const seconds = useMeetingSyncCountdown(running === undefined ? retry?.dueAt : undefined);
  if (running !== undefined) return <Uploading fraction={running} />;
  if (refused !== undefined) {
    const reasons = ["too_long", "storage_full", "meeting_gone", "source_missing", "unavailable"] as const;
    const reason = reasons.find((known) => known === refused) ?? "rejected";
    return (
      <span className="relative flex items-center gap-1.5 text-error">
        <TriangleAlert size={14} aria-hidden />
        {t(`refused.${reason}`, { length: lengthOf(longestMs) })}
        {/* There may be room again, and nobody else finds out. */}
        {reason === "storage_full" && (
          <Button
            variant="link"
            size="auto"
            className="ml-1.5 text-footnote text-error underline"
            onClick={() => uploadNow(sessionId)}
          >
            {t("sendAgain")}
          </Button>
        )}
      </span>
    );
  }
  if (retry?.reason === "auth") return t("status.signInAgain");
  return retry ? t("status.retrying", { attempt: retry.attempt + 1, seconds }) : t("status.pendingUpload");
}
