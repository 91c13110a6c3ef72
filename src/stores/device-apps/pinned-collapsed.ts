import { useMemo } from "react";
import { shortHash } from "#src/utils/short-hash.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { storedValue, useStored } from "#src/utils/storage/stored-value.ts";

const COLLAPSED = "1";

/** Of each account on each device. */
const collapsed = (deviceSn: string, subject: string) =>
  storedValue(
    deviceSn && subject && STORAGE_KEYS.pinnedAppsCollapsed + shortHash(`${deviceSn} ${subject}`),
    (text) => text === COLLAPSED,
    (isCollapsed) => (isCollapsed ? COLLAPSED : undefined),
  );

export const setSidebarPinnedAppsCollapsed = (deviceSn: string, subject: string, isCollapsed: boolean): void =>
  collapsed(deviceSn, subject).set(isCollapsed);

export const useSidebarPinnedAppsCollapsed = (deviceSn: string, subject: string): boolean =>
  useStored(useMemo(() => collapsed(deviceSn, subject), [deviceSn, subject]));
