import {
  captureDeviceSessionScope,
  hasActiveDeviceSession,
  type LocalServerClient,
  makeSessionGuard,
} from "#src/services/local-server/index.ts";

/** Whether what is asked of a device now still has a meaning when its answer comes. */
export function capturePhotoRequest(client: LocalServerClient, currentDeviceSn: () => string | undefined) {
  const scope = captureDeviceSessionScope(client);
  const isForeign = !scope && hasActiveDeviceSession();
  const hasChanged = makeSessionGuard();
  const canStart = () => !isForeign && !hasChanged();
  const isCurrent = () => {
    if (!canStart()) return false;
    if (scope) return scope.isCurrent();
    const sn = currentDeviceSn();
    return sn === undefined || sn === client.deviceSn;
  };
  return { canStart, isCurrent };
}
