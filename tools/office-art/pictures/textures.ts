import { clamp, dice, mix, type Vec } from "../kit/vector.ts";
import type { Picture } from "./draw.ts";
import { colours } from "../palette.ts";

/** Values between 0 and 1 that go on beyond each edge where they began at the other one. */
function noise(cells: number, seed: number) {
  const random = dice(seed);
  const values = Float32Array.from({ length: cells * cells }, () => random());
  return (u: number, v: number) => {
    const [x, y] = [u * cells, v * cells];
    const at = (dx: number, dy: number) => values[((Math.floor(y) + dy) % cells) * cells + ((Math.floor(x) + dx) % cells)]!;
    const [fx, fy] = [x % 1, y % 1].map((part) => part * part * (3 - 2 * part)) as [number, number];
    return mix(mix(at(0, 0), at(1, 0), fx), mix(at(0, 1), at(1, 1), fx), fy);
  };
}

/** A seamless, nearly grey floor, which the scene colours. `at` gets the place from 0 to 1 and answers the brightness. */
function floor(at: (u: number, v: number) => number): Picture {
  const size = 512;
  const data = new Uint8ClampedArray(size * size * 4);
  for (let pixel = 0; pixel < size * size; pixel++) {
    const bright = at(((pixel % size) + 0.5) / size, (Math.floor(pixel / size) + 0.5) / size) * 255;
    data.set([bright, bright * 0.996, bright * 0.988, 255], pixel * 4);
  }
  return { width: size, height: size, data };
}
/** How far a place is from the nearest line of a raster, as a share of one field. */
const toLine = (value: number, fields: number) => 0.5 - Math.abs(((value * fields) % 1) - 0.5);
const line = (distance: number, wide: number) => 1 - clamp((distance - wide) / wide);

function carpet(): Picture {
  const [thread, patch] = [noise(128, 1), noise(9, 2)];
  return floor((u, v) => {
    const [column, row] = [Math.floor(u * 4), Math.floor(v * 4)];
    const isTurned = (column + row) % 2 === 1;
    const pile = Math.sin((isTurned ? u : v) * 512 * 0.7854) * 0.022;
    const seam = Math.max(line(toLine(u, 4), 0.008), line(toLine(v, 4), 0.008));
    return 0.87 + pile + (thread(u, v) - 0.5) * 0.07 + (patch(u, v) - 0.5) * 0.035 - (isTurned ? 0.028 : 0) - seam * 0.12;
  });
}
function ceramic(): Picture {
  const glaze = noise(14, 3);
  const random = dice(4);
  const tones = Array.from({ length: 64 }, () => random());
  return floor((u, v) => {
    const edge = Math.min(toLine(u, 8), toLine(v, 8));
    const own = tones[Math.floor(v * 8) * 8 + Math.floor(u * 8)]!;
    return mix(0.92 + (own - 0.5) * 0.045 + (glaze(u, v) - 0.5) * 0.03 + clamp(1 - edge * 12) * 0.02, 0.68, line(edge, 0.018));
  });
}
function rubber(): Picture {
  const random = dice(5);
  const grains = noise(170, 6);
  const specks = Array.from({ length: 900 }, () => [random(), random(), random()] as Vec);
  const bright = new Float32Array(512 * 512);
  for (const [x, y, tone] of specks)
    for (let dy = -2; dy <= 2; dy++)
      for (let dx = -2; dx <= 2; dx++)
        if (dx * dx + dy * dy < 2 + tone * 3) bright[((Math.floor(y * 512) + dy + 512) % 512) * 512 + ((Math.floor(x * 512) + dx + 512) % 512)] = (tone - 0.4) * 0.2;
  return floor((u, v) => {
    const seam = Math.max(line(toLine(u, 2), 0.005), line(toLine(v, 2), 0.005));
    return 0.78 + (grains(u, v) - 0.5) * 0.1 + bright[Math.floor(v * 512) * 512 + Math.floor(u * 512)]! - seam * 0.2;
  });
}

