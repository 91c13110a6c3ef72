import type { LocalServerCore } from "../core.ts";
import { LocalTransportError } from "../errors.ts";
import { httpStatusOf } from "../missing-route.ts";

export type Support = "supported" | "unsupported" | "unknown";

/** Whether the device has this address at all, whatever it answers there. Never fails. */
export async function probe(core: LocalServerCore, path: string): Promise<Support> {
  try {
    await core.ensureAuth();
  } catch {
    // That was another address.
    return "unknown";
  }
  try {
    await core.rawFetch({ path, withAuth: true, retryUnavailable: false, timeoutMs: 5000, maxBytes: 65_536 });
    return "supported";
  } catch (error) {
    const status = httpStatusOf(error);
    if (status !== undefined) return status === 404 ? "unsupported" : "supported";
    return error instanceof LocalTransportError && ANSWERED.includes(error.transportCode) ? "supported" : "unknown";
  }
}

/** Something came, only not what was agreed. */
const ANSWERED: readonly string[] = ["invalid_response", "response_too_large"];
