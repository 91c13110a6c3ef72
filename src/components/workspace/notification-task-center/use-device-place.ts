import { useNavigate } from "@tanstack/react-router";
import { snMatches } from "#shared/device-serial.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/transfer.ts";
import { humanizeFileError, isNotFound } from "#src/services/device-files/file-errors.ts";
import { getCurrentLocalServerClient } from "#src/stores/connection/index.ts";
import { type CenterTask, NotConnectedError, useTaskCenterStore } from "#src/stores/task-center/index.ts";
import { inLibrary } from "#src/utils/device-files/library-address.ts";
import { tellTransferFailure } from "./use-task-actions.ts";

/** Leads from a task to the files of its device: to a folder, or to what is selected in it. */
export function useDevicePlace({ deviceSn }: CenterTask): (folder: string, select?: string) => Promise<void> {
  const navigate = useNavigate();
  const close = useTaskCenterStore((state) => state.closeTaskCenterModal);
  return async (folder, select) => {
    const client = getCurrentLocalServerClient();
    if (!client || !snMatches(client.deviceSn, deviceSn)) return tellTransferFailure(new NotConnectedError());
    const cause: unknown = await client.getFileDetail(select ?? folder).then(
      () => undefined,
      (error: unknown) => error,
    );
    // For all else that goes wrong the library has words of its own.
    if (isNotFound(cause)) {
      notify.error(humanizeFileError(cause, t("transfer:actionFailed")), { id: "task-center", cause });
      return;
    }
    close();
    await navigate(inLibrary(folder, select));
  };
}
