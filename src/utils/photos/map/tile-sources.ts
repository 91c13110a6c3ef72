import { TILES_MARK, type TileSourceName } from "#shared/cloud-addresses.ts";
import { filledText, optional, readJson, record } from "#shared/readers.ts";
import { desktop } from "#src/utils/desktop.ts";
import { servedSetting } from "#src/utils/served-setting.ts";
import { type CoordSystem, wgs84ToGcj02 } from "./coordinates.ts";

export type { TileSourceName };
/** Which outside service draws the map. It is changed once, when it gives none. */
export type TileSourceChoice = { name: TileSourceName; switched: boolean };

export type TileSourceConfig = {
  /** With "{s}", "{z}", "{x}" and "{y}" for a tile's place. */
  urlTemplate: string;
  /** They take the place of "{s}". */
  subdomains: readonly string[];
  minZoom: number;
  maxZoom: number;
  coordSystem: CoordSystem;
};

const TILE_SOURCES: Record<TileSourceName, TileSourceConfig> = {
  gaode: {
    urlTemplate:
      "https://webrd0{s}.is.autonavi.com/appmaptile?lang={language}&size=1&scale=1&style=8&x={x}&y={y}&z={z}",
    subdomains: ["1", "2", "3", "4"],
    minZoom: 3,
    maxZoom: 18,
    coordSystem: "gcj02",
  },
  google: {
    urlTemplate: "https://mt{s}.google.com/vt/lyrs=m&hl={language}&x={x}&y={y}&z={z}",
    subdomains: ["0", "1", "2", "3"],
    minZoom: 0,
    maxZoom: 20,
    coordSystem: "wgs84",
  },
};

const templates = record({ gaode: optional(filledText()), google: optional(filledText()) });
/** Settings may lead elsewhere, as those of a simulated home do. */
const setTemplates = () => desktop()?.clouds?.tiles ?? readJson(servedSetting(TILES_MARK) ?? "", templates);

export function resolveTileSource(name: TileSourceName, language: string): TileSourceConfig {
  const source = TILE_SOURCES[name];
  const spoken = name === "gaode" ? (language.startsWith("zh") ? "zh_cn" : "en") : language;
  const template = setTemplates()?.[name] ?? source.urlTemplate;
  return { ...source, urlTemplate: template.replace("{language}", encodeURIComponent(spoken)) };
}

/** The other service, if this one wasn't the other already. */
export const fallbackTileSource = ({ name, switched }: TileSourceChoice): TileSourceChoice | undefined =>
  switched ? undefined : { name: name === "gaode" ? "google" : "gaode", switched: true };

export const TILE_PIXELS = 256;
/** Here the square world of the tiles ends. */
const MAX_LATITUDE = 85.0511287798;

export const tileAddress = ({ urlTemplate, subdomains }: TileSourceConfig, z: number, x: number, y: number): string =>
  urlTemplate
    .replace("{s}", subdomains[Math.abs(x + y) % subdomains.length] ?? "")
    .replace("{x}", String(x))
    .replace("{y}", String(y))
    .replace("{z}", String(z));

type StaticMap = {
  lat: number;
  lng: number;
  zoom: number;
  width: number;
  height: number;
  source: TileSourceConfig;
  /** 2 takes tiles of twice as many pixels, for screens that show them. */
  density?: 1 | 2;
};
export type StaticTile = { key: string; url: string; left: number; top: number; size: number };

/** The tiles of a small map that doesn't move, and where each of them lies. */
export function staticMapTiles({ lat, lng, zoom, width, height, source, density = 2 }: StaticMap): StaticTile[] {
  const [east, north] = source.coordSystem === "gcj02" ? wgs84ToGcj02(lng, lat) : [lng, lat];
  const z = Math.round(zoom) + (density === 2 ? 1 : 0);
  const count = 2 ** z;
  const world = TILE_PIXELS * count;
  const sine = Math.sin((Math.min(Math.max(north, -MAX_LATITUDE), MAX_LATITUDE) * Math.PI) / 180);
  const left = ((east + 180) / 360) * world - (width * density) / 2;
  const top = (0.5 - Math.log((1 + sine) / (1 - sine)) / (4 * Math.PI)) * world - (height * density) / 2;
  const tiles: StaticTile[] = [];
  for (let row = Math.floor(top / TILE_PIXELS); row * TILE_PIXELS < top + height * density; row++) {
    if (row < 0 || row >= count) continue;
    for (let column = Math.floor(left / TILE_PIXELS); column * TILE_PIXELS < left + width * density; column++) {
      const wrapped = ((column % count) + count) % count;
      tiles.push({
        key: `${z}/${column}/${row}`,
        url: tileAddress(source, z, wrapped, row),
        left: (column * TILE_PIXELS - left) / density,
        top: (row * TILE_PIXELS - top) / density,
        size: TILE_PIXELS / density,
      });
    }
  }
  return tiles;
}
