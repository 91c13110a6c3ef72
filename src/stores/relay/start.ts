import { snMatches } from "#shared/device-serial.ts";
import { Scope } from "#shared/scope.ts";
import { bindingOf, type DeviceBinding, getMostRecentLanEndpoint } from "#src/services/devices/index.ts";
import { again } from "#src/services/page/again.ts";
import { listen } from "#src/services/page/listen.ts";
import { onReturn } from "#src/services/page/on-return.ts";
import { registerDeviceUnboundHandler } from "#src/utils/connection/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { isOnline } from "#src/utils/is-online.ts";
import { signOutSteps, subscribeSessionEpochBoundary, tokenStorage } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { isDeviceSilent, startConnectionRecovery, useConnectionStore } from "../connection/index.ts";
import { hasOtherAddress } from "./binding-hints.ts";
import { madeUpBinding } from "./device-connector.ts";
import { selectDesktopDevices } from "./host-list.ts";
import { readLastBinding } from "./last-binding.ts";
import { forgetOwnDevice, ownDeviceSn } from "./own-device.ts";
import { connector, list, names, presence, useRelayStore } from "./store.ts";

/** How often the cloud is asked while the page can be seen. */
const EVERY_MS = 30_000;
/** The same while no device is known or a plain browser has lost its own, once after a look that failed, and at most when the user comes back to the page. */
const AGAIN_MS = 5000;

let start: { epoch: number; ended: Promise<void> } | undefined;

/** Connects to a device of the account, once for each sign-in: the last one at once, while the cloud is still asked. */
export function initRelayStore(): Promise<void> {
  if (!tokenStorage.hasSession()) return Promise.resolve();
  if (start?.epoch !== list.epoch) start = { epoch: list.epoch, ended: begin() };
  return start.ended;
}

async function begin(): Promise<void> {
  const { epoch } = list;
  const known = lastDevice();
  if (known) {
    names.seedCachedBinding(known);
    if (!list.isResolved) list.publish(list.devices);
    const { device_sn: sn } = known;
    const [isConnected, told] = await Promise.all([connector.connect(sn, { binding: known }), list.refresh()]);
    const fresh = bindingOf(told.bindings, sn);
    // What was remembered had led nowhere, and the cloud knows better.
    if (!isConnected && list.epoch === epoch && fresh && hasOtherAddress(fresh, known))
      await connector.connect(sn, { binding: fresh });
    return;
  }
  await list.refresh();
  if (list.epoch !== epoch) return;
  // Somebody else may have asked later and been told earlier.
  if (list.isResolved) await connector.connectFirstReachable(list.devices);
  // Nobody knows the devices yet, so the next look at the cloud is another start.
  else start = undefined;
}

function lastDevice(): DeviceBinding | undefined {
  const owner = tokenStorage.getUserSub() ?? "";
  const last = readLastBinding();
  const own = ownDeviceSn(owner);
  if (own && !snMatches(own, last?.device_sn)) return madeUpBinding(own, owner, {});
  if (last?.user_id === owner) return last;
  const recent = desktop() ? undefined : getMostRecentLanEndpoint();
  return (
    recent &&
    madeUpBinding(recent.deviceSn, owner, { lan_ip: recent.ip, ...(recent.port && { local_server_port: recent.port }) })
  );
}

/** Forgets the account's devices, in this window and at the host. */
export function destroyRelayStore(): void {
  const { disconnect, prunePresenceForDevices, clearEvents } = useConnectionStore.getState();
  connector.letGo();
  presence.forget();
  disconnect();
  list.clear();
  prunePresenceForDevices([]);
  clearEvents();
}
signOutSteps.fill("destroyBoundDevices", () => {
  destroyRelayStore();
  // Whose session has only ended goes on here when they have signed in again.
  forgetOwnDevice();
});

/** A device said that it isn't the account's any more. The cloud knows whether that is so. */
async function reconcileObservedUnbound(deviceSn: string): Promise<void> {
  const { result, targetSn } = useConnectionStore.getState();
  const known = [...list.devices.map(({ device_sn }) => device_sn), result?.deviceSn, targetSn];
  if (known.some((sn) => snMatches(sn, deviceSn))) await list.refresh();
}

/** The device of a plain browser doesn't answer where it was. */
const isLost = () => !desktop() && (useConnectionStore.getState().phase === "failed" || isDeviceSilent());

/** Devices are bound, renamed and unbound elsewhere, too, and the user expects to see it here. */
function followCloud(scope: Scope): void {
  let lookedAt = performance.now();
  /** The last look failed, as the first one on a new network often does, and wasn't repeated yet. */
  let isMissed = false;
  const lookAfter = (pauseMs: number) => {
    const isSeen = document.visibilityState === "visible" && isOnline() && tokenStorage.hasSession();
    if (!isSeen || performance.now() - lookedAt < pauseMs) return;
    lookedAt = performance.now();
    const isRepeated = isMissed;
    isMissed = false;
    const look = start ? list.look() : initRelayStore();
    look.catch((error: unknown) => {
      isMissed = !isRepeated;
      console.info("[relay] the cloud tells no devices now:", error);
    });
  };
  scope.add(again(EVERY_MS, () => lookAfter(0)));
  scope.add(again(AGAIN_MS, () => (!start || isMissed || isLost()) && lookAfter(0)));
  // It may have got another address, which nobody but the cloud can tell a plain browser.
  scope.add(useConnectionStore.subscribe((now, before) => now.phase !== before.phase && isLost() && lookAfter(1000)));
  scope.add(onReturn(() => lookAfter(AGAIN_MS)));
  listen(scope, window, "online", () => lookAfter(0));
}

/** Keeps the page connected to a device of whoever is signed in. */
export function startBoundDevices(): () => void {
  const scope = new Scope();
  const select = () => {
    const { result, targetSn } = useConnectionStore.getState();
    selectDesktopDevices([result?.deviceSn ?? targetSn, useRelayStore.getState().switchingDeviceSn]);
  };
  const begin = () => void initRelayStore().catch((error: unknown) => console.warn("[relay] init failed:", error));
  const beginAnew = () => {
    destroyRelayStore();
    begin();
  };
  scope.add(registerDeviceUnboundHandler(reconcileObservedUnbound));
  scope.add(startConnectionRecovery());
  scope.add(useConnectionStore.subscribe(select));
  scope.add(useRelayStore.subscribe(select));
  scope.add(subscribeSessionEpochBoundary(beginAnew));
  listen(scope, window, "storage", ({ key }) => {
    if (key === STORAGE_KEYS.deviceNamesByOwner) names.showNamesOfOtherWindows();
  });
  followCloud(scope);
  begin();
  return () => scope.end();
}
