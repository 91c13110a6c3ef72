import type { DiscoveredDevice } from "#shared/lan-discovery.ts";
import { desktop } from "#src/utils/desktop.ts";

const MOST_REPLIES = 32;

/** The devices that answer on the local network. Only the host can ask it; elsewhere nobody is found. */
export async function discoverLanDevices(timeoutMs = 600): Promise<DiscoveredDevice[]> {
  const found = await desktop()
    ?.lanDiscovery?.discover?.(timeoutMs)
    .catch(() => []);
  return (found ?? []).slice(0, MOST_REPLIES);
}
