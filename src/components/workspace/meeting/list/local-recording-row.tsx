import { AudioLines, CloudUpload, Trash2 } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { RECORDING_SOUND_PATH, type RecordingSnapshot } from "#shared/recordings.ts";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { revealUnknownDuration } from "#src/components/preview/kinds/reveal-duration.ts";
import { useTranslation } from "#src/i18n/meeting.ts";
import { discardLocalRecording } from "#src/stores/meetings/recorder/recordings.ts";
import { uploadNow } from "#src/stores/meetings/uploads/uploads.ts";
import { clockTime, lengthOf } from "./meeting-times.ts";
import { LocalUploadStatus, useLongestMs } from "./upload-status.tsx";
import { MeetingRow } from "./meeting-row.tsx";

/** A recording that is still on this computer. It can be heard, and deleted. */
export function LocalRecordingRow({ recording }: { recording: RecordingSnapshot }) {
  const { t } = useTranslation("meeting");
  const confirm = useConfirm();
  const [isOpen, setOpen] = useState(false);
  const { sessionId, title, startedAt, sourceDurationMs } = recording;
  const isImported = recording.durationMs === 0;
  const length = sourceDurationMs ?? recording.durationMs;
  const longestMs = useLongestMs();
  const name = title || t(isImported ? "importedRecording" : "newRecording");
  const remove = async () => {
    const isSure = await confirm({
      appearance: "standard",
      status: "warning",
      title: t("deleteRecordingTitle"),
      description: t("deleteRecordingDescription"),
      confirmLabel: t("deleteRecording"),
      cancelLabel: t("keepRecording"),
      tone: "destructive",
    });
    if (isSure) await discardLocalRecording(recording);
  };
  return (
    <>
      <MeetingRow
        icon={<AudioLines />}
        title={name}
        subtitle={[clockTime(startedAt), length ? lengthOf(length) : ""].filter(Boolean).join(" · ")}
        state={<LocalUploadStatus recording={recording} />}
        pressed={isOpen}
        onPress={() => setOpen(!isOpen)}
        menu={[
          // One that is too long stays here, however often it is sent.
          ...(length > longestMs
            ? []
            : [
                { key: "upload", label: t("uploadNow"), icon: <CloudUpload />, onClick: () => uploadNow(sessionId) },
                { type: "divider" as const, key: "end" },
              ]),
          { key: "delete", label: t("deleteRecording"), icon: <Trash2 />, danger: true, onClick: () => void remove() },
        ]}
      />
      {isOpen && <Player address={`${RECORDING_SOUND_PATH}/${sessionId}`} label={name} />}
    </>
  );
}

function Player({ address, label }: { address: string; label: string }) {
  const audio = useRef<HTMLAudioElement>(null);
  // A recording doesn't say how long it is before its end was looked at.
  useEffect(() => {
    const media = audio.current;
    if (!media) return undefined;
    let end: (() => void) | undefined;
    const look = () => (end ??= revealUnknownDuration(media, () => {}));
    media.addEventListener("loadedmetadata", look, { once: true });
    return () => end?.();
  }, []);
  return (
    // A meeting has no captions before its device has written them.
    // oxlint-disable-next-line jsx-a11y/media-has-caption
    <audio ref={audio} controls src={address} aria-label={label} className="my-2 h-10 w-full" />
  );
}
