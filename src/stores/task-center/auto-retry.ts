import { snMatches } from "#shared/device-serial.ts";
import { Scope } from "#shared/scope.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { isDeviceReady, prepareFileTransferContext } from "./run-context.ts";

/**
 * The page's part in transfers that mend themselves: it gives the host a session of the task's device when one is due,
 * and says when the device can be reached again.
 */
export function startTransferAutoRetry(deviceOf: (taskId: string) => string | undefined): Scope {
  const scope = new Scope();
  const { autoRetry, autoRetrySignal, onAutoRetryDue } = desktop()?.tasks ?? {};
  if (!autoRetry || !autoRetrySignal || !onAutoRetryDue) return scope;

  const answer = async (taskId: string) => {
    const state = useConnectionStore.getState();
    const deviceSn = deviceOf(taskId);
    const { result } = state;
    const isIts = result !== null && (deviceSn === undefined || snMatches(deviceSn, result.deviceSn));
    if (!isIts) return { unavailable: "no_connection" };
    if (!isDeviceReady(state)) return { unavailable: "not_ready" };
    return prepareFileTransferContext(result.client).then(
      (context) => ({ context }),
      () => ({ unavailable: "not_ready" }),
    );
  };
  scope.add(
    onAutoRetryDue(({ taskIds }) => {
      for (const id of taskIds)
        void answer(id)
          .then((given) => autoRetry(id, given))
          .catch((error: unknown) => console.warn("[task-center] the host didn't take the answer:", error));
    }),
  );
  const follow = (now: boolean, before: boolean) => {
    if (now && !before) autoRetrySignal();
  };
  follow(isDeviceReady(useConnectionStore.getState()), false);
  scope.add(useConnectionStore.subscribe((now, before) => follow(isDeviceReady(now), isDeviceReady(before))));
  return scope;
}
