import type { RegisteredRouter } from "@tanstack/react-router";
import { deviceLeft, useConnectionStore } from "#src/stores/connection/index.ts";
import { desktop } from "#src/utils/desktop.ts";

/**
 * When its device has left the account, the workspace makes way for whatever the account can do without it. A
 * conversation in a window of its own has nothing else to show.
 */
export const leaveDevicePages = (router: RegisteredRouter): (() => void) =>
  deviceLeft.add(() => {
    const closeWindow = desktop()?.window?.closeCurrentDetachedChat;
    const { pathname, search } = router.state.location;
    // Who has no device comes for the account's own settings.
    const isForSettings = "settings" in search && useConnectionStore.getState().targetSn === null;
    if (closeWindow) closeWindow();
    else if (pathname.startsWith("/workspace") && !isForSettings) void router.navigate({ to: "/", replace: true });
  });
