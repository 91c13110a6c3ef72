/**
 * Maps published in mainland China lie some hundred metres off, by a transform that is known. Devices know places as
 * satellites do (WGS-84); only what stands on such a map is moved.
 */
export type CoordSystem = "gcj02" | "wgs84";
export type LngLat = [lng: number, lat: number];

const { PI } = Math;
/** Of the ellipsoid that the transform is made for: half its longer axis in metres, and its flattening. */
const [A, EE] = [6_378_245, 0.006_693_421_622_965_943];

type Area = readonly [north: number, west: number, south: number, east: number];
/** Together these are the mainland, roughly; the others are taken out of them again. */
const INSIDE: readonly Area[] = [
  [49.2204, 79.4462, 42.8899, 96.33],
  [54.1415, 109.6872, 39.3742, 135.0002],
  [42.8899, 73.1246, 29.5297, 124.143255],
  [29.5297, 82.9684, 26.7186, 97.0352],
  [29.5297, 97.0253, 20.414096, 124.367395],
  [20.414096, 107.975793, 17.871542, 111.744104],
];
const OUTSIDE: readonly Area[] = [
  [25.398623, 119.921265, 21.785006, 122.497559],
  [22.284, 101.8652, 20.0988, 106.665],
  [21.5422, 106.4525, 20.4878, 108.051],
  [55.8175, 109.0323, 50.3257, 119.127],
  [55.8175, 127.4568, 49.5574, 137.0227],
  [44.8922, 131.2662, 42.5692, 137.0227],
];

const lies =
  (lng: number, lat: number) =>
  ([north, west, south, east]: Area) =>
    lat <= north && lat >= south && lng >= west && lng <= east;
export const isInChina = (lng: number, lat: number): boolean =>
  INSIDE.some(lies(lng, lat)) && !OUTSIDE.some(lies(lng, lat));

/** Waves of these heights and lengths. */
const waves = (value: number, ...heights: [height: number, length: number][]) =>
  (heights.reduce((sum, [height, length]) => sum + height * Math.sin(value * length), 0) * 2) / 3;

export const transformLat = (x: number, y: number): number =>
  -100 +
  2 * x +
  3 * y +
  0.2 * y * y +
  0.1 * x * y +
  0.2 * Math.sqrt(Math.abs(x)) +
  waves(x, [20, 6 * PI], [20, 2 * PI]) +
  waves(y, [20, PI], [40, PI / 3]) +
  waves(y, [160, PI / 12], [320, PI / 30]);
export const transformLng = (x: number, y: number): number =>
  300 +
  x +
  2 * y +
  0.1 * x * x +
  0.1 * x * y +
  0.1 * Math.sqrt(Math.abs(x)) +
  waves(x, [20, 6 * PI], [20, 2 * PI]) +
  waves(x, [20, PI], [40, PI / 3]) +
  waves(x, [150, PI / 12], [300, PI / 30]);

/** How far the map is off at a place. */
function offsetAt(lng: number, lat: number): LngLat {
  if (!isInChina(lng, lat)) return [0, 0];
  const magic = 1 - EE * Math.sin((lat / 180) * PI) ** 2;
  const root = Math.sqrt(magic);
  const dLat = (transformLat(lng - 105, lat - 35) * 180) / (((A * (1 - EE)) / (magic * root)) * PI);
  const dLng = (transformLng(lng - 105, lat - 35) * 180) / ((A / root) * Math.cos((lat / 180) * PI) * PI);
  return [dLng, dLat];
}

export function wgs84ToGcj02(lng: number, lat: number): LngLat {
  const [dLng, dLat] = offsetAt(lng, lat);
  return [lng + dLng, lat + dLat];
}
/** Right to a few metres. */
export function gcj02ToWgs84(lng: number, lat: number): LngLat {
  const [dLng, dLat] = offsetAt(lng, lat);
  return [lng - dLng, lat - dLat];
}
