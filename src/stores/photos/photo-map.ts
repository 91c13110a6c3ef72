import { useEffect, useState } from "react";
import { flag, finite, oneOf, optional, type ReadBy, record } from "#shared/readers.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { ClusterQuery } from "#src/utils/photos/map/cluster-query.ts";
import { detectTileSource } from "#src/utils/photos/map/detect-tile-source.ts";
import type { TileSourceChoice } from "#src/utils/photos/map/tile-sources.ts";
import { ownLife, sessionKey } from "#src/utils/session/index.ts";
import { keptLanding } from "./kept-landing.ts";

/** Everything, in few cells. */
export const WORLD: ClusterQuery = { min_lat: -90, max_lat: 90, min_lon: -180, max_lon: 180, zoom: 2 };

/** Devices of which this account is known to have agreed. Another account is asked by itself. */
const granted = new Set<string>();
const consentKey = (deviceSn: string) => `${sessionKey()} ${deviceSn}`;
export const isMapConsentGranted = (deviceSn: string): boolean => granted.has(consentKey(deviceSn));
export const markMapConsentGranted = (deviceSn: string): void => void granted.add(consentKey(deviceSn));

export async function checkMapConsent(client: Pick<LocalServerClient, "deviceSn" | "getMapConsent">): Promise<boolean> {
  const { enabled } = await client.getMapConsent();
  if (enabled) markMapConsentGranted(client.deviceSn);
  return enabled;
}

type Counted = { total: number; lat: number; lon: number };

/** How many pictures know their place, where most of them are, and how far they lie apart. */
export function summarizePhotoMapOverview(clusters: readonly Counted[]) {
  const counted = clusters.filter(({ total }) => total > 0);
  const [first] = counted;
  if (!first) return { total: 0 };
  const densest = counted.reduce((best, one) => (one.total > best.total ? one : best), first);
  const [lats, lons] = [counted.map(({ lat }) => lat), counted.map(({ lon }) => lon)];
  return {
    total: counted.reduce((sum, { total }) => sum + total, 0),
    densest: { lat: densest.lat, lng: densest.lon },
    bounds: {
      south: Math.min(...lats),
      west: Math.min(...lons),
      north: Math.max(...lats),
      east: Math.max(...lons),
    },
  };
}

/** The time zone that the device was given, which tells where it stands. */
export const timeZoneOf = async (client: LocalServerClient): Promise<string | undefined> =>
  (await client.getDeviceTimeSettings()).timezone || undefined;

export type PhotoMapAlbumState = {
  supported: boolean;
  status: "loading" | "ready" | "error";
  count?: number | undefined;
  /** In WGS-84. */
  center?: { lat: number; lng: number } | undefined;
  /** Only once the user has agreed to outside maps. */
  tileSource?: TileSourceChoice | undefined;
};
const LOADING: PhotoMapAlbumState = { supported: false, status: "loading" };
const shown = record({
  supported: flag,
  count: optional(finite),
  center: optional(record({ lat: finite, lng: finite })),
  tileSource: optional(record({ name: oneOf("gaode", "google"), switched: flag })),
});
type Known = ReadBy<typeof shown>;
/** Without the service that drew it: after a restart it is asked for again only once the device has said yes. */
const kept = keptLanding("map", record({ supported: flag, count: optional(finite) }));
let last: { deviceSn: string; known: Known } | undefined;

async function loadPhotoMapAlbum(client: LocalServerClient): Promise<Known> {
  const capabilities = await client.getRuntimeCapabilities();
  if (!capabilities.includes("photo_map")) return { supported: false };
  const overview = client.getMapClusters(WORLD).then(
    ({ clusters }) => summarizePhotoMapOverview(clusters),
    () => undefined,
  );
  try {
    const [isAllowed, seen] = await Promise.all([checkMapConsent(client), overview]);
    const center = seen?.densest;
    const decision =
      isAllowed && center ? await detectTileSource({ deviceTimeZone: () => timeZoneOf(client) }) : undefined;
    return {
      supported: true,
      ...(seen && { count: seen.total }),
      ...(center && { center }),
      ...(decision && { tileSource: decision.tileSource }),
    };
  } catch (error) {
    console.info("[photos] the map's card can't be filled", error);
    return { supported: true };
  }
}

/** What the card of the map shows. Nothing asks an outside service before the user has agreed. */
export function usePhotoMapAlbum(client: LocalServerClient, refreshKey: number): PhotoMapAlbumState {
  const { deviceSn } = client;
  const [found, setFound] = useState(() => {
    const stored = last?.deviceSn === deviceSn ? last.known : kept.read(deviceSn);
    return stored && { deviceSn, known: stored };
  });
  useEffect(() => {
    const { isOver, end } = ownLife(() => refreshKey >= 0);
    loadPhotoMapAlbum(client).then(
      (known) => {
        if (isOver()) return undefined;
        last = { deviceSn: client.deviceSn, known };
        const { supported, count } = known;
        kept.write(client.deviceSn, count === undefined ? { supported } : { supported, count });
        return setFound(last);
      },
      (error: unknown) => console.info("[photos] the device doesn't say whether it knows maps", error),
    );
    return end;
  }, [client, refreshKey]);
  if (found?.deviceSn !== deviceSn) return LOADING;
  const { known } = found;
  return { ...known, status: known.supported && known.count === undefined ? "error" : "ready" };
}
