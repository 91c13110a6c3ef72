import { onTestFinished } from "vitest";
import { clearAllAuthState, expectIdentity, persistVornAuthBundle } from "#src/services/account/index.ts";
import { invalidateDeviceSession } from "#src/services/local-server/device-session.ts";
import { clearLocalServerTokens } from "#src/services/local-server/auth/device-tokens.ts";
import { resetQcapSession } from "#src/utils/qcap/index.ts";
import type { HomeOptions } from "#sim/home.ts";
import { hostForTest } from "./host.ts";
import { homeForTest } from "./simulated-home.ts";

/** The page of a user who is signed in to a simulated home, with its devices within reach. */
export async function signedInPage(options?: HomeOptions) {
  localStorage.clear();
  sessionStorage.clear();
  const home = await homeForTest(options);
  const { open } = hostForTest({ settings: home.settings });
  globalThis.desktop = await open();
  onTestFinished(() => {
    invalidateDeviceSession("account-reset");
    clearLocalServerTokens();
    clearAllAuthState();
    resetQcapSession();
    globalThis.desktop = undefined;
    localStorage.clear();
    sessionStorage.clear();
  });
  persistVornAuthBundle(home.clouds.Global.signIn("demo@example.com"), true);
  // As the account's list says.
  for (const { sn, identityKey } of home.devices) expectIdentity(sn, identityKey);
  const [device] = home.devices;
  if (!device) throw new Error("the home has no device");
  /** What reached the device so far. */
  const asked = () =>
    home.world.journal.entries
      .filter(({ at }) => at === device.sn)
      .map(({ method, path, status }) => `${method} ${path} ${status ?? "-"}`);
  return { home, device, asked };
}
