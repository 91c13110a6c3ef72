import type { LocalServerClient } from "../local-server/index.ts";

type ClockOfDevice = Pick<LocalServerClient, "getDeviceTimeSettings" | "setDeviceTimezone">;

/** For a device that was just set up: it most likely stands where this computer does. It never fails. */
export async function autoCorrectDeviceTimezone(
  client: ClockOfDevice,
  localTz: string | undefined,
): Promise<{ corrected: boolean }> {
  if (!localTz) return { corrected: false };
  try {
    if ((await client.getDeviceTimeSettings()).timezone === localTz) return { corrected: false };
    await client.setDeviceTimezone(localTz);
    return { corrected: true };
  } catch (error) {
    console.warn("[timezone] auto-correct after setup failed (non-fatal):", error);
    return { corrected: false };
  }
}
