import { anything } from "#shared/readers.ts";
import { keptByDevice } from "#src/services/devices/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";

/** Forgets the agents that were last seen on the device. */
export const clearAgentSnapshot: (deviceSn: string) => void = keptByDevice(
  STORAGE_KEYS.workspaceAgentsByDevice,
  anything,
).forget;
