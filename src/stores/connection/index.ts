import type { NetworkChange } from "#src/services/page/network-monitor.ts";

/** Looks whether the connection to the device survived a change of the network. There is no connection yet. */
export function handleConnectionNetworkChange(_reason: NetworkChange): void {}
