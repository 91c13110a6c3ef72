import type { Log, ShellWindow } from "#platform/shell.ts";

/** A page that crashes again at once stays as it is. */
const RECOVERY_COOLDOWN_MS = 30_000;

/** A window whose page has crashed loads it again: what the user wrote is kept, and nobody needs to know more. */
export function recoverLostPage(window: ShellWindow, area: string, log: Log): void {
  let last = -Infinity;
  window.on("page-lost", ({ reason }) => {
    log("error", `[${area}] renderer exited abnormally: ${reason}`);
    if (performance.now() - last < RECOVERY_COOLDOWN_MS) return;
    last = performance.now();
    window.reload();
  });
}
