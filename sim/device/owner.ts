import type { Device } from "./device.ts";
import { revokeAllGrants } from "./tokens.ts";
import { rememberedFor } from "./remembered.ts";

/** Whether the device has dropped its owner, and at whose request. */
export const ownerOf = rememberedFor("owner", () => ({ isGone: false, operations: new Set<string>() }));

/** It lets nobody in until it is set up anew. A request that it knows already changes nothing. */
export function dropOwner(device: Device, operation: string): void {
  const owner = ownerOf(device);
  if (owner.operations.has(operation)) return;
  owner.operations.add(operation);
  owner.isGone = true;
  revokeAllGrants(device);
}

export const unbindState = (device: Device) => ({
  capability: "owner-credential-clear-v1",
  state: ownerOf(device).isGone ? "UNBOUND" : "BOUND",
  can_unbind: !ownerOf(device).isGone,
  ble_available: true,
  ble_advertising: ownerOf(device).isGone,
});
