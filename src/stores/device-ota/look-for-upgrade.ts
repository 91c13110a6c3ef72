import type { LocalServerClient } from "#src/services/local-server/index.ts";

/**
 * For a device whose services have stopped answering: it may be installing its firmware. In a browser without a network
 * the code that finds out can't come either, and must not hold up those who wait for the device.
 */
export async function lookForUpgrade(client: LocalServerClient): Promise<void> {
  const watch = await import("./upgrade-watch.ts").catch(() => undefined);
  await watch?.noticeUpgrade(client);
}
