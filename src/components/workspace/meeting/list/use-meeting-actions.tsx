import { AudioLines, CloudUpload, Download, Pencil, RefreshCw, Trash2 } from "lucide-react";
import { type ReactNode, useState } from "react";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import type { MenuItem } from "#src/components/ui/dropdown.tsx";
import { useTranslation } from "#src/i18n/meeting.ts";
import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import { deleteMeeting, processAsNew } from "#src/stores/meetings/list/changes.ts";
import { useMeetingList } from "#src/stores/meetings/list/list.ts";
import { isUnfinished } from "#src/stores/meetings/list/merge.ts";
import { importSound } from "#src/stores/meetings/list/send-file.ts";
import { discardLocalRecording } from "#src/stores/meetings/recorder/recordings.ts";
import { useMeetingRecorder } from "#src/stores/meetings/recorder/state.ts";
import { useMeetingUploads } from "#src/stores/meetings/uploads/state.ts";
import { uploadNow } from "#src/stores/meetings/uploads/uploads.ts";
import { safeMeetingAudioDownloadFilename } from "#src/utils/meetings/export/file-names.ts";
import { RenameMeeting } from "./rename-meeting.tsx";

/** What can be done with a meeting, in the list and on its own page. */
export function useMeetingActions(meeting: Meeting, onDeleted?: () => void): { items: MenuItem[]; dialogs: ReactNode } {
  const { t } = useTranslation("meeting");
  const confirm = useConfirm();
  const client = useLocalServerClient();
  const canDo = client !== undefined;
  const [isRenaming, setRenaming] = useState(false);
  const { id, title, status, audio_path } = meeting;
  const local = useMeetingRecorder(({ recoverable }) => recoverable?.find(({ meetingId }) => meetingId === id));
  const canProcessAgain = useMeetingList(({ offers }) => offers?.meeting_retry_as_new === true);
  const isSending = useMeetingUploads((uploads) => id in uploads.running);
  const remove = async () => {
    const isSure = await confirm({
      appearance: "standard",
      status: "warning",
      title: t("deleteMeetingTitle"),
      description: t(local && !audio_path ? "deleteRecordingDescription" : "deleteMeetingDescription"),
      confirmLabel: t("deleteRecording"),
      cancelLabel: t("keepRecording"),
      tone: "destructive",
    });
    if (!isSure || !(await deleteMeeting(id))) return;
    onDeleted?.();
    const { recoverable } = useMeetingRecorder.getState();
    // It may have come home while the user was asked, and went with the meeting then.
    if (!local || !recoverable?.some(({ sessionId }) => sessionId === local.sessionId)) return;
    // Its device knows already.
    const { meetingId: _, ...rest } = local;
    await discardLocalRecording(rest);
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
  const save = async () => {
    const { downloadFile } = await import("#src/components/preview/download-file.ts");
    if (client) await downloadFile(client, audio_path, safeMeetingAudioDownloadFilename(title, audio_path));
  };
  const canTakeSound = !local && !isSending && !isUnfinished(meeting);
  const items: MenuItem[] = [
    { key: "rename", label: t("rename"), icon: <Pencil />, disabled: !canDo, onClick: () => setRenaming(true) },
    ...(local
      ? [
          {
            key: "upload",
            label: t("uploadNow"),
            icon: <CloudUpload />,
            disabled: !canDo,
            onClick: () => uploadNow(local.sessionId),
          },
        ]
      : []),
    ...(audio_path
      ? [{ key: "save", label: t("saveSound"), icon: <Download />, disabled: !canDo, onClick: () => void save() }]
      : []),
    ...(canTakeSound && !audio_path && status !== "done"
      ? [
          {
            key: "sound",
            label: t("chooseSound"),
            icon: <AudioLines />,
            disabled: !canDo,
            onClick: () => importSound(meeting),
          },
        ]
      : []),
    ...(canTakeSound && audio_path
      ? [
          {
            key: "sound",
            label: t("replaceSound"),
            icon: <AudioLines />,
            disabled: !canDo,
            onClick: () => void replace(),
          },
        ]
      : []),
    ...(status === "done" && canProcessAgain
      ? [
          {
            key: "again",
            label: t("processAgain"),
            icon: <RefreshCw />,
            disabled: !canDo,
            onClick: () => void processAsNew(id),
          },
        ]
      : []),
    { type: "divider", key: "end" },
    {
      key: "delete",
      label: t("deleteRecording"),
      icon: <Trash2 />,
      danger: true,
      disabled: !canDo || isSending,
      onClick: () => void remove(),
    },
  ];
  return { items, dialogs: isRenaming && <RenameMeeting meeting={meeting} onClose={() => setRenaming(false)} /> };
}
