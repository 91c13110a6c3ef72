import type { RegisteredRouter } from "@tanstack/react-router";
import { Scope } from "#shared/scope.ts";
import { needsSetup, resolveCloudHostAccessWithinBudget } from "#src/services/cloud-hosts/access.ts";
import { isCloudHostDeviceBinding } from "#src/services/cloud-hosts/cloud-host-binding.ts";
import { listBindings } from "#src/services/devices/index.ts";
import { again } from "#src/services/page/again.ts";
import { selectIsConnected, useConnectionStore } from "#src/stores/connection/index.ts";
import { readLastBinding, remembersDevice } from "#src/stores/relay/last-binding.ts";

/** Nobody waits for this answer, so a slow cloud may take its time. */
const PATIENCE_MS = 20_000;
const LOOK_EVERY_MS = 30_000;

/**
 * A remembered device opens the workspace at once. Whether a rented one may still be used, the cloud says a moment later,
 * and then its renewal takes the place of a device that never answers. A rent may also end while the application runs.
 */
export function followRent(router: Pick<RegisteredRouter, "state" | "navigate">): () => void {
  const life = new Scope();
  let isSettled = false;
  let isLooking = false;
  const isThere = () => {
    const { pathname, search } = router.state.location;
    return pathname.startsWith("/workspace") && !("settings" in search);
  };
  const look = async () => {
    if (isLooking || !isThere() || (isSettled && selectIsConnected(useConnectionStore.getState()))) return;
    const last = remembersDevice() ? readLastBinding() : undefined;
    // A device at home needs no rent.
    isSettled = !last || !isCloudHostDeviceBinding(last);
    if (isSettled) return;
    isLooking = true;
    const { access } = await resolveCloudHostAccessWithinBudget(listBindings, PATIENCE_MS).catch(() => ({
      access: "unknown" as const,
    }));
    isLooking = false;
    isSettled = access !== "unknown";
    if (needsSetup(access) && isThere() && !life.ended)
      await router.navigate({ to: "/onboarding/setup", replace: true });
  };
  life.add(again(LOOK_EVERY_MS, () => void look()));
  life.add(
    useConnectionStore.subscribe(({ phase }, before) => {
      if (phase === "failed" && before.phase !== phase) void look();
    }),
  );
  void look();
  return () => life.end();
}
