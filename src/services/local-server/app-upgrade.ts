import { desktop } from "#src/utils/desktop.ts";

/**
 * Brings this application up to a device that speaks a newer version. It ends in the updater, or in a reload that takes
 * up pages which are ready.
 */
export async function requestAppUpgradeForContractMismatch(reload = () => location.reload()): Promise<void> {
  const updater = desktop() ?? {};
  try {
    let state = await updater.checkForAppUpdate?.();
    if (state?.phase === "available" && updater.downloadAppUpdate) state = await updater.downloadAppUpdate();
    if (state?.phase === "downloaded" && updater.installAppUpdate) {
      await updater.installAppUpdate();
      return;
    }
    if (state?.phase === "downloading" || state?.phase === "restarting") return;
  } catch (error) {
    console.warn("[contract] desktop app update failed; falling back to reload", error);
  }
  reload();
}
