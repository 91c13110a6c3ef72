import { captureOperationalFailure } from "#src/services/crash-reporting/index.ts";
import { describeSurroundingsWith } from "#src/services/crash-reporting/reports.ts";
import { trackWith } from "#src/services/tracking/index.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { useConnectionStore } from "../connection/index.ts";
import { mayTellMakers, startCrashConsentSync } from "./index.ts";

function connectionNow() {
  const { phase, result, socketStatus, targetSn } = useConnectionStore.getState();
  return { phase, mode: result?.mode, socket: socketStatus, sn: targetSn ?? result?.deviceSn };
}

/** Says in each report how the page is connected, and reports a device that no way has reached. */
function followConnection(): () => void {
  describeSurroundingsWith(() => {
    const { phase, mode, socket, sn } = connectionNow();
    const deviceSn = tokenStorage.getUserSub() && sn && /^[A-Z0-9]{6,32}$/.test(sn) ? sn : undefined;
    return {
      ...(deviceSn && { deviceSn }),
      connection: { phase, ...(mode && { mode }), ...(socket && { socket }) },
    };
  });
  trackWith({ device: () => useConnectionStore.getState().result?.client, mayTellCloud: mayTellMakers });
  let last = connectionNow().phase;
  return useConnectionStore.subscribe(() => {
    const { phase, mode = null, socket } = connectionNow();
    if (phase === "failed" && last !== "failed") {
      captureOperationalFailure({
        operation: "device_connection",
        stage: "connect",
        reason: "all_strategies_failed",
        details: { socket_status: socket, connection_mode: mode },
      });
    }
    last = phase;
  });
}

/** The main window also says whether anything may leave. */
export function startReports(isMain: boolean): void {
  if (isMain) startCrashConsentSync();
  followConnection();
}
