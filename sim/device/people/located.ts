import { type Device, keptFor } from "../device.ts";
import { indexed } from "../endpoints/file-index.ts";
import type { FileEntry } from "../files/entry.ts";
import { CORNERS, PLACES } from "../files/drawn/places.ts";

export type Located = { entry: FileEntry; lat: number; lon: number; hash: string };
type Cell = { geohash: string; total: number; lat: number; lon: number; cover: FileEntry };

const LETTERS = "0123456789bcdefghjkmnpqrstuvwxyz";
const LONGEST = 9;

/** The cell of the world in which a place lies; each further letter makes it smaller. */
export function geohashOf(lat: number, lon: number, length = LONGEST): string {
  const spans = { lat: [-90, 90], lon: [-180, 180] };
  let hash = "";
  for (let [bit, letter] = [0, 0]; hash.length < length; bit++) {
    const [span, value] = bit % 2 === 0 ? [spans.lon, lon] : [spans.lat, lat];
    const middle = ((span[0] ?? 0) + (span[1] ?? 0)) / 2;
    const isUpper = value >= middle;
    span[isUpper ? 0 : 1] = middle;
    letter = letter * 2 + Number(isUpper);
    if (bit % 5 !== 4) continue;
    hash += LETTERS[letter];
    letter = 0;
  }
  return hash;
}

const known = keptFor(() => ({ version: -1, all: [] as Located[], cells: new Map<number, Cell[]>() }));

async function located(device: Device) {
  const cache = known(device);
  const { version } = await device.files.everything();
  if (cache.version !== version) {
    cache.version = version;
    cache.cells.clear();
    cache.all = (await indexed(device, { types: [1, 2] })).toReversed().flatMap((entry) => {
      const place = device.files.drawn?.find(entry.path)?.place;
      return place ? [{ entry, ...place, hash: geohashOf(place.lat, place.lon) }] : [];
    });
  }
  return cache;
}

/** All pictures of the device that know where they were taken, in cells of this size. */
export async function cellsOf(device: Device, precision: number): Promise<readonly Cell[]> {
  const { all, cells } = await located(device);
  const made = cells.get(precision);
  if (made) return made;
  const found = new Map<string, Cell>();
  for (const { entry, lat, lon, hash } of all) {
    const geohash = hash.slice(0, precision);
    const cell = found.get(geohash) ?? { geohash, total: 0, lat: 0, lon: 0, cover: entry };
    cell.lat += (lat - cell.lat) / (cell.total + 1);
    cell.lon += (lon - cell.lon) / (cell.total + 1);
    cell.total++;
    found.set(geohash, cell);
  }
  const result = [...found.values()];
  cells.set(precision, result);
  return result;
}

/** The newest first. */
export async function picturesIn(device: Device, geohashes: readonly string[]): Promise<Located[]> {
  const { all } = await located(device);
  return all.filter(({ hash }) => geohashes.some((cell) => cell !== "" && hash.startsWith(cell)));
}

const distance = (a: { lat: number; lon: number }, b: { lat: number; lon: number }) =>
  Math.hypot(a.lat - b.lat, a.lon - b.lon);

const nearest = (at: { lat: number; lon: number }) =>
  [...PLACES, ...CORNERS].reduce((best, place) => (distance(place, at) < distance(best, at) ? place : best));

/** What people would call the place, as far as all of them were taken there. */
export function placeOf(pictures: readonly Located[]): { country?: string; province?: string; city?: string } {
  const places = [...new Set(pictures.map(nearest))];
  const common = (key: "country" | "province" | "city") =>
    new Set(places.map((place) => place[key])).size === 1 ? { [key]: places[0]?.[key] } : {};
  return { ...common("country"), ...common("province"), ...common("city") };
}

/** All pictures by the place where they were taken. */
export async function picturesByPlace(device: Device) {
  const { all } = await located(device);
  return [...Map.groupBy(all, nearest)].map(([{ country, province, city }, pictures]) => ({
    place: { country, province, city },
    pictures,
  }));
}