/** The little animal that lives on an agent's screen: eight pictures asleep, and below them eight awake. */
function pet(): Picture {
  const cell = 96;
  const [width, height, fine] = [cell * 8, cell * 2, 3];
  const hex = (name: keyof typeof colours): Vec => [1, 3, 5].map((from) => parseInt(colours[name].slice(from, from + 2), 16)) as Vec;
  const [fur, belly, dark, cheek, sleep] = [hex("rose"), hex("paper"), hex("ink"), hex("clay"), hex("mist")];
  const blob = (x: number, y: number, cx: number, cy: number, rx: number, ry: number) => Math.hypot((x - cx) / rx, (y - cy) / ry) < 1;
  const colourAt = (x: number, y: number, frame: number, isAwake: boolean): Vec | null => {
    const beat = Math.sin((frame / 8) * Math.PI * 2);
    const hop = isAwake ? Math.max(0, beat) * 9 : 0;
    const squeeze = isAwake ? 1 + Math.min(0, beat) * 0.07 : 0.78 + beat * 0.025;
    const [cy, ry] = [86 - hop - 27 * squeeze, 27 * squeeze];
    const eyes = cy - ry * 0.12;
    const isBlink = isAwake && frame === 6;
    if (!isAwake) {
      // Small rings rise from the one who sleeps.
      for (const index of [0, 1]) {
        const rise = (frame / 8 + index * 0.5) % 1;
        const away = Math.hypot(x - 72 - rise * 9 - Math.sin(rise * 7) * 2, y - 36 + rise * 26);
        if (Math.abs(away - 2 - rise * 3) < 1.2) return sleep;
      }
    }
    for (const side of [-1, 1]) {
      if (blob(x, y, 48 + side * 11, eyes, 3.4, isAwake && !isBlink ? 4.8 : 0.01)) return blob(x, y, 47 + side * 11 + 2, eyes - 1.8, 1.3, 1.3) ? belly : dark;
      if ((!isAwake || isBlink) && Math.abs(x - 48 - side * 11) < 4.6 && Math.abs(y - eyes - 2 + ((x - 48 - side * 11) / 4.6) ** 2 * 2.4) < 1.1) return dark;
      if (blob(x, y, 48 + side * 18, eyes + 8, 4, 2.6)) return cheek;
    }
    if (Math.abs(x - 48) < 4 && Math.abs(y - eyes - 8.5 + ((x - 48) / 4) ** 2 * 2) < 1) return dark;
    if (blob(x, y, 48, cy + ry * 0.5, 15, ry * 0.42)) return belly;
    if (blob(x, y, 48, cy, 30, ry)) return fur;
    for (const side of [-1, 1]) {
      const droop = isAwake ? Math.max(0, beat) * 2 : 4;
      if (blob(x, y, 48 + side * 19, cy - ry * 0.84 + droop * 0.5, 8, 10 - droop)) return blob(x, y, 48 + side * 19, cy - ry * 0.8 + droop * 0.5, 4, 6 - droop * 0.6) ? cheek : fur;
      if (blob(x, y, 48 + side * 14, 87 - hop, 8, 4)) return fur;
    }
    return null;
  };
  const data = new Uint8ClampedArray(width * height * 4);
  for (let pixel = 0; pixel < width * height; pixel++) {
    const [px, py] = [pixel % width, Math.floor(pixel / width)];
    const sum: [number, number, number, number] = [0, 0, 0, 0];
    for (let part = 0; part < fine * fine; part++) {
      const colour = colourAt((px % cell) + ((part % fine) + 0.5) / fine, (py % cell) + (Math.floor(part / fine) + 0.5) / fine, Math.floor(px / cell), py >= cell);
      if (!colour) continue;
      colour.forEach((value, axis) => (sum[axis]! += value));
      sum[3] += 1;
    }
    if (sum[3]) data.set([sum[0] / sum[3], sum[1] / sum[3], sum[2] / sum[3], (sum[3] / fine / fine) * 255], pixel * 4);
  }
  return { width, height, data };
}

export const textures: Record<string, () => Picture> = {
  "carpet-grid": carpet,
  "ceramic-tiles": ceramic,
  "rubber-tiles": rubber,
  "monitor-pet": pet,
};

/** For a piece without a picture, and the mark on the kiosk's board: a cup of our own. */
export const drawings: Record<string, string> = {
  "images/agent-office/catalog/unavailable.svg": `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 160 120" fill="none" stroke="${colours.pewter}" stroke-width="4" stroke-linejoin="round"><path d="M80 28 116 46 116 78 80 96 44 78 44 46Z"/><path d="M44 46 80 64 116 46M80 64V96" stroke-opacity=".6"/></svg>`,
  "models/agent-office/exterior/coffee-kiosk-mark.svg": `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 320 100"><g fill="${colours.petrol}"><path d="M122 34h66l-6 40a12 12 0 0 1-12 10h-30a12 12 0 0 1-12-10Z"/><path d="M188 42h10a13 13 0 0 1 0 26h-13l1-8h11a5 5 0 0 0 0-10h-10Z"/></g><g fill="none" stroke="${colours.clay}" stroke-width="5" stroke-linecap="round"><path d="M142 26c-5-6 5-9 0-15M160 26c-5-6 5-9 0-15"/></g><g fill="${colours.clay}"><circle cx="92" cy="60" r="5"/><circle cx="74" cy="60" r="3.5"/><circle cx="228" cy="60" r="5"/><circle cx="246" cy="60" r="3.5"/></g></svg>`,
};
