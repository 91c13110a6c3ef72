import { useRef } from "react";
import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/content.ts";
import "#src/i18n/error.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useContextTreeStore } from "#src/stores/context-library/store.ts";
import { uploadBrowserFiles } from "#src/stores/device-files/page-uploads.ts";
import { collectDroppedItems, planDropUpload } from "../../content/drop-upload.ts";

type UploadsInput = {
  client: LocalServerClient | null;
  readOnlyFor: (path: string) => boolean;
  onMutated: (dirs: readonly string[]) => void;
};

/** Brings files of this computer into folders of the device. */
export function useUploads({ client, readOnlyFor, onMutated }: UploadsInput) {
  const field = useRef<HTMLInputElement>(null);
  const target = useRef<{ client: LocalServerClient; dir: string }>(null);

  const upload = async (to: LocalServerClient, dir: string, files: readonly File[]) => {
    if (!(await uploadBrowserFiles(to, dir, files))) return;
    // They are seen where they have gone.
    useContextTreeStore.getState().expand(dir);
    onMutated([dir]);
  };
  return {
    field,
    choose: (dir: string) => {
      if (!client || readOnlyFor(dir)) return;
      target.current = { client, dir };
      field.current?.click();
    },
    /** The connection may have been made anew while the user was choosing; the device is the same. */
    onChosen: () => {
      const files = [...(field.current?.files ?? [])];
      // The same files can be chosen again.
      if (field.current) field.current.value = "";
      const chosen = target.current;
      target.current = null;
      if (chosen && files.length > 0 && !readOnlyFor(chosen.dir)) void upload(chosen.client, chosen.dir, files);
    },
    drop: (dir: string, transfer: DataTransfer) => {
      if (!client) return;
      const { items, lostDirectories } = collectDroppedItems(transfer);
      const options = { canWrite: !readOnlyFor(dir), desktopAvailable: false, getLocalPath: () => undefined };
      const plan = planDropUpload(items, options);
      if (plan.kind === "rejected") notify.error(t("error:file.readOnly"));
      if (plan.kind !== "web") return;
      if (plan.skippedDirectories + lostDirectories > 0) notify.info(t("content:files.folderUploadUnavailable"));
      void upload(client, dir, plan.files);
    },
  };
}
