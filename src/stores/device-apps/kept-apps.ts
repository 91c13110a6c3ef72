import { create } from "zustand";

/** So many apps stay loaded; the one that was looked at longest ago makes way. */
const MOST_KEPT = 6;

export type KeptApp = { name: string; deviceSn: string; returnTo: string | undefined };

type KeptApps = {
  /** In the order in which they were opened: a frame that moves in the page loads anew. */
  apps: readonly KeptApp[];
  /** By when each was looked at, the latest last. */
  looked: readonly string[];
  look: (app: KeptApp) => void;
  close: (name: string) => void;
  /** Apps of another device have no place here. */
  keepOnly: (deviceSn: string | undefined) => void;
};

/** The apps that go on while the user works elsewhere. */
export const useKeptApps = create<KeptApps>((set) => ({
  apps: [],
  looked: [],
  look: (app) =>
    set(({ apps, looked }) => {
      const order = [...looked.filter((name) => name !== app.name), app.name].slice(-MOST_KEPT);
      const known = apps.some(({ name }) => name === app.name);
      const all = known ? apps.map((one) => (one.name === app.name ? app : one)) : [...apps, app];
      return { looked: order, apps: all.filter(({ name }) => order.includes(name)) };
    }),
  close: (name) =>
    set(({ apps, looked }) => ({
      apps: apps.filter((app) => app.name !== name),
      looked: looked.filter((other) => other !== name),
    })),
  keepOnly: (deviceSn) =>
    set((state) => {
      const apps = state.apps.filter((app) => app.deviceSn === deviceSn);
      if (apps.length === state.apps.length) return state;
      return { apps, looked: state.looked.filter((name) => apps.some((app) => app.name === name)) };
    }),
}));
