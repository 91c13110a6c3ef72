import { useEffect } from "react";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/memory.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { usePortableMemoryStore } from "#src/stores/portable-memory/index.ts";

export type DeviceMemoryEnable = ReturnType<typeof useDeviceMemoryEnable>;

/** Switches the memory of whoever is signed in, wherever that is offered. */
export function useDeviceMemoryEnable() {
  const { t } = useTranslation("memory");
  const accountId = useAuthStore(({ userInfo }) => userInfo?.sub);
  const { available, snapshot, ensureInit, setEnabled } = usePortableMemoryStore();
  useEffect(ensureInit, [ensureInit]);
  const isCurrent = accountId !== undefined && snapshot?.accountId === accountId;
  return {
    available,
    snapshot,
    accountId,
    isCurrent,
    enabled: isCurrent && snapshot.enabled,
    /** Answers whether it is so now. */
    onCheckedChange: async (next: boolean): Promise<boolean> => {
      const isDone = isCurrent && (await setEnabled(next, accountId));
      if (!isDone) notify.error(t("master.failed"));
      return isDone;
    },
  };
}
