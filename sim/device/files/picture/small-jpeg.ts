import { setImmediate as breathe } from "node:timers/promises";
import { type Component, type JpegMarks, readJpegMarks } from "./jpeg-marks.ts";

/** Three bytes for each pixel, row by row. */
export type Pixels = { width: number; height: number; rgb: Buffer };

/** How much of a change across a block is seen between the middles of its halves. */
const HALF = 0.906;

type Plane = { width: number; values: Uint8ClampedArray };

/**
 * A photo at an eighth or a quarter of its size. It reads only how light each block is and how that changes across it, which
 * takes a small part of the time that the whole photo would.
 */
export async function smallJpeg(bytes: Buffer, longestSide: number): Promise<Pixels | undefined> {
  const marks = readJpegMarks(bytes);
  if (!marks) return undefined;
  const side = Math.max(marks.width, marks.height) / 4 <= longestSide ? 2 : 1;
  const planes = await readPlanes(bytes, marks, side);
  return upright(coloured(marks, planes, side), marks.orientation);
}

async function readPlanes(bytes: Buffer, marks: JpegMarks, side: 1 | 2): Promise<Plane[]> {
  const { components, restart } = marks;
  const [most, tallest] = [Math.max(...components.map(({ h }) => h)), Math.max(...components.map(({ v }) => v))];
  const across = Math.ceil(marks.width / (8 * most));
  const down = Math.ceil(marks.height / (8 * tallest));
  const planes = components.map(({ h, v }): Plane => {
    const width = across * h * side;
    return { width, values: new Uint8ClampedArray(width * down * v * side) };
  });
  const bits = new Bits(bytes, marks.start);
  const light = components.map(() => 0);

  for (let row = 0; row < down; row += 1) {
    if (row % 16 === 0) await breathe();
    for (let column = 0; column < across; column += 1) {
      const unit = row * across + column;
      if (restart && unit && unit % restart === 0) {
        bits.passMark();
        light.fill(0);
      }
      for (const [index, component] of components.entries()) {
        const plane = planes[index] as Plane;
        for (let block = 0; block < component.h * component.v; block += 1) {
          const x = column * component.h + (block % component.h);
          const y = row * component.v + Math.floor(block / component.h);
          light[index] = readBlock(bits, component, light[index] ?? 0, plane, (y * plane.width + x) * side, side);
        }
      }
    }
  }
  return planes;
}

/** Answers how light the block is, for the next one tells only the difference. */
function readBlock(
  bits: Bits,
  { scale, dc, ac }: Component,
  before: number,
  { width, values }: Plane,
  at: number,
  side: number,
): number {
  const light = before + bits.number(bits.meaning(dc));
  let right = 0;
  let below = 0;
  let both = 0;
  for (let place = 1; place < 64; place += 1) {
    const meaning = bits.meaning(ac);
    const length = meaning & 15;
    if (length === 0 && meaning !== 0xf0) break;
    place += meaning >> 4;
    if (length === 0) continue;
    const value = bits.number(length);
    if (place === 1) right = value * (scale[1] ?? 1) * HALF;
    else if (place === 2) below = value * (scale[2] ?? 1) * HALF;
    else if (place === 4) both = value * (scale[4] ?? 1) * HALF * HALF;
  }
  const middle = (light * (scale[0] ?? 1)) / 8 + 128;
  if (side === 1) values[at] = middle;
  else {
    values[at] = middle + (right + below + both) / 8;
    values[at + 1] = middle + (below - right - both) / 8;
    values[at + width] = middle + (right - below - both) / 8;
    values[at + width + 1] = middle + (both - right - below) / 8;
  }
  return light;
}

function coloured({ width, height, components }: JpegMarks, planes: Plane[], side: number): Pixels {
  const small = { width: Math.ceil((width * side) / 8), height: Math.ceil((height * side) / 8) };
  const rgb = Buffer.alloc(small.width * small.height * 3);
  const [most, tallest] = [Math.max(...components.map(({ h }) => h)), Math.max(...components.map(({ v }) => v))];
  const valueAt = (index: number, x: number, y: number) => {
    const plane = planes[index];
    const component = components[index];
    if (!plane || !component) return 128;
    const column = Math.floor((x * component.h) / most);
    return plane.values[Math.floor((y * component.v) / tallest) * plane.width + column] ?? 128;
  };
  const byte = (value: number) => Math.max(0, Math.min(255, Math.round(value)));
  for (let y = 0, at = 0; y < small.height; y += 1) {
    for (let x = 0; x < small.width; x += 1) {
      const light = valueAt(0, x, y);
      const blue = valueAt(1, x, y) - 128;
      const red = valueAt(2, x, y) - 128;
      rgb[at++] = byte(light + 1.402 * red);
      rgb[at++] = byte(light - 0.344 * blue - 0.714 * red);
      rgb[at++] = byte(light + 1.772 * blue);
    }
  }
  return { ...small, rgb };
}

/** As it was seen: a camera held upright stores its picture lying. */
function upright(pixels: Pixels, orientation: number): Pixels {
  const { width, height, rgb } = pixels;
  const source: Readonly<Record<number, (x: number, y: number) => [number, number]>> = {
    3: (x, y) => [width - 1 - x, height - 1 - y],
    6: (x, y) => [y, height - 1 - x],
    8: (x, y) => [width - 1 - y, x],
  };
  const from = source[orientation];
  if (!from) return pixels;
  const turned = orientation === 3 ? { width, height } : { width: height, height: width };
  const result = Buffer.alloc(rgb.length);
  for (let y = 0, at = 0; y < turned.height; y += 1) {
    for (let x = 0; x < turned.width; x += 1, at += 3) {
      const [column, row] = from(x, y);
      rgb.copy(result, at, (row * width + column) * 3, (row * width + column) * 3 + 3);
    }
  }
  return { ...turned, rgb: result };
}

/** The coded picture, bit by bit. Behind its end there are only zeros. */
class Bits {
  readonly #bytes: Buffer;
  #at: number;
  /** What comes next, from the top bit on. */
  #next = 0;
  #count = 0;

  constructor(bytes: Buffer, at: number) {
    this.#bytes = bytes;
    this.#at = at;
  }

  meaning(codes: Uint16Array): number {
    this.#fill();
    const found = codes[this.#next >>> 16] ?? 0;
    this.#pass(found >> 8 || 16);
    return found & 255;
  }

  /** A number of so many bits; the lower half of what they can say stands for negative ones. */
  number(length: number): number {
    if (length === 0) return 0;
    this.#fill();
    const value = this.#next >>> (32 - length);
    this.#pass(length);
    return value < 1 << (length - 1) ? value - (1 << length) + 1 : value;
  }

  passMark(): void {
    this.#next = this.#count = 0;
    const bytes = this.#bytes;
    while (this.#at < bytes.length && !(bytes[this.#at] === 0xff && (bytes[this.#at + 1] ?? 0) >= 0xd0)) this.#at += 1;
    this.#at += 2;
  }

  #pass(length: number): void {
    this.#next = length === 32 ? 0 : this.#next << length;
    this.#count -= length;
  }

  #fill(): void {
    while (this.#count <= 24) {
      let byte = this.#bytes[this.#at] ?? 0;
      if (byte === 0xff) {
        // A real one is followed by a zero; anything else marks the end of this stretch.
        if (this.#bytes[this.#at + 1] === 0) this.#at += 2;
        else byte = 0;
      } else this.#at += 1;
      this.#next |= byte << (24 - this.#count);
      this.#count += 8;
    }
  }
}
