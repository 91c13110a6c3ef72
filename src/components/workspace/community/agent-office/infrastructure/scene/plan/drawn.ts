import { OFFICE_STATION_ORIENTATION } from "../../../domain/dimensions.ts";
import type { Triple } from "../../../domain/geometry.ts";
import type { OfficeSpatialObject } from "../../../domain/spatial-object.ts";
import { partitionWallOpenings, type PartitionWallOpening } from "../../../navigation/obstacles.ts";
import { GARDEN_TOOL_SHED_SIZE } from "../../../domain/parcels.ts";
import { doorSolids, houseDoors } from "./doors.ts";
import { TOWN_FURNITURE_VISUAL_FACTORIES, type FurnitureMeasures } from "./furniture.ts";
import type { Solid } from "./solids.ts";

// Furniture and fences that are simple enough to be built of boxes and cylinders.

const wood = "#D9AE74";
const slate = "#4B5960";
const paper = "#F1EFE8";

const box = (at: Triple, size: Triple, colour: string, turn = 0): Solid => ({ at, size, colour, turn });
const rod = (round: "x" | "y" | "z", at: Triple, size: Triple, colour: string): Solid => ({ at, size, colour, round });
const lit = (solid: Solid): Solid => ({ ...solid, isLit: true });
const along = (length: number, spacing: number, make: (at: number) => Solid[]): Solid[] => {
  const gaps = Math.max(1, Math.round(length / spacing));
  return Array.from({ length: gaps + 1 }, (_, index) => make(-length / 2 + (index * length) / gaps)).flat();
};

/** However short somebody makes it, it stays a fence. */
const fence = (wanted: number, height: number, colour: string, isAlongZ = false): Solid[] => {
  const length = Math.max(0.2, wanted);
  const piece = (offset: number, y: number, long: number, high: number, deep: number): Solid =>
    isAlongZ ? box([0, y, offset], [deep, high, long], colour) : box([offset, y, 0], [long, high, deep], colour);
  return [
    ...along(length, 0.24, (offset) => [piece(offset, height / 2, 0.07, height, 0.03)]),
    piece(0, height * 0.3, length, 0.05, 0.045),
    piece(0, height * 0.78, length, 0.05, 0.045),
  ];
};
const kinds: Readonly<Record<string, (measures: FurnitureMeasures) => Solid[]>> = {
  ...TOWN_FURNITURE_VISUAL_FACTORIES,
  ...houseDoors,
  "gym-wall-television": () => [
    box([0, 0.45, 0], [1.6, 0.92, 0.06], "#262F35"),
    box([0, 0.45, 0.035], [1.5, 0.82, 0.01], "#418696"),
  ],
  "restroom-wall": ({ width, depth }) => [
    box([0, 0.65, 0], [width, 1.3, depth], "#DCE6E5"),
    box([0, 1.32, 0], [width, 0.05, depth + 0.02], paper),
  ],
  "forecourt-fence": ({ width }) => fence(width, 0.6, paper),
  "garden-fence-segment": ({ width }) => fence(width, 0.8, paper),
  "garden-gate-leaf": ({ width }) => fence(width, 0.8, paper),
  "garden-stepping-stone": () => [box([0, 0.02, 0], [0.62, 0.04, 0.44], "#C9C5B8")],
  "garden-tool-shed": () => {
    const [w, h, d] = GARDEN_TOOL_SHED_SIZE;
    return [
      box([0, 0.05, 0], [w + 0.18, 0.1, d + 0.18], "#9A9B91"),
      box([0, h / 2, 0], [w, h, d], "#B79A74"),
      // Under the ridge, so that one doesn't look in below it.
      box([0, h + 0.14, 0], [w * 0.5, 0.28, d - 0.04], "#B79A74"),
      ...[-1, 1].map((side): Solid => ({
        ...box([side * 0.27 * w, h + 0.2, 0], [0.63 * w, 0.1, d + 0.32], "#5C6662"),
        lean: [0, side * -0.38],
      })),
      box([-0.48, 0.72, d / 2 + 0.042], [0.82, 1.42, 0.075], "#71867A"),
      { ...box([-0.18, 0.72, d / 2 + 0.088], [0.09, 0.09, 0.09], "#D9B768"), round: "ball" },
      box([0.52, 1.08, d / 2 + 0.04], [0.72, 0.56, 0.075], "#71867A"),
      lit(box([0.52, 1.08, d / 2 + 0.082], [0.56, 0.4, 0.025], "#CDE1DD")),
      ...[-0.82, -0.18, 0.18, 0.82].map((x) => box([x, h / 2, d / 2 + 0.022], [0.025, h - 0.12, 0.025], "#A98C68")),
    ];
  },
  "garden-wheelbarrow": () => [
    box([0, 0.42, 0.1], [0.56, 0.24, 0.7], "#5C7F5F"),
    rod("x", [0, 0.17, 0.52], [0.08, 0.34, 0.34], slate),
    ...[-1, 1].map((side) => box([side * 0.24, 0.34, -0.42], [0.04, 0.04, 0.6], wood)),
  ],
  "wall-sconce": () => [lit(rod("y", [0, 0, 0.08], [0.14, 0.26, 0.14], "#FFE3B3"))],
};

