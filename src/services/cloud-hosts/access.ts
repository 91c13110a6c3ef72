import { raceWithAbortSignal } from "#src/utils/qcap/index.ts";
import { SessionBoundaryError } from "#src/utils/session/index.ts";
import type { DeviceBinding } from "../devices/binding.ts";

const BUDGET_MS = 2000;

export type CloudHostAccess = "allowed" | "retained" | "restricted" | "setup" | "unknown";

/** Whether the account has a device to work with. A slow cloud leaves that open: nobody waits for it longer. */
export async function resolveCloudHostAccessWithinBudget(
  loadBindings: () => Promise<DeviceBinding[]>,
): Promise<{ access: CloudHostAccess; bindings?: DeviceBinding[] }> {
  try {
    const bindings = await raceWithAbortSignal(loadBindings(), AbortSignal.timeout(BUDGET_MS));
    return { access: bindings.length ? "allowed" : "setup", bindings };
  } catch (error) {
    if (error instanceof SessionBoundaryError) throw error;
    return { access: "unknown" };
  }
}
