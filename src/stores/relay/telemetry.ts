import { create } from "zustand";
import { canonicalSn, snKey } from "#shared/device-serial.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { OneForAll } from "#src/utils/one-for-all.ts";

const resources = {
  info: (client: LocalServerClient) => client.getDeviceInfo(),
  systemStatus: (client: LocalServerClient) => client.getSystemStatus(),
  overview: (client: LocalServerClient) => client.getSystemOverview(),
  timeSettings: (client: LocalServerClient) => client.getDeviceTimeSettings(),
  networks: (client: LocalServerClient) => client.getNetwork(),
  agentCount: async (client: LocalServerClient) => (await client.getAgents()).length,
};
type Resource = keyof typeof resources;
const names = Object.keys(resources) as Resource[];

/** What a device last said of its own state. */
export type DeviceTelemetry = { [Name in Resource]?: Awaited<ReturnType<(typeof resources)[Name]>> } & {
  deviceSn: string;
  status: "loading" | "ready" | "failed";
  refreshing: boolean;
  /** Nothing could be read the last time. */
  allFailed: boolean;
  errors: Partial<Record<Resource, string>>;
  /** Milliseconds since 1970. */
  updatedAt: number;
};

const MOST_DEVICES = 32;

type TelemetryState = {
  /** By canonical serial number. */
  bySn: Readonly<Record<string, DeviceTelemetry>>;
  /** Asks a device for everything. Who asks meanwhile waits for the same answers. */
  refresh: (client: LocalServerClient) => Promise<void>;
  /** Keeps the entries of these devices only. */
  syncBoundDevices: (deviceSns: readonly string[]) => void;
  reset: () => void;
};

const refreshes = new OneForAll<void>();

export const useDeviceTelemetryStore = create<TelemetryState>((set, get) => {
  /** A device that has left the account meanwhile gets no new entry. */
  const change = (sn: string, edit: (entry: DeviceTelemetry) => DeviceTelemetry) => {
    const entry = get().bySn[sn];
    if (entry) set(({ bySn }) => ({ bySn: { ...bySn, [sn]: edit(entry) } }));
  };

  async function load(sn: string, client: LocalServerClient): Promise<void> {
    change(sn, (entry) => ({ ...entry, refreshing: true }));
    const answers = await Promise.allSettled(names.map((name) => resources[name](client)));
    const failed = answers.flatMap((answer, at) => (answer.status === "rejected" ? [[names[at], answer.reason]] : []));
    const got = answers.flatMap((answer, at) => (answer.status === "fulfilled" ? [[names[at], answer.value]] : []));
    change(sn, (entry) => ({
      ...entry,
      ...Object.fromEntries(got),
      errors: Object.fromEntries(failed.map(([name, error]) => [name, String(error)])),
      status: got.length || names.some((name) => entry[name] !== undefined) ? "ready" : "failed",
      allFailed: !got.length,
      refreshing: false,
      updatedAt: Date.now(),
    }));
  }

  return {
    bySn: {},
    refresh: (client) => {
      const sn = snKey(client.deviceSn);
      return refreshes.run(sn, () => load(sn, client));
    },
    syncBoundDevices: (deviceSns) => {
      const { bySn } = get();
      const entries = deviceSns.flatMap((deviceSn): [string, DeviceTelemetry][] => {
        const sn = canonicalSn(deviceSn);
        if (!sn) return [];
        const fresh = {
          deviceSn,
          status: "loading",
          refreshing: false,
          allFailed: false,
          errors: {},
          updatedAt: 0,
        } as const;
        return [[sn, bySn[sn] ?? fresh]];
      });
      const newest = entries.toSorted(([, a], [, b]) => b.updatedAt - a.updatedAt).slice(0, MOST_DEVICES);
      set({ bySn: Object.fromEntries(newest) });
    },
    reset: () => set({ bySn: {} }),
  };
});
