import type { RegisteredRouter } from "@tanstack/react-router";
import { deviceLeft } from "#src/stores/connection/index.ts";
import { desktop } from "#src/utils/desktop.ts";

/**
 * When its device has left the account, the workspace makes way for whatever the account can do without it. A
 * conversation in a window of its own has nothing else to show.
 */
export const leaveDevicePages = (router: RegisteredRouter): (() => void) =>
  deviceLeft.add(() => {
    const closeWindow = desktop()?.window?.closeCurrentDetachedChat;
    if (closeWindow) closeWindow();
    else if (router.state.location.pathname.startsWith("/workspace")) void router.navigate({ to: "/", replace: true });
  });
