/** Pixels in rows from the top, three bytes each. */
export type ColourBuffer = { width: number; height: number; rgb: Uint8Array };
export type GreyBuffer = { width: number; height: number; gray: Uint8Array };
export type Colour = readonly [r: number, g: number, b: number];
export type Lookup = (x: number, y: number) => Colour;
export type Box = readonly [x: number, y: number, width: number, height: number];
export type Corners = readonly [x1: number, y1: number, x2: number, y2: number];

export const THUMB_WIDTH = 240;
export const THUMB_HEIGHT = 280;

export const clamp = (value: number, least: number, most: number): number => Math.max(least, Math.min(most, value));

/** Halves go to the even neighbour. */
export function pyRound(value: number): number {
  const floor = Math.floor(value);
  const rest = value - floor;
  if (rest === 0.5) return floor % 2 === 0 ? floor : floor + 1;
  return rest < 0.5 ? floor : floor + 1;
}

export function median(values: readonly number[]): number {
  const sorted = values.toSorted((one, other) => one - other);
  const middle = sorted.length >> 1;
  return sorted.length % 2 ? (sorted[middle] ?? 0) : ((sorted[middle - 1] ?? 0) + (sorted[middle] ?? 0)) / 2;
}

export const distance = (one: Colour, other: Colour): number =>
  Math.max(Math.abs(one[0] - other[0]), Math.abs(one[1] - other[1]), Math.abs(one[2] - other[2]));

const MOST_TINT = 12;
export const isNeutral = (colour: Colour): boolean => Math.max(...colour) - Math.min(...colour) <= MOST_TINT;

export const lookupIn =
  ({ width, rgb }: ColourBuffer): Lookup =>
  (x, y) => {
    const at = (y * width + x) * 3;
    return [rgb[at] ?? 0, rgb[at + 1] ?? 0, rgb[at + 2] ?? 0];
  };

export function crop(
  { width, height, rgb }: ColourBuffer,
  x1: number,
  y1: number,
  x2: number,
  y2: number,
): ColourBuffer {
  const [left, top] = [clamp(Math.floor(x1), 0, width), clamp(Math.floor(y1), 0, height)];
  const [right, bottom] = [clamp(Math.ceil(x2), left, width), clamp(Math.ceil(y2), top, height)];
  const part = new Uint8Array((right - left) * (bottom - top) * 3);
  for (let y = top, to = 0; y < bottom; y++, to += (right - left) * 3)
    part.set(rgb.subarray((y * width + left) * 3, (y * width + right) * 3), to);
  return { width: right - left, height: bottom - top, rgb: part };
}

const greyOf = (rgb: Uint8Array, at: number) =>
  Math.round(0.299 * (rgb[at] ?? 0) + 0.587 * (rgb[at + 1] ?? 0) + 0.114 * (rgb[at + 2] ?? 0));

/**
 * A small grey picture, mixed from the four nearest pixels. Only those that it needs become grey: a window has hundreds of
 * times as many.
 */
export function thumbnail({ width, height, rgb }: ColourBuffer): GreyBuffer {
  const wide = Math.min(THUMB_WIDTH, width);
  const high = Math.min(THUMB_HEIGHT, Math.max(1, Math.round(height * Math.min(1, wide / width))));
  const gray = new Uint8Array(wide * high);
  const placesOf = (length: number, source: number) =>
    Array.from({ length }, (_, at) => {
      const exact = ((at + 0.5) * source) / length - 0.5;
      const first = clamp(Math.floor(exact), 0, source - 1);
      return { first, second: Math.min(source - 1, first + 1), part: clamp(exact - first, 0, 1) };
    });
  const columns = placesOf(wide, width);
  for (const [y, row] of placesOf(high, height).entries())
    for (const [x, column] of columns.entries()) {
      const mix = (line: number) => {
        const at = line * width;
        const one = greyOf(rgb, (at + column.first) * 3);
        return one + (greyOf(rgb, (at + column.second) * 3) - one) * column.part;
      };
      const above = mix(row.first);
      gray[y * wide + x] = clamp(Math.round(above + (mix(row.second) - above) * row.part), 0, 255);
    }
  return { width: wide, height: high, gray };
}
