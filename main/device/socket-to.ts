import { connect, type Socket } from "node:net";

/** A bare connection to the server behind an address. */
export function socketTo(baseUrl: string): Socket {
  const { hostname, port } = new URL(baseUrl);
  return connect({ host: hostname.replace(/^\[|\]$/g, ""), port: Number(port || 80) });
}
