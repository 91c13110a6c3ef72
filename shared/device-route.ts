import { filledText, oneOf, optional, record, within, type ReadBy } from "./readers.ts";

/** How a device is reached, the best way first: over the local network, through a tunnel, or at its public address. */
export const ROUTE_KINDS = ["lan", "p2p", "cloud"] as const;
export const routeKind = oneOf(...ROUTE_KINDS);
export type RouteKind = ReadBy<typeof routeKind>;

export const port = within(1, 65_535);
const origin = filledText(512);

/** A verified way to a device, as pages see it. */
export const desktopRoute = record({
  kind: routeKind,
  /** Where the device's API answers. */
  baseUrl: origin,
  /** Where files and media are transferred. */
  transferBaseUrl: origin,
  peerId: optional(filledText(512)),
});
export type DesktopRoute = ReadBy<typeof desktopRoute>;
