import { createContext, useEffect, useState } from "react";
import { trackSessionStartOnce } from "#src/services/tracking/index.ts";
import { bindingOf } from "#src/services/devices/index.ts";
import { type ConnectionState, useConnectionStore } from "#src/stores/connection/index.ts";
import { type DeviceBinding, useRelayStore } from "#src/stores/relay/index.ts";
import { isDetachedChat } from "#src/utils/desktop.ts";
import { ownLife, tokenStorage } from "#src/utils/session/index.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";

const say = (text: string) => console.info(`[workspace] ${text}`);
const sayListFailed = (error: unknown) => console.warn("[workspace] listBindings failed:", error);

/** Connects to the device that the user prefers, else to the first one. Settles when that has ended, however. */
export async function connectAutomatically(isOpen: () => boolean): Promise<void> {
  if (!tokenStorage.hasSession()) return;
  const { devices, connectToDevice, refreshDevices } = useRelayStore.getState();
  const preferredSn = storage.getString(STORAGE_KEYS.preferredDeviceSn);
  const preferredOf = (list: readonly DeviceBinding[]) => bindingOf(list, preferredSn);

  const known = preferredOf(devices) ?? devices[0];
  if (known) {
    say(`auto-connect using known bindings: ${known.device_sn}`);
    await connectToDevice(known.device_sn, { binding: known });
    return;
  }

  const answer = await refreshDevices().catch(sayListFailed);
  if (!isOpen() || !answer) return;
  const { devicesError } = useRelayStore.getState();
  if (devicesError) return sayListFailed(devicesError);
  // Such an answer may be missing devices, so nothing is concluded from it.
  if (!answer.authoritative) return;
  const preferred = preferredOf(answer.bindings);
  const binding = preferred ?? answer.bindings[0];
  if (preferredSn && !preferred) {
    say(`cached device ${preferredSn} no longer bound, clearing`);
    storage.delete(STORAGE_KEYS.preferredDeviceSn);
  }
  if (binding) {
    say(`auto-connect to ${preferred ? "cached" : "first"} device: ${binding.device_sn}`);
    await connectToDevice(binding.device_sn, { binding });
    return;
  }
  say("no device bound; skip auto-connect");
  const { result, targetSn } = useConnectionStore.getState();
  const isDetached = isDetachedChat();
  if (!isDetached && !storage.contains(STORAGE_KEYS.lastBinding) && !result && !targetSn) trackSessionStartOnce();
}

/** Whether it is known by now which device the workspace belongs to. */
export const DeviceLookupDone = createContext(false);

const isUnconnected = ({ result, targetSn }: Pick<ConnectionState, "result" | "targetSn">) => !result && !targetSn;

const sayConnectFailed = (error: unknown) => console.warn("[workspace] auto-connect failed:", error);

/**
 * The workspace connects when it opens, unless that has begun elsewhere, and again when an account that had no device any
 * more has one.
 */
export function useAutomaticConnection(): boolean {
  const [done, setDone] = useState(false);
  useEffect(() => {
    const { isOver, end } = ownLife();
    const isNeeded = isUnconnected(useConnectionStore.getState());
    const connecting = isNeeded ? connectAutomatically(() => !isOver()) : Promise.resolve();
    void connecting.catch(sayConnectFailed).finally(() => !isOver() && setDone(true));
    return end;
  }, []);

  const hasDevices = useRelayStore(({ devices }) => devices.length > 0);
  const isLeft = useConnectionStore(isUnconnected);
  const hasReturned = done && hasDevices && isLeft;
  useEffect(() => {
    if (hasReturned) void connectAutomatically(() => true).catch(sayConnectFailed);
  }, [hasReturned]);
  return done;
}
