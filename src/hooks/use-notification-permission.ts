import { useEffect } from "react";
import { Scope } from "#shared/scope.ts";
import { listen } from "#src/services/page/listen.ts";
import { notificationPermissionBridge, useNotificationPermissionStore } from "#src/stores/notification-permission.ts";

/** Whether the system has a say in notices here. What it says is kept fresh as long as somebody looks. */
export function useNotificationPermission(): boolean {
  const isSupported = notificationPermissionBridge() !== undefined;
  const isUnavailable = useNotificationPermissionStore(({ permission }) => permission?.status === "unsupported");
  useEffect(() => {
    if (!isSupported || isUnavailable) return;
    const { refresh, returnFromSettings, stopWatching } = useNotificationPermissionStore.getState();
    const life = new Scope();
    const look = () => {
      if (document.visibilityState !== "hidden") void refresh();
    };
    look();
    listen(life, document, "visibilitychange", look);
    listen(life, window, "focus", returnFromSettings);
    life.add(stopWatching);
    return () => life.end();
  }, [isSupported, isUnavailable]);
  return isSupported;
}
