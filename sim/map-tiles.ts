import { createRequire } from "node:module";
import GeoJSONVT from "geojson-vt";
import { feature } from "topojson-client";
import type { Region } from "#shared/cloud-protocol.ts";
import { CORNERS } from "./device/files/drawn/places.ts";
import type { Incoming, Reply } from "./http/serve.ts";
import type { World } from "./world.ts";

const TILES = "/sim/map";
const EXTENT = 4096;
const PIXELS = 256;
/** From here on a cross marks the known corners. */
const CLOSE = 8;
/** Names of countries at these sizes only, where they have room. */
const NAMED = [3, 7] as const;

/** Where the Chinese map draws them: it lies some 500 metres off within the country. */
const SHIFTED: readonly { lat: number; lon: number }[] = [{ lat: 31.17530398, lon: 121.53154186 }, CORNERS[1]];
const corners = { gaode: SHIFTED, google: CORNERS };

/** The templates that lead pages to these tiles. */
export const mapTemplates = ({ CN, Global }: Record<Region, string>) => ({
  gaode: `${CN}${TILES}/gaode/{z}/{x}/{y}`,
  google: `${Global}${TILES}/google/{z}/{x}/{y}`,
});

type Countries = GeoJSON.FeatureCollection<GeoJSON.Polygon | GeoJSON.MultiPolygon, { name: string }>;

let made: { index: GeoJSONVT; names: { name: string; x: number; y: number; size: number }[] } | undefined;

/** The borders of the world, cut when the first tile is asked for. */
function world() {
  if (made) return made;
  const atlas = createRequire(import.meta.url)("world-atlas/countries-50m.json") as Parameters<typeof feature>[0];
  const countries = feature(atlas, atlas.objects["countries"] as never) as unknown as Countries;
  for (const { geometry } of countries.features) {
    const shapes = geometry.type === "Polygon" ? [geometry.coordinates] : geometry.coordinates;
    for (const ring of shapes.flat()) unwrap(ring);
  }
  const index = new GeoJSONVT(countries, { maxZoom: 20, indexMaxZoom: 4, tolerance: 4, extent: EXTENT, buffer: 64 });
  const names = countries.features.map(({ geometry, properties: { name } }) => {
    const rings = geometry.type === "Polygon" ? [geometry.coordinates[0]] : geometry.coordinates.map(([ring]) => ring);
    const largest = rings.map((ring) => boxOf(ring ?? [])).reduce((a, b) => (b.size > a.size ? b : a));
    return { name, ...largest };
  });
  made = { index, names };
  return made;
}

/** What lies on both sides of the date line goes on beyond it, rather than once round the world. */
function unwrap(ring: GeoJSON.Position[]): void {
  let before = ring[0]?.[0] ?? 0;
  for (const place of ring) {
    const lon = place[0] ?? 0;
    place[0] = lon - Math.round((lon - before) / 360) * 360;
    before = place[0];
  }
}

/** The middle of a ring and its width, as parts of the world. */
function boxOf(ring: GeoJSON.Position[]) {
  const places = ring.map(([lon = 0, lat = 0]) => placeOf(lat, lon));
  const [xs, ys] = [places.map(({ x }) => x), places.map(({ y }) => y)];
  const [left, right] = [Math.min(...xs), Math.max(...xs)];
  return { x: (left + right) / 2, y: (Math.min(...ys) + Math.max(...ys)) / 2, size: right - left };
}

function placeOf(lat: number, lon: number) {
  const sine = Math.sin((Math.max(Math.min(lat, 85), -85) * Math.PI) / 180);
  return { x: (lon + 180) / 360, y: 0.5 - Math.log((1 + sine) / (1 - sine)) / (4 * Math.PI) };
}

/** Plays both outside services that draw maps. */
export const mapTiles =
  (home: World) =>
  ({ method, path }: Incoming, region: Region): Promise<Reply> | undefined => {
    const [, source, z, x, y] = /^\/sim\/map\/(gaode|google)\/(\d+)\/(\d+)\/(\d+)$/.exec(path) ?? [];
    if (source !== "gaode" && source !== "google") return undefined;
    home.journal.add({ time: home.now(), at: region, route: "cloud", method, path, status: 200, executed: true });
    const headers = { "content-type": "image/svg+xml", "cache-control": "public, max-age=86400" };
    const bytes = method === "HEAD" ? "" : tile(source, Number(z), Number(x), Number(y));
    return Promise.resolve({ status: 200, headers, bytes });
  };

function tile(source: keyof typeof corners, z: number, x: number, y: number): string {
  const { index, names } = world();
  const scale = PIXELS / EXTENT;
  const number = (value: number) => String(Math.round(value * scale * 10) / 10);
  const shapes = (index.getTile(z, x, y)?.features ?? []).map(({ geometry }) =>
    (geometry as [number, number][][])
      .map((ring) => `M${ring.map(([a, b]) => `${number(a)} ${number(b)}`).join("L")}Z`)
      .join(""),
  );
  const at = (place: { x: number; y: number }) =>
    [(place.x * 2 ** z - x) * PIXELS, (place.y * 2 ** z - y) * PIXELS] as const;
  const isNear = (value: number) => value > -PIXELS && value < 2 * PIXELS;
  const labels = names.flatMap((one) => {
    const [left, top] = at(one);
    const hasRoom = z >= NAMED[0] && z <= NAMED[1] && one.size * 2 ** z * PIXELS > one.name.length * 9;
    if (!hasRoom || !isNear(left) || !isNear(top)) return [];
    return [`<text x="${Math.round(left)}" y="${Math.round(top)}">${one.name.replaceAll("&", "&amp;")}</text>`];
  });
  const crosses = corners[source].flatMap(({ lat, lon }) => {
    const [left, top] = at(placeOf(lat, lon));
    if (z < CLOSE || !isNear(left) || !isNear(top)) return [];
    return [`<path class="c" d="M${left - 14} ${top}h28M${left} ${top - 14}v28"/>`];
  });
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${PIXELS}" height="${PIXELS}"><style>path{fill:#f7f5ef;stroke:#d5d3cd;stroke-width:.8}.c{stroke:#c2402f;stroke-width:2}text{font:11px sans-serif;fill:#9a9a94;text-anchor:middle}</style><rect width="${PIXELS}" height="${PIXELS}" fill="#dfe6ee"/><path d="${shapes.join("")}"/>${crosses.join("")}${labels.join("")}</svg>`;
}
