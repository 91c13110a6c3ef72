import { useCallback, useSyncExternalStore } from "react";
import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/snapshot.ts";
import type { SnapshotApi } from "#src/services/local-server/domains/snapshots.ts";
import {
  readSnapshotHistory,
  recordSnapshotFailure,
  recordSnapshotSuccess,
  snapshotHistoryScope,
  subscribeSnapshotHistory,
} from "#src/stores/snapshots/failure-history.ts";
import { neverReachedDevice, snapshotRequestUnconfirmedReason } from "#src/stores/snapshots/outcome.ts";
import { useSnapshotStore } from "#src/stores/snapshots/store.ts";
import { getSnapshotCreateErrorReason } from "./failure-texts.ts";

export type CaptureStatus = "pending" | "done" | "unconfirmed" | "failed";

/** Takes a snapshot of a folder, and knows how that went lately. */
export function useManualSnapshotCapture(deviceSn: string | undefined) {
  const scope = snapshotHistoryScope(deviceSn);
  const historyByTarget = useSyncExternalStore(subscribeSnapshotHistory, () => readSnapshotHistory(scope));

  /** True only when it was taken and the one who asked still looks at the device. */
  const captureSnapshot = useCallback(
    async (
      api: SnapshotApi,
      targetId: string,
      isCurrent: () => boolean,
      onStatus: (targetId: string, status: CaptureStatus) => void,
    ): Promise<boolean> => {
      const takenAt = Math.floor(Date.now() / 1000);
      let snapshotId: string | undefined;
      let failure: unknown;
      onStatus(targetId, "pending");
      try {
        const begun = await api.createManualSnapshot(undefined, targetId);
        snapshotId = begun.snapshotId;
        if (!isCurrent()) return false;
        const task = await useSnapshotStore.getState().pollTaskUntilDone(api, begun.taskId);
        if (task.status === "done") {
          recordSnapshotSuccess(scope, targetId);
          if (!isCurrent()) return false;
          onStatus(targetId, "done");
          notify.success(t("snapshot:createDone"), { description: t("snapshot:createDoneDesc") });
          return true;
        }
        failure = task;
      } catch (error) {
        const mayHaveRun = !neverReachedDevice(error) && snapshotRequestUnconfirmedReason(error) !== null;
        if (snapshotId !== undefined || mayHaveRun) {
          if (!isCurrent()) return false;
          onStatus(targetId, "unconfirmed");
          notify.warning(t("snapshot:createUnknown"), { description: t("snapshot:createUnknownDesc") });
          return false;
        }
        failure = error;
      }
      const reason = getSnapshotCreateErrorReason(failure);
      recordSnapshotFailure(scope, targetId, { takenAt, reason, ...(snapshotId && { snapshotId }) });
      if (!isCurrent()) return false;
      onStatus(targetId, "failed");
      notify.error(t("snapshot:createFailed"), { description: reason });
      return false;
    },
    [scope],
  );
  return { captureSnapshot, historyByTarget };
}
