import type { StoreApi } from "zustand";
import { canonicalSn, snKey } from "#shared/device-serial.ts";
import { currentSessionGeneration } from "#src/services/local-server/index.ts";
import { ConnectionManager } from "#src/utils/connection/index.ts";
import type { ConnectionState } from "./state.ts";

const only = <T>(kept: ReadonlySet<string | undefined>, bySn: Readonly<Record<string, T>>) =>
  Object.fromEntries(Object.entries(bySn).filter(([sn]) => kept.has(sn)));

/** What is known of devices that the page isn't connected to. */
export function presenceActions(
  store: StoreApi<ConnectionState>,
): Pick<ConnectionState, "probeReachability" | "prunePresenceForDevices"> {
  const probes = new Map<string, ConnectionManager>();

  return {
    probeReachability: async (deviceSn, { confirmUnreachable = true, ...options } = {}) => {
      const sn = snKey(deviceSn);
      const generation = currentSessionGeneration();
      const probe = new ConnectionManager();
      probes.get(sn)?.abort();
      probes.set(sn, probe);
      const isCurrent = () => probes.get(sn) === probe && currentSessionGeneration() === generation;
      try {
        const verdict = await probe.probeReachability(deviceSn, options, isCurrent);
        const known = store.getState().presenceBySn;
        const saysNothing =
          verdict.outcome === "inconclusive" ? known[sn] && known[sn].outcome !== "inconclusive" : false;
        const isEarly = verdict.outcome === "unreachable" && !confirmUnreachable;
        if (isCurrent() && !saysNothing && !isEarly) store.setState({ presenceBySn: { ...known, [sn]: verdict } });
        return verdict;
      } finally {
        if (probes.get(sn) === probe) probes.delete(sn);
      }
    },

    prunePresenceForDevices: (deviceSns) => {
      const kept = new Set(deviceSns.map(canonicalSn));
      for (const [sn, probe] of probes) {
        if (kept.has(sn)) continue;
        probes.delete(sn);
        probe.abort();
      }
      const { routesBySn, presenceBySn } = store.getState();
      store.setState({ routesBySn: only(kept, routesBySn), presenceBySn: only(kept, presenceBySn) });
    },
  };
}
