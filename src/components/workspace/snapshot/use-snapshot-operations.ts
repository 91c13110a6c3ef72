import { useEffect, useRef, useState } from "react";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { APP_TOAST_DURATION_MS, notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/snapshot.ts";
import { changeFailureText } from "#src/services/local-server/index.ts";
import type {
  RestoreRequest,
  Snapshot,
  SnapshotApi,
  SnapshotNode,
  SnapshotTarget,
} from "#src/services/local-server/domains/snapshots.ts";
import {
  snapshotRequestUnconfirmedReason,
  SnapshotRestoreNotStartedError,
  snapshotRestoreUnconfirmedReason,
} from "#src/stores/snapshots/outcome.ts";
import { useSnapshotStore } from "#src/stores/snapshots/store.ts";
import { snapshotErrorDescription } from "./failure-texts.ts";
import { formatSnapshotTime } from "./labels.ts";
import { useManualSnapshotCapture } from "./use-manual-snapshot-capture.ts";

const UNCLEAR = {
  connection: "restoreConnectionInterrupted",
  timeout: "restoreWaitTimedOut",
  unknown: "restoreCheckFilesLater",
} as const;

/**
 * What the user can do with the snapshots of a device. One thing at a time, each asked about before. What ends after the
 * device was changed is told, but touches no list of the next one.
 */
export function useSnapshotOperations(api: SnapshotApi, onRestored: (target: SnapshotTarget) => void) {
  const confirm = useConfirm();
  const { captureSnapshot, historyByTarget } = useManualSnapshotCapture(api.deviceSn);
  const [busy, setBusy] = useState<"capture" | "restore" | "delete" | "edit">();
  const current = useRef<SnapshotApi | null>(null);
  useEffect(() => {
    current.current = api;
    return () => {
      current.current = null;
    };
  }, [api]);
  /** Its device is still looked at, maybe on another way. */
  const isCurrent = () => current.current !== null;
  const latest = () => current.current ?? api;
  const store = useSnapshotStore.getState;
  const isProtected = useSnapshotStore(({ config }) => config?.enabled ?? true);
  /** Whether a snapshot of it can be taken now. */
  const canCapture = ({ enabled, isDetached }: SnapshotTarget): boolean => isProtected && enabled && !isDetached;

  const run = async (kind: NonNullable<typeof busy>, work: () => Promise<void>) => {
    if (busy) {
      notify.info(t("snapshot:operationBusy"));
      return;
    }
    setBusy(kind);
    try {
      await work();
    } finally {
      setBusy(undefined);
    }
  };
  const readAgain = async (target: SnapshotTarget) => {
    if (!isCurrent()) return;
    const isShown = store().snapshotsTargetId === target.id;
    await Promise.all([store().loadTargets(latest()), isShown && store().loadInitialSnapshots(latest(), target.id)]);
  };

  /** Whether anything is protected has to be right, so after a lost answer the device itself tells. */
  const switched = async (work: () => Promise<void>, isNow: () => boolean) => {
    try {
      await work();
    } catch (error) {
      if (!isCurrent() || snapshotRequestUnconfirmedReason(error) === null) throw error;
      await Promise.all([store().loadTargets(latest()), store().loadConfig(latest())]);
      if (!isNow()) throw error;
      return;
    }
    if (isCurrent()) await store().loadTargets(latest());
  };

  const capture = (target: SnapshotTarget) =>
    run("capture", async () => {
      if (!canCapture(target)) return;
      await captureSnapshot(latest(), target.id, isCurrent, () => {});
      // One that nobody is sure of may be there.
      await readAgain(target);
    });

  const bringBack = (
    target: SnapshotTarget,
    snapshot: Snapshot,
    request: RestoreRequest,
    texts: { done: string; failed: string },
  ) =>
    run("restore", async () => {
      const id = notify.loading(t("snapshot:restoreInProgress"));
      const said = { id, duration: APP_TOAST_DURATION_MS };
      try {
        await store().restoreSnapshot(latest(), snapshot.id, request);
        notify.success(texts.done, { ...said, description: t("snapshot:restoreDoneDesc") });
      } catch (error) {
        const reason = snapshotRestoreUnconfirmedReason(error);
        const isUnsent = error instanceof SnapshotRestoreNotStartedError;
        if (reason)
          notify.warning(t("snapshot:restoreResultUnconfirmed"), {
            ...said,
            description: t(`snapshot:${UNCLEAR[reason]}`),
          });
        else
          notify.error(texts.failed, {
            ...said,
            description: isUnsent ? t("snapshot:restoreRequestNotSent") : snapshotErrorDescription(error),
          });
        // What may have happened is looked for, too.
        if (!reason) return;
      }
      onRestored(target);
      await readAgain(target);
    });

  return {
    busy,
    historyByTarget,
    canCapture,
    capture,
    restore: async (target: SnapshotTarget, snapshot: Snapshot) => {
      const isSure = await confirm({
        title: t("snapshot:restoreTitle", { name: target.name }),
        description: t("snapshot:restoreDesc", { time: formatSnapshotTime(snapshot.takenAt) }),
        confirmLabel: t("snapshot:restoreConfirm"),
      });
      const texts = { done: t("snapshot:restoreDone", { name: target.name }), failed: t("snapshot:restoreFailed") };
      if (isSure) await bringBack(target, snapshot, { granularity: "full" }, texts);
    },
    restoreEntry: async (target: SnapshotTarget, snapshot: Snapshot, { name, path, isDir }: SnapshotNode) => {
      const isSure = await confirm({
        title: t("snapshot:restoreItemTitle", { name }),
        description: t("snapshot:restoreItemDesc", { time: formatSnapshotTime(snapshot.takenAt) }),
        confirmLabel: t("snapshot:restoreItemConfirm"),
      });
      const texts = {
        done: t("snapshot:restoreItemDone", { name }),
        failed: t("snapshot:restoreItemFailed", { name }),
      };
      if (isSure) await bringBack(target, snapshot, { granularity: isDir ? "folder" : "file", path }, texts);
    },
    /** True once it is gone for certain. */
    remove: async (target: SnapshotTarget, snapshot: Snapshot) => {
      let isGone = false;
      const isSure = await confirm({
        title: t("snapshot:deleteTitle"),
        description: t("snapshot:deleteDesc", { time: formatSnapshotTime(snapshot.takenAt) }),
        confirmLabel: t("snapshot:deleteConfirm"),
        tone: "destructive",
        status: "warning",
      });
      if (!isSure) return false;
      await run("delete", async () => {
        try {
          await store().deleteSnapshotLocal(latest(), snapshot.id);
          isGone = true;
          notify.success(t("snapshot:deleteDone"));
        } catch (error) {
          // A lost answer is no failure: the list says what is left.
          if (snapshotRestoreUnconfirmedReason(error)) notify.warning(t("snapshot:deleteUnknown"));
          else notify.error(t("snapshot:deleteFailed"), { description: snapshotErrorDescription(error) });
        }
        await readAgain(target);
      });
      return isGone;
    },
    /** True once it is saved. What the user left as it was may have been changed elsewhere, and isn't sent. */
    edit: async (snapshot: Snapshot, wanted: Pick<Snapshot, "description" | "keepForever">) => {
      const description = wanted.description.trim();
      const change = {
        ...(description !== snapshot.description && { description }),
        ...(wanted.keepForever !== snapshot.keepForever && { keepForever: wanted.keepForever }),
      };
      if (Object.keys(change).length === 0) return true;
      let isSaved = false;
      await run("edit", async () => {
        try {
          await store().updateSnapshot(latest(), snapshot.id, change);
          isSaved = true;
          notify.success(t("snapshot:editDone"));
        } catch (cause) {
          notify.error(changeFailureText(cause, t("snapshot:editFailed")), { cause });
        }
      });
      return isSaved;
    },
    protect: async (target: SnapshotTarget, enabled: boolean) => {
      if (target.isDetached) return;
      const { name } = target;
      if (!enabled) {
        const isSure = await confirm({
          title: t("snapshot:targetDisableTitle", { name }),
          description: t("snapshot:targetDisableDesc"),
          confirmLabel: t("snapshot:targetDisableConfirm"),
        });
        if (!isSure) return;
      }
      try {
        const isNow = () => store().targets.find(({ id }) => id === target.id)?.enabled === enabled;
        await switched(() => store().setTargetEnabled(latest(), target.id, enabled), isNow);
        notify.success(t(enabled ? "snapshot:targetEnableDone" : "snapshot:targetDisableDone", { name }));
      } catch (cause) {
        notify.error(changeFailureText(cause, t("snapshot:targetToggleFailed", { name })), { cause });
      }
    },
    protectAll: async (enabled: boolean) => {
      if (!enabled) {
        const isSure = await confirm({
          title: t("snapshot:globalDisableTitle"),
          description: t("snapshot:globalDisableDesc"),
          confirmLabel: t("snapshot:globalDisableConfirm"),
        });
        if (!isSure) return;
      }
      try {
        const isNow = () => store().config?.enabled === enabled;
        await switched(() => store().setProtection(latest(), enabled, { cascadeTargets: enabled }), isNow);
        notify.success(t(enabled ? "snapshot:globalEnableDone" : "snapshot:globalDisableDone"));
      } catch (cause) {
        notify.error(changeFailureText(cause, t("snapshot:globalToggleFailed")), { cause });
      }
    },
  };
}
export type SnapshotOperations = ReturnType<typeof useSnapshotOperations>;
