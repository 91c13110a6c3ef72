import { snKey } from "#shared/device-serial.ts";
import type { PresenceVerdict } from "#src/utils/connection/index.ts";
import { pause } from "#src/utils/pause.ts";
import { standingNow } from "#src/utils/session/index.ts";
import { useConnectionStore } from "../connection/index.ts";
import type { DeviceList } from "./device-list.ts";
import { knownBinding } from "./known-binding.ts";
import type { RelayState } from "./state.ts";

const TRIES = 3;
const BETWEEN_TRIES_MS = 2500;

/** Finds out which devices are there that the page isn't connected to. One probe of a device at a time. */
export function devicePresence(list: DeviceList): {
  probe: RelayState["probeDeviceReachability"];
  forget: () => void;
} {
  const probes = new Map<string, Promise<PresenceVerdict>>();

  const probe: RelayState["probeDeviceReachability"] = (deviceSn, { binding, manualHint } = {}) => {
    const sn = snKey(deviceSn);
    const running = probes.get(sn);
    if (running) return running;
    const { epoch } = list;
    const { isOver } = standingNow(() => list.epoch === epoch);
    const isCurrent = () => probes.get(sn) === own && !isOver() && !list.isRemoved(sn);
    const bindingOverride = knownBinding(list, deviceSn, binding);
    const ask = async (): Promise<PresenceVerdict> => {
      for (let attempt = 1; ; attempt++) {
        if (!isCurrent()) throw new DOMException("Device binding changed", "AbortError");
        const isLast = attempt === TRIES;
        const { probeReachability } = useConnectionStore.getState();
        try {
          const verdict = await probeReachability(deviceSn, {
            bindingOverride,
            manualHint,
            confirmUnreachable: isLast,
          });
          if (verdict.outcome !== "unreachable" || isLast || !isCurrent()) return verdict;
        } catch (error) {
          if (isLast || !isCurrent()) throw error;
        }
        await pause(BETWEEN_TRIES_MS);
      }
    };
    const own: Promise<PresenceVerdict> = Promise.resolve()
      .then(ask)
      .finally(() => {
        if (probes.get(sn) === own) probes.delete(sn);
      });
    probes.set(sn, own);
    return own;
  };
  return { probe, forget: () => probes.clear() };
}
