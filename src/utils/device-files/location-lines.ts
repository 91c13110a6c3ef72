import { isRecord } from "#shared/readers.ts";

/** Where a photo was taken, as a device tells it; older ones leave that to the notes of the camera. */
export type FileAddress = Partial<
  Record<
    | "formatted_address"
    | "country"
    | "country_code"
    | "province"
    | "city"
    | "district"
    | "town"
    | "street"
    | "street_number",
    unknown
  >
>;
export type FileLocation = { latitude?: unknown; longitude?: unknown; address?: FileAddress | null | undefined };

const clean = (value: unknown): string => (typeof value === "string" ? value.trim() : "");
const PARTS = ["country", "province", "city", "district", "town", "street", "street_number"] as const;
/** There an address is written without anything between its parts. */
const JOINED = new Set(["CN", "JP", "KR"]);
const IS_EAST_ASIAN = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u;

export function formatFileLocationAddress(address: FileAddress | null | undefined): string | undefined {
  if (!address) return undefined;
  const whole = clean(address.formatted_address);
  if (whole) return whole;
  const parts = [...new Set(PARTS.map((name) => clean(address[name])).filter(Boolean))];
  if (parts.length === 0) return undefined;
  const isJoined =
    JOINED.has(clean(address.country_code).toUpperCase()) || parts.every((part) => IS_EAST_ASIAN.test(part));
  return parts.join(isJoined ? "" : ", ");
}

const COORDINATE = /^[+-]?\d+(?:\.\d+)?/;

/** One coordinate, written as a number or as cameras write it. */
export function numericCoordinate(value: unknown, min: number, max: number): number | undefined {
  let number = typeof value === "number" ? value : Number.NaN;
  if (typeof value === "string") {
    const text = value.trim();
    number = Number(COORDINATE.exec(text)?.[0] ?? Number.NaN);
    if (/[SW]$/i.test(text) && number > 0) number = -number;
  }
  return Number.isFinite(number) && number >= min && number <= max ? number : undefined;
}

type Pair = readonly [latitude: number, longitude: number];

export function coordinatePair(value: unknown): Pair | undefined {
  const values: readonly unknown[] =
    typeof value === "string" ? value.split(/[,;]/) : Array.isArray(value) ? value : [];
  const [latitude, longitude] = [numericCoordinate(values[0], -90, 90), numericCoordinate(values[1], -180, 180)];
  return latitude === undefined || longitude === undefined ? undefined : [latitude, longitude];
}

/** As exact as a house. */
const formatCoordinate = (value: number): string => String(Number(value.toFixed(5)));

/** `raw` is what the camera has noted. What is there but can't be read isn't made up for by something else. */
export function formatFileLocationCoordinates(
  location: FileLocation | null | undefined,
  raw?: Readonly<Record<string, unknown>>,
): string | undefined {
  const pair = coordinatePair(raw?.["GPSPosition"]);
  const latitude = numericCoordinate(location?.latitude ?? pair?.[0] ?? raw?.["GPSLatitude"], -90, 90);
  const longitude = numericCoordinate(location?.longitude ?? pair?.[1] ?? raw?.["GPSLongitude"], -180, 180);
  if (latitude === undefined || longitude === undefined) return undefined;
  return `${formatCoordinate(latitude)}, ${formatCoordinate(longitude)}`;
}

/** Both lines of a file's details; absent where nothing is known. */
export function fileLocationLines(more: unknown): { address?: string | undefined; coordinates?: string | undefined } {
  const { location, exif } = isRecord(more) ? more : {};
  const place = isRecord(location) ? (location as FileLocation) : undefined;
  // Some devices write the parts of the address beside the coordinates.
  const address = isRecord(place?.address) ? place.address : (place as FileAddress | undefined);
  return {
    address: formatFileLocationAddress(address),
    coordinates: formatFileLocationCoordinates(place, isRecord(exif) ? exif : undefined),
  };
}
