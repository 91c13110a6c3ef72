import type { Device } from "../device.ts";
import { albumOf } from "./album.ts";
import { appsOf } from "./apps.ts";

/** Apps and the album share the places. */
export function arePinsFull(device: Device): boolean {
  const { list, most } = appsOf(device);
  return list.filter((app) => app.is_pinned).length + Number(albumOf(device).pinned) >= most.pins;
}
