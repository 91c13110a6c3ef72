import { getRecentLanEndpoint } from "#src/services/devices/index.ts";
import { createLocalServerClient } from "#src/services/local-server/index.ts";
import { pause } from "#src/utils/pause.ts";
import { lookForUpgrade } from "../device-ota/index.ts";

const LOOK_MS = 3000;

/**
 * In a plain browser: true once the device, which was silent, answers where it was last. One small question now and then
 * is cheap; a whole attempt asks the cloud as well.
 */
export async function answersAgain(deviceSn: string, isAwaited: () => boolean): Promise<boolean> {
  const last = getRecentLanEndpoint(deviceSn);
  if (!last) return false;
  const client = createLocalServerClient(last.ip, deviceSn, last.port);
  let wasSilent = false;
  while (isAwaited()) {
    const answers = await client.checkHealth();
    if (answers && wasSilent) return isAwaited();
    // Then the user reads that it installs an update, and not that it may have no power.
    if (!answers && !wasSilent) void lookForUpgrade(client);
    // Where it answers all the time, it isn't the way that fails.
    wasSilent ||= !answers;
    await pause(LOOK_MS);
  }
  return false;
}
