import { useEffect, useEffectEvent } from "react";
import { snMatches } from "#shared/device-serial.ts";
import { Scope } from "#shared/scope.ts";
import { listen } from "#src/services/page/listen.ts";
import { onReturn } from "#src/services/page/on-return.ts";
import { type DeviceBinding, useRelayStore } from "#src/stores/relay/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { again } from "#src/services/page/again.ts";

const PROBES_AT_ONCE = 4;
const REFRESH_MS = 30_000;

/**
 * Finds out again and again which of the listed devices are there, while somebody looks. The one in use needs no probe,
 * and the application watches the ways to all devices by itself.
 */
export function useDevicePresenceMonitor(devices: readonly DeviceBinding[], activeSn: string | undefined): void {
  const probe = useEffectEvent(async (sn: string) => {
    const binding = devices.find(({ device_sn }) => device_sn === sn);
    if (binding) await useRelayStore.getState().probeDeviceReachability(sn, { binding });
  });
  const candidates = devices
    .map(({ device_sn: sn }) => sn)
    .filter((sn) => !snMatches(sn, activeSn))
    .join("\n");
  useEffect(() => {
    if (desktop() || !candidates) return undefined;
    const life = new Scope();
    const waiting = new Set<string>();
    const running = new Set<string>();
    const drain = () => {
      for (const sn of waiting) {
        if (life.ended || document.visibilityState === "hidden" || running.size >= PROBES_AT_ONCE) return;
        waiting.delete(sn);
        running.add(sn);
        void probe(sn)
          .catch(() => {})
          .finally(() => {
            running.delete(sn);
            drain();
          });
      }
    };
    const refresh = () => {
      if (document.visibilityState === "hidden") return;
      for (const sn of candidates.split("\n")) if (!running.has(sn)) waiting.add(sn);
      drain();
    };
    for (const event of ["online", "offline"] as const) listen(life, window, event, refresh);
    life.add(onReturn(refresh));
    life.add(again(REFRESH_MS, refresh));
    refresh();
    return () => life.end();
  }, [candidates]);
}
