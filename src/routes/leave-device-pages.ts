import type { RegisteredRouter } from "@tanstack/react-router";
import { deviceLeft, useConnectionStore } from "#src/stores/connection/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { parseWorkspaceSearch, searchWithSettings } from "#src/utils/settings/search.ts";

/**
 * When its device has left the account, the workspace makes way for whatever the account can do without it. A
 * conversation in a window of its own has nothing else to show.
 */
export const leaveDevicePages = (router: RegisteredRouter): (() => void) =>
  deviceLeft.add(() => {
    const closeWindow = desktop()?.window?.closeCurrentDetachedChat;
    const { pathname, search } = router.state.location;
    const { settings } = parseWorkspaceSearch(search);
    if (closeWindow) closeWindow();
    else if (!pathname.startsWith("/workspace")) return;
    else if (!settings) void router.navigate({ to: "/", replace: true });
    // The account's own settings are there without a device, too. What is open behind them was the device's.
    else if (useConnectionStore.getState().targetSn !== null) {
      const next = searchWithSettings({}, settings.startsWith("device") ? "devices" : settings);
      void router.navigate({ to: "/workspace/chat", search: () => next, replace: true });
    }
  });
