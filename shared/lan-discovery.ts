/** How a client finds devices on its own network: one broadcast, to which each device answers. */
export const DISCOVERY_PORT = 47_111;
/** Stands before the JSON text of every datagram. */
export const DISCOVERY_MAGIC = "MVNLAN1\n";
export const DISCOVERY_PACKET_CAP = 1024;
export const DISCOVERY_APP_ID = "morvane";

export type DiscoveredDevice = { deviceSn: string; host: string; port: number };
