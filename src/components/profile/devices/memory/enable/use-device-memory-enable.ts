import { useEffect, useState } from "react";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/memory.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { usePortableMemoryStore } from "#src/stores/portable-memory/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { again } from "#src/services/page/again.ts";
import { hasRequiredMemoryPermission } from "./permission-rows.tsx";

export type DeviceMemoryEnable = ReturnType<typeof useDeviceMemoryEnable>;

const LOOK_AGAIN_MS = 1000;

/** Switches the memory of whoever is signed in, wherever that is offered. */
export function useDeviceMemoryEnable() {
  const { t } = useTranslation("memory");
  const accountId = useAuthStore(({ userInfo }) => userInfo?.sub);
  const { available, snapshot, ensureInit, setEnabled, refreshPermissions } = usePortableMemoryStore();
  /** For whom the system's settings are being changed. */
  const [setupOwner, setSetupOwner] = useState<string>();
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
    const isDone = isCurrent && (await setEnabled(next, accountId));
    if (!isDone) notify.error(t("master.failed"));
    return isDone;
  };
  const isAllowed = snapshot !== null && hasRequiredMemoryPermission(snapshot);
  return {
    available,
    snapshot,
    accountId,
    isCurrent,
    enabled: isCurrent && snapshot.enabled,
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
