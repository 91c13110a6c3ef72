import {
  filledText,
  numeric,
  isRecord,
  list,
  mapped,
  nullable,
  openRecord,
  optional,
  or,
  record,
  type ReadBy,
  type Reader,
} from "#shared/readers.ts";
import { isTrue } from "./readers.ts";

const word = filledText(4096);
const number = or(numeric, 0);
/** Ids come as numbers or as texts. */
const idText: Reader<string> = (value) => (typeof value === "string" || typeof value === "number" ? String(value) : "");
const orNull =
  <T>(reader: Reader<T>): Reader<T | null> =>
  (value) =>
    reader(value) ?? null;

const picture = {
  id: idText,
  path: word,
  uni_key: optional(word),
  file_type: number,
  width: orNull(numeric),
  height: orNull(numeric),
  created_at: number,
};
const cover = record(picture);
export type MapCover = ReadBy<typeof cover>;

const degrees = (most: number): Reader<number> =>
  mapped(numeric, (value) => (Math.abs(value) <= most ? value : undefined));
const mapLocation = record({ file_id: idText, lat: degrees(90), lon: degrees(180) });
export type MapLocation = ReadBy<typeof mapLocation>;

const cluster = record({ geohash: word, total: number, lat: numeric, lon: numeric, cover: orNull(cover) });
export type MapCluster = ReadBy<typeof cluster>;

export const mapClusters = mapped(
  (value: unknown) => (isRecord(value) ? value : {}),
  record({ precision: number, truncated: isTrue, clusters: or(list(cluster), []) }),
);
export type MapClusterResult = ReadBy<typeof mapClusters>;

/** With what lists of photos show beside the picture, such as its name and length. */
const photo = openRecord({ ...picture, location: optional(nullable(mapLocation)) });
export type MapPhoto = ReadBy<typeof photo>;

const placeName = record({ country: optional(word), province: optional(word), city: optional(word) });
const place = record({
  country: optional(word),
  province: optional(word),
  city: optional(word),
  total_photos: number,
  cover: orNull(cover),
});
export type MapPlace = ReadBy<typeof place>;
const country = record({ country: word, total_photos: number, city_total: number, cities: or(list(place), []) });
export type MapCountry = ReadBy<typeof country>;

export type MapPage<T> = { items: T[]; total: number; page: number; size: number };
type Asked = { page?: number | undefined; size?: number | undefined };

/** Older devices send only the rows; the page is told from them and from what was asked. */
const mapPage =
  <T>(row: Reader<T>, asked: Asked): Reader<MapPage<T>> =>
  (value) => {
    const answer = isRecord(value) ? value : {};
    const items = list(row)(answer["items"]) ?? [];
    return {
      items,
      total: Math.max(numeric(answer["total"]) ?? 0, items.length),
      page: numeric(answer["page"]) || asked.page || 1,
      size: numeric(answer["size"]) || asked.size || items.length,
    };
  };

export const photoPage =
  (asked: Asked): Reader<MapPage<MapPhoto> & { place?: ReadBy<typeof placeName> }> =>
  (value) => {
    const page = mapPage(photo, asked)(value);
    const named = isRecord(value) ? placeName(value["place"]) : undefined;
    return page && { ...page, ...(named && { place: named }) };
  };
export const placePage = (asked: Asked) => mapPage(place, asked);
export const countryPage = (asked: Asked) => mapPage(country, asked);
