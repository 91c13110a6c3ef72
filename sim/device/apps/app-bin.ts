import type { Device } from "../device.ts";
import { appsOf, become, findApp, type SimulatedApp } from "./apps.ts";
import { tellTasks } from "./tasks.ts";

const inBin = (device: Device, name: string) =>
  appsOf(device)
    .list.filter((app) => app.name === name && app.state === "recycled")
    .toSorted((a, b) => b.deleted_at.localeCompare(a.deleted_at));

export function recycleApp(device: Device, app: SimulatedApp): SimulatedApp {
  Object.assign(app, {
    state: "recycled",
    effective_state: "stopped",
    is_pinned: false,
    pinned_at: "",
    deleted_at: new Date(device.world.now()).toISOString(),
  });
  tellTasks(device, app);
  return app;
}

/** Of several with the same name the one comes back that was deleted last, whichever was meant. */
export function recoverApp(device: Device, name: string): SimulatedApp | "gone" | "conflict" | "full" {
  const [app] = inBin(device, name);
  const { list, most } = appsOf(device);
  if (!app) return "gone";
  if (findApp(device, name)) return "conflict";
  if (list.filter(({ state }) => state !== "recycled").length >= most.apps) return "full";
  app.deleted_at = "";
  become(app, "stopped");
  return app;
}

/** Removes all that the bin has under this name. */
export function purgeApp(device: Device, name: string): boolean {
  const apps = appsOf(device);
  const gone = inBin(device, name);
  apps.list = apps.list.filter((app) => !gone.includes(app));
  return gone.length > 0;
}
