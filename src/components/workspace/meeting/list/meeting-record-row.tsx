import { AudioLines, Ellipsis, TriangleAlert } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { RecordingManifest } from "#shared/recordings.ts";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { Dropdown, type MenuItem } from "#src/components/ui/dropdown.tsx";
import { useDevicePlayer } from "#src/hooks/use-device-player.ts";
import { useTranslation } from "#src/i18n/meeting.ts";
import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import { deleteMeeting, processAgain, processAsNew } from "#src/stores/meetings/list/changes.ts";
import { importSound } from "#src/stores/meetings/list/send-file.ts";
import { isUnfinished } from "#src/stores/meetings/list/merge.ts";
import { useMeetingUploads } from "#src/stores/meetings/uploads/state.ts";
import { uploadNow } from "#src/stores/meetings/uploads/uploads.ts";
import { MeetingRow } from "./meeting-row.tsx";
import { clockTime, lengthOf } from "./meeting-times.ts";
import { RenameMeeting } from "./rename-meeting.tsx";
import { LocalUploadStatus, Uploading } from "./upload-status.tsx";

type MeetingRecordRowProps = {
  meeting: Meeting;
  local: RecordingManifest | undefined;
  /** In seconds. With it the row is open at first. */
  heardFrom?: number | undefined;
};

/** A meeting that the device knows. Its sound can be heard in its place. */
export function MeetingRecordRow({ meeting, local, heardFrom }: MeetingRecordRowProps) {
  const { t } = useTranslation("meeting");
  const confirm = useConfirm();
  const client = useLocalServerClient();
  const [isOpen, setOpen] = useState(heardFrom !== undefined);
  const [isRenaming, setRenaming] = useState(false);
  const { id, title, status, audio_path, created_at, duration_sec } = meeting;
  const name = title || t("untitled");
  const remove = async () => {
    const isSure = await confirm({
      appearance: "standard",
      status: "warning",
      title: t("deleteMeetingTitle"),
      description: t("deleteMeetingDescription"),
      confirmLabel: t("deleteRecording"),
      cancelLabel: t("keepRecording"),
      tone: "destructive",
    });
    if (isSure) await deleteMeeting(id);
  };
  const replace = async () => {
    const isSure = await confirm({
      appearance: "standard",
      status: "warning",
      title: t("replaceSoundTitle"),
      description: t("replaceSoundDescription"),
      confirmLabel: t("replaceSoundAction"),
      cancelLabel: t("keepRecording"),
    });
    if (isSure) importSound(meeting);
  };
  const canDo = client !== undefined;
  const lacksSound = !audio_path && status !== "done";
  const isSending = useMeetingUploads((uploads) => id in uploads.running);
  const items: MenuItem[] = [
    { key: "rename", label: t("rename"), disabled: !canDo, onClick: () => setRenaming(true) },
    ...(local
      ? [{ key: "upload", label: t("uploadNow"), disabled: !canDo, onClick: () => uploadNow(local.sessionId) }]
      : []),
    ...(lacksSound && !local && !isSending
      ? [{ key: "sound", label: t("chooseSound"), disabled: !canDo, onClick: () => importSound(meeting) }]
      : []),
    ...(audio_path && !local && !isSending && !isUnfinished(meeting)
      ? [{ key: "sound", label: t("replaceSound"), disabled: !canDo, onClick: () => void replace() }]
      : []),
    ...(status === "done"
      ? [{ key: "again", label: t("processAgain"), disabled: !canDo, onClick: () => void processAsNew(id) }]
      : []),
    { type: "divider", key: "end" },
    { key: "delete", label: t("deleteRecording"), danger: true, disabled: !canDo, onClick: () => void remove() },
  ];
  const subtitle = [clockTime(Date.parse(created_at)), duration_sec ? lengthOf(duration_sec * 1000) : ""];
  return (
    <>
      <MeetingRow
        icon={<AudioLines />}
        title={name}
        subtitle={subtitle.filter(Boolean).join(" · ")}
        state={<MeetingStatus meeting={meeting} local={local} />}
        pressed={isOpen}
        onPress={() => setOpen(!isOpen)}
        menu={
          <Dropdown placement="bottomRight" items={items} onSelect={() => {}}>
            <Button variant="ghost" size="icon-sm" aria-label={t("more")}>
              <Ellipsis />
            </Button>
          </Dropdown>
        }
      />
      {isOpen && <MeetingInShort meeting={meeting} hasSound={audio_path !== ""} heardFrom={heardFrom} />}
      {isRenaming && <RenameMeeting meeting={meeting} onClose={() => setRenaming(false)} />}
    </>
  );
}

function MeetingStatus({ meeting, local }: MeetingRecordRowProps): ReactNode {
  const { t } = useTranslation("meeting");
  const { id, status, audio_path, error_code } = meeting;
  const sent = useMeetingUploads((uploads) => uploads.running[id]);
  if (local) return <LocalUploadStatus recording={local} />;
  if (sent !== undefined) return <Uploading fraction={sent} />;
  if (status === "done" || status === "unknown") return null;
  if (status === "failed") {
    const isSilent = error_code === "no_speech";
    return (
      <span className="relative flex items-center gap-1.5 text-error">
        <TriangleAlert size={14} aria-hidden />
        {t(isSilent ? "errors.noSpeechDetected" : "processingFailed")}
        {!isSilent && audio_path && (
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
  if (status === "recorded" && !audio_path) return t(error_code ? "errors.uploadRequired" : "status.awaitingUpload");
  return (
    <span className="flex items-center gap-3">
      {t(status === "summarizing" ? "status.summarizing" : "status.transcribing")}
      <span className="motion-blink size-1.5 rounded-[1.5px] bg-lamp" aria-hidden />
    </span>
  );
}

/** What came of it, and its sound. */
function MeetingInShort({
  meeting,
  hasSound,
  heardFrom = 0,
}: {
  meeting: Meeting;
  hasSound: boolean;
  heardFrom?: number | undefined;
}) {
  const { t } = useTranslation("meeting");
  const client = useLocalServerClient();
  const [isUnplayable, setUnplayable] = useState(false);
  const { src, onError } = useDevicePlayer(client, hasSound ? meeting.audio_path : undefined, () =>
    setUnplayable(true),
  );
  return (
    <div className="mt-1 mb-3 pl-13">
      {hasSound && !isUnplayable && src ? (
        // Its words are in the transcript.
        // oxlint-disable-next-line jsx-a11y/media-has-caption
        <audio
          controls
          preload={heardFrom ? "metadata" : "none"}
          // A browser begins at the place that an address names.
          src={heardFrom ? `${src}#t=${heardFrom}` : src}
          onError={onError}
          aria-label={meeting.title}
          className="h-10 w-full"
        />
      ) : (
        <p className="text-footnote text-tertiary">{t(hasSound ? "soundAway" : "noSoundYet")}</p>
      )}
    </div>
  );
}