/** Under the hands of whoever sits there. */
const KEYS_Z = OFFICE_STATION_ORIENTATION.keyboardZ - OFFICE_STATION_ORIENTATION.deskZ;
/** Some like their keys close together, others between their shoulders. */
const keyboards: readonly (readonly Solid[])[] = [
  [box([0, 0.79, KEYS_Z], [0.44, 0.018, 0.15], paper)],
  [box([0, 0.79, KEYS_Z], [0.32, 0.018, 0.13], slate)],
  [-1, 1].map((side) => box([side * 0.14, 0.79, KEYS_Z], [0.22, 0.018, 0.15], paper, side * -0.16)),
];
/** What stands on a desk: two monitors that lean towards each other, and the keys before them. */
export const deskDevices = (station: number): readonly Solid[] => [
  ...[-1, 1].map((side) => box([side * 0.31, 1.09, -0.27], [0.6, 0.36, 0.03], slate, side * -0.2)),
  rod("y", [0, 0.87, -0.3], [0.05, 0.2, 0.05], slate),
  box([0, 0.785, -0.3], [0.3, 0.014, 0.18], slate),
  ...keyboards[station % keyboards.length]!,
  box([0.32, 0.79, KEYS_Z], [0.07, 0.02, 0.11], paper),
];

const finishes: Readonly<Record<string, string>> = {
  white: "#F1EFE8",
  "warm-gray": "#CFC8BC",
  graphite: "#4B5960",
  sage: "#AFBFA2",
  eucalyptus: "#8FAE9E",
  "mist-blue": "#BCD0D6",
  "slate-blue": "#6F8A98",
  clay: "#D3A48C",
  burgundy: "#8A4A48",
  "solid-wood": wood,
};

/** A wall around all that is cut into it. */
function wallSolids(long: number, high: number, colour: string, openings: readonly PartitionWallOpening[]): Solid[] {
  const ends = [-long / 2, long / 2, ...openings.flatMap(({ start, end }) => [start, end])].toSorted((a, b) => a - b);
  return ends.slice(1).flatMap((end, index) => {
    const start = ends[index]!;
    const middle = (start + end) / 2;
    const open = openings.filter((one) => one.start < middle && one.end > middle);
    const [bottom, top] = [
      Math.min(high, ...open.map((one) => one.bottom)),
      open.length ? Math.max(...open.map((one) => one.top)) : high,
    ];
    const part = (from: number, to: number): Solid[] =>
      end - start > 0.001 && to - from > 0.001
        ? [box([middle, (from + to) / 2, 0], [end - start, to - from, 0.12], colour)]
        : [];
    return [...part(0, bottom), ...part(top, high)];
  });
}

/** Boxes for a piece that has no model. What nobody knows how to draw is at least there, in its size. */
export function drawnSolids(object: OfficeSpatialObject, neighbours: readonly OfficeSpatialObject[] = []): Solid[] {
  const size = object.footprint ?? { width: 0.4, depth: 0.4 };
  if (object.wallFinish !== undefined && object.wallLength !== undefined) {
    if (object.wallDisplayMode === "hidden") return [];
    const height = object.wallDisplayMode === "plinth" ? 0.46 : (object.wallHeight ?? 2.6);
    const colour = finishes[object.wallFinish] ?? finishes["white"]!;
    return wallSolids(object.wallLength, height, colour, partitionWallOpenings(object, neighbours));
  }
  const { kind, wallOpening: opening } = object;
  if (Object.hasOwn(kinds, kind)) return kinds[kind]!({ ...size, ...(opening ? { opening } : {}) });
  if (opening) return doorSolids(kind, opening);
  return object.footprint ? [box([0, 0.4, 0], [size.width, 0.8, size.depth], "#DBD0BC")] : [];
}
