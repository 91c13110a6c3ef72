import { cloudAuthorization } from "../auth/cloud-forward-token.ts";
import type { LocalServerCore } from "../core.ts";
import { type DeviceCall, run } from "../device-call.ts";
import { CloudForwardAuthError } from "../errors.ts";

const FORWARDED_MS = 20_000;

/** A call for which the device asks the cloud in the user's name. The token is renewed once when the cloud refuses it. */
export async function forwarded<T>(core: LocalServerCore, described: DeviceCall<T>): Promise<T> {
  const attempt = async (isRenewed: boolean) => {
    await core.ensureAuth();
    const headers = {
      ...described.headers,
      ...cloudAuthorization(await core.getCloudForwardAuthToken(isRenewed, "vorn")),
    };
    return run(core, { timeoutMs: FORWARDED_MS, ...described, headers });
  };
  try {
    return await attempt(false);
  } catch (error) {
    if (error instanceof CloudForwardAuthError) return attempt(true);
    throw error;
  }
}
