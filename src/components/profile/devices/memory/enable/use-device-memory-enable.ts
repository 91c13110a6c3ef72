import { useEffect, useState } from "react";
import { isNothingPossible } from "#shared/memory/capture.ts";
import { waitAtMost } from "#shared/within-time.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/memory.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { usePortableMemoryStore } from "#src/stores/portable-memory/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { again } from "#src/services/page/again.ts";
import { hasRequiredMemoryPermission } from "./permission-rows.tsx";

export type DeviceMemoryEnable = ReturnType<typeof useDeviceMemoryEnable>;

const LOOK_AGAIN_MS = 1000;
/** Within that time the collector has begun, and told what it can do. */
const TOLD_WITHIN_MS = 10_000;
/** The memory goes off again by itself, so there is time to read why. */
const REASON_MS = 10_000;

/** Whether the memory that was just switched on can note anything here. Who doesn't hear of it takes it for possible. */
async function canNote(accountId: string): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const look = ({ snapshot }: ReturnType<typeof usePortableMemoryStore.getState>) => {
    if (!snapshot?.enabled || snapshot.accountId !== accountId) return resolve(true);
    const { capabilities, status } = snapshot;
    if (capabilities && status !== "disabled") resolve(!isNothingPossible(capabilities));
  };
  const end = usePortableMemoryStore.subscribe(look);
  look(usePortableMemoryStore.getState());
  return waitAtMost(TOLD_WITHIN_MS, promise, true).finally(end);
}

/** Switches the memory of whoever is signed in, wherever that is offered. */
export function useDeviceMemoryEnable() {
  const { t } = useTranslation("memory");
  const accountId = useAuthStore(({ userInfo }) => userInfo?.sub);
  const { available, snapshot, ensureInit, setEnabled, refreshPermissions } = usePortableMemoryStore();
  /** For whom the system's settings are being changed. */
  const [setupOwner, setSetupOwner] = useState<string>();
  /** It was switched on, and nobody knows yet whether it can note anything; or it can't. */
  const [trial, setTrial] = useState<"running" | "failed">();
  const isCurrent = accountId !== undefined && snapshot?.accountId === accountId;
  const setupOpen = isCurrent && setupOwner === accountId;
  useEffect(() => {
    ensureInit();
    void refreshPermissions();
  }, [ensureInit, refreshPermissions]);
  useEffect(() => {
    if (!setupOpen) return;
    const rest = again(LOOK_AGAIN_MS, () => void refreshPermissions());
    return () => {
      rest();
      void desktop()
        ?.portableMemory?.closePermissionGuide?.()
        .catch(() => {});
    };
  }, [setupOpen, refreshPermissions]);

  /** Answers whether it is so now. */
  const change = async (next: boolean): Promise<boolean> => {
    setSetupOwner(undefined);
    setTrial(next ? "running" : undefined);
    const isDone = isCurrent && (await setEnabled(next, accountId));
    if (!isDone) notify.error(t("master.failed"));
    if (isDone && next && !(await canNote(accountId))) {
      await setEnabled(false, accountId);
      notify.warning(t("master.impossible"), { duration: REASON_MS });
      setTrial("failed");
      return false;
    }
    setTrial(undefined);
    return isDone;
  };
  const isAllowed = snapshot !== null && hasRequiredMemoryPermission(snapshot);
  return {
    available,
    snapshot,
    accountId,
    isCurrent,
    enabled: isCurrent && snapshot.enabled && trial !== "running",
    isStarting: trial === "running",
    isImpossible: trial === "failed",
    setupOpen,
    setSetupOpen: (isOpen: boolean) => setSetupOwner(isOpen ? accountId : undefined),
    onCheckedChange: async (next: boolean): Promise<boolean> => {
      if (!next || isAllowed || !isCurrent) return change(next);
      setSetupOwner(accountId);
      return false;
    },
    confirmEnable: async (): Promise<boolean> => isAllowed && change(true),
  };
}
