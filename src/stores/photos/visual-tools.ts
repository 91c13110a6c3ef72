import { useEffect } from "react";
import { create } from "zustand";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { OneForAll } from "#src/utils/one-for-all.ts";

type Verdict = "supported" | "unsupported";
type Client = Pick<LocalServerClient, "deviceSn"> & Partial<Pick<LocalServerClient, "probeVisualToolsSupport">>;

type Capability = {
  bySn: ReadonlyMap<string, Verdict>;
  _settle: (sn: string, verdict: Verdict) => void;
};

/** Which devices read the text of pictures and find what looks like them. */
export const useVisualToolsCapability = create<Capability>((set) => ({
  bySn: new Map(),
  _settle: (sn, verdict) => set(({ bySn }) => ({ bySn: new Map(bySn).set(sn, verdict) })),
}));

const probes = new OneForAll<Verdict | "unknown">();

/** "unknown" is asked again the next time. */
export async function ensureVisualToolsSupport(client: Client): Promise<Verdict | "unknown"> {
  const { deviceSn: sn } = client;
  const { bySn, _settle } = useVisualToolsCapability.getState();
  const known = bySn.get(sn);
  if (known) return known;
  return probes.run(sn, async () => {
    const verdict = client.probeVisualToolsSupport ? await client.probeVisualToolsSupport() : "unsupported";
    if (verdict !== "unknown") _settle(sn, verdict);
    return verdict;
  });
}

export function useVisualTools(client: LocalServerClient): boolean {
  const isSupported = useVisualToolsCapability(({ bySn }) => bySn.get(client.deviceSn) === "supported");
  useEffect(() => {
    ensureVisualToolsSupport(client).catch((error: unknown) => console.info("[photos] no answer to a probe", error));
  }, [client]);
  return isSupported;
}
