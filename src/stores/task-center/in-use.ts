import { snMatches } from "#shared/device-serial.ts";
import { joinDevicePath, withinAny } from "#src/utils/device-files/paths.ts";
import { useTaskCenterStore } from "./index.ts";
import { hasEnded } from "./records.ts";

/** Whether a transfer that isn't over would lose its way if these places of the device had another name, or were gone. */
export function isInUse(deviceSn: string, paths: readonly string[]): boolean {
  const isThere = withinAny(paths);
  return useTaskCenterStore.getState().tasks.some((task) => {
    if (hasEnded(task) || !snMatches(task.deviceSn, deviceSn)) return false;
    // An uploaded folder is there with its first file.
    const places = task.type === "upload" ? task.children.map(({ path }) => joinDevicePath(task.targetPath, path)) : [];
    return isThere(task.targetPath) || places.some(isThere);
  });
}
