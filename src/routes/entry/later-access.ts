import type { RegisteredRouter } from "@tanstack/react-router";
import { isCloudHostDeviceBinding } from "#src/services/cloud-hosts/cloud-host-binding.ts";
import { pickPostLoginRoute } from "#src/services/devices/index.ts";
import { readLastBinding, remembersDevice } from "#src/stores/relay/last-binding.ts";

/**
 * A remembered device opens the workspace at once. Whether a rented one may still be used, the cloud says a moment later,
 * and then its renewal takes the place of a device that never answers.
 */
export async function followRent(router: RegisteredRouter): Promise<void> {
  const isThere = () => {
    const { pathname, search } = router.state.location;
    return pathname.startsWith("/workspace") && !("settings" in search);
  };
  const last = remembersDevice() ? readLastBinding()?.binding : undefined;
  if (!last || !isCloudHostDeviceBinding(last) || !isThere()) return;
  const { to } = await pickPostLoginRoute();
  if (to === "/onboarding/setup" && isThere()) await router.navigate({ to, replace: true });
}
