import type { SimulatedCloud } from "#sim/cloud/start.ts";

/** A rented device is being set up for as long as a test wants to look, and ready with the result. */
export function holdSetUp({ hosts, purchases }: SimulatedCloud, owner: string): () => void {
  hosts.setUpSeconds = 3600;
  return () => {
    for (const host of hosts.ofAccount(owner)) host.readyAt = 0;
    for (const order of purchases.all) if (order.dueAt !== undefined) order.dueAt = 0;
  };
}
