import type { RegisteredRouter } from "@tanstack/react-router";
import { deviceLeft } from "#src/stores/connection/index.ts";

/** When its device has left the account, the workspace makes way for whatever the account can do without it. */
export const leaveDevicePages = (router: RegisteredRouter): (() => void) =>
  deviceLeft.add(() => {
    if (router.state.location.pathname.startsWith("/workspace")) void router.navigate({ to: "/", replace: true });
  });
