import { useNavigate } from "@tanstack/react-router";
import { type DragEvent, type ReactNode, useRef, useState } from "react";
import { notify } from "#src/components/ui/notify.tsx";
import "#src/i18n/content.ts";
import { t } from "#src/i18n/transfer.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { notifyFileOpError } from "#src/stores/device-files/file-operations.ts";
import { type UploadKind, uploadSorted } from "#src/stores/device-files/sorted-uploads.ts";
import { desktopTasksAvailable } from "#src/stores/task-center/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { pathName } from "#src/utils/device-files/paths.ts";
import { collectDroppedItems, planDropUpload } from "#src/utils/device-files/drop-upload.ts";
import { inLibrary } from "#src/utils/device-files/library-address.ts";
import { rootLabels } from "#src/utils/device-files/root-labels.ts";
import { formatNasFileDisplayPath } from "#src/utils/device-files/space-paths.ts";
import { withCommas } from "#src/utils/with-commas.ts";
import { ContentUploadSheet } from "./content-upload-sheet.tsx";

type ContentUpload = {
  choose: () => void;
  /** For the part of the page onto which files can be dropped. It has to be positioned. */
  area: {
    "data-dropping": true | undefined;
    onDragStart: (event: DragEvent) => void;
    onDragOver: (event: DragEvent) => void;
    onDragLeave: (event: DragEvent) => void;
    onDrop: (event: DragEvent) => void;
  };
  /** Has to be in the page, within that part. */
  element: ReactNode;
};

/** Brings files of this computer to the folders of their kinds. */
export function useContentUpload(client: LocalServerClient, onUploaded: () => void): ContentUpload {
  const navigate = useNavigate();
  const [isOpen, setOpen] = useState(false);
  const [isOver, setOver] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  const asked = useRef<UploadKind>("file");

  const bring = async (incoming: Parameters<typeof uploadSorted>[1], kind: UploadKind) => {
    const elsewhere = await uploadSorted(client, incoming, kind, onUploaded);
    const [first] = elsewhere;
    if (!first) return;
    const count = elsewhere.reduce((sum, one) => sum + one.count, 0);
    const names = elsewhere.map(({ dir }) => pathName(formatNasFileDisplayPath(dir, undefined, rootLabels())));
    notify.info(t("content:uploadSheet.elsewhere", { count, places: withCommas(names, "names") }), {
      action: { label: t("transfer:show"), onClick: () => void navigate(inLibrary(first.dir)) },
    });
  };
  const pick = async (kind: UploadKind | "folder") => {
    setOpen(false);
    const dialogs = desktop()?.dialogs;
    const isFolder = kind === "folder";
    const choosing = desktopTasksAvailable()
      ? isFolder
        ? dialogs?.selectUploadFolder?.()
        : dialogs?.selectUploadFiles?.(kind === "image")
      : undefined;
    if (choosing) {
      const { canceled, paths } = await choosing.catch((error: unknown) => {
        notifyFileOpError(error, t("content:uploadSheet.uploadFailed"));
        return { canceled: true, paths: [] };
      });
      // Whoever moves them measures them.
      const sources = paths.map((path) => ({ path, name: pathName(path), size: 0, isDirectory: isFolder }));
      if (!canceled) await bring({ sources }, isFolder ? "file" : kind);
    } else if (field.current && !isFolder) {
      asked.current = kind;
      field.current.accept = kind === "image" ? "image/*,video/*,.heic,.heif,.mkv" : "";
      field.current.click();
    }
  };
  const onChosen = () => {
    const files = [...(field.current?.files ?? [])];
    // The same files can be chosen again.
    if (field.current) field.current.value = "";
    if (files.length > 0) void bring({ files }, asked.current);
  };
  const onDrop = (event: DragEvent) => {
    setOver(false);
    if (!event.dataTransfer.types.includes("Files")) return;
    event.preventDefault();
    setOpen(false);
    const { items, lostDirectories } = collectDroppedItems(event.dataTransfer);
    const plan = planDropUpload(items, {
      canWrite: true,
      desktopAvailable: desktopTasksAvailable(),
    });
    const lost = lostDirectories + (plan.kind === "web" ? plan.skippedDirectories : 0);
    if (lost > 0) notify.info(t("content:files.folderUploadUnavailable"));
    if (plan.kind === "web" || plan.kind === "desktop") void bring(plan, "file");
  };

  return {
    choose: () => setOpen(true),
    area: {
      "data-dropping": isOver || undefined,
      // A browser takes a cover that slips from the hand for a file, and the device would get it once more.
      onDragStart: (event) => event.target instanceof HTMLImageElement && event.preventDefault(),
      onDragOver: (event) => {
        if (!event.dataTransfer.types.includes("Files")) return;
        event.preventDefault();
        setOver(true);
      },
      onDragLeave: ({ currentTarget, relatedTarget }) => {
        if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setOver(false);
      },
      onDrop,
    },
    element: (
      <>
        <input ref={field} type="file" hidden multiple onChange={onChosen} />
        <ContentUploadSheet
          client={client}
          open={isOpen}
          onPick={(kind) => void pick(kind)}
          onClose={() => setOpen(false)}
          onUploaded={onUploaded}
        />
      </>
    ),
  };
}
