import {
  OFFICE_GYM_ACTIVITY_LAYOUT,
  OFFICE_STATION_ORIENTATION,
  OFFICE_WINDOW_HEIGHT,
  OFFICE_WINDOW_WIDTH,
} from "../../../domain/dimensions.ts";
import type { Triple } from "../../../domain/geometry.ts";
import type { OfficeSpatialObject } from "../../../domain/spatial-object.ts";
import { doorSolids } from "./doors.ts";
import type { Solid } from "./solids.ts";

// Furniture and fences that are simple enough to be built of boxes and cylinders.

const wood = "#D9AE74";
const slate = "#4B5960";
const paper = "#F1EFE8";
const petrol = "#14586C";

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
const table = (width: number, depth: number): Solid[] => [
  box([0, 0.735, 0], [width, 0.05, depth], wood),
  ...[-1, 1].flatMap((x) =>
    [-1, 1].map((z) => {
      const [legX, legZ] = [Math.max(0.2, width / 2 - 0.35), Math.max(0.2, depth / 2 - 0.3)];
      return rod("y", [x * legX, 0.355, z * legZ], [0.06, 0.71, 0.06], slate);
    }),
  ),
];
const plates = (x: number) =>
  [0.86, 0.93].map((far) => rod("x", [x * far, 0.47, 0], [0.05, 0.44, 0.44], far > 0.9 ? slate : petrol));

type Drawing = (size: { width: number; depth: number }, object: OfficeSpatialObject) => Solid[];
const kinds: Readonly<Record<string, Drawing>> = {
  "meeting-table": ({ width, depth }) => table(width, depth),
  "meeting-divider": ({ width, depth }) => fence(Math.max(width, depth), 1.45, wood, depth > width),
  "utility-water-cooler": () => [
    box([0, 0.5, 0], [0.34, 1, 0.34], paper),
    rod("y", [0, 1.22, 0], [0.28, 0.42, 0.28], "#AFCBCF"),
    box([0, 0.72, 0.18], [0.2, 0.12, 0.03], slate),
  ],
  "gym-exercise-mats": () => {
    const { width, depth } = OFFICE_GYM_ACTIVITY_LAYOUT.mat;
    return [box([0, 0.02, 0], [width, 0.03, depth], "#4FA5B4")];
  },
  "gym-barbell-station": () => [
    rod("x", [0, 0.47, 0], [2.1, 0.035, 0.035], "#8C989B"),
    ...[-1, 1].flatMap((side) => [
      ...plates(side),
      box([side * 0.55, 0.24, 0], [0.06, 0.48, 0.06], slate),
      box([side * 0.55, 0.02, 0], [0.1, 0.04, 0.42], slate),
    ]),
    box([0, 0.03, 0], [1.1, 0.04, 0.06], slate),
  ],
  "gym-wall-television": () => [
    box([0, 0.45, 0], [1.6, 0.92, 0.06], "#262F35"),
    box([0, 0.45, 0.035], [1.5, 0.82, 0.01], "#418696"),
  ],
  "wall-window": () => {
    const [w, h] = [OFFICE_WINDOW_WIDTH, OFFICE_WINDOW_HEIGHT];
    return [
      ...[-1, 0, 1].map((side) => box([side * (w / 2 - 0.04), 0, 0], [side ? 0.1 : 0.07, h, 0.14], paper)),
      ...[-1, 1].map((end) => box([0, end * (h / 2 - 0.04), 0], [w, 0.1, 0.14], paper)),
      box([0, -h / 2 + 0.02, 0.1], [w + 0.12, 0.05, 0.26], paper),
    ];
  },
  "entry-bench": ({ width }) => {
    const [long, side] = [Math.max(0.6, width), Math.max(0.28, width / 2 - 0.25)];
    return [
      ...[-0.24, 0, 0.24].map((z) => box([0, 0.47, z], [long, 0.05, 0.18], wood)),
      // Who sits there looks away from its back, to −z.
      ...[0.68, 0.85].map((y) => box([0, y, 0.33], [long, 0.11, 0.04], wood)),
      ...[-1, 1].map((end) => box([end * side, 0.66, 0.36], [0.05, 0.5, 0.04], slate)),
      ...[-1, 1].map((end) => box([end * side, 0.22, 0], [0.08, 0.44, 0.6], slate)),
    ];
  },
  "restroom-wall": ({ width, depth }) => [
    box([0, 0.65, 0], [width, 1.3, depth], "#DCE6E5"),
    box([0, 1.32, 0], [width, 0.05, depth + 0.02], paper),
  ],
  "forecourt-fence": ({ width }) => fence(width, 0.6, paper),
  "neighbourhood-fence": ({ width }) => fence(width, 0.8, paper),
  "garden-fence-segment": ({ width }) => fence(width, 0.8, paper),
  "garden-gate-leaf": ({ width }) => fence(width, 0.8, paper),
  "garden-stepping-stone": () => [box([0, 0.02, 0], [0.62, 0.04, 0.44], "#C9C5B8")],
  "garden-tool-shed": ({ width, depth }) => [
    box([0, 0.8, 0], [width - 0.2, 1.6, depth - 0.2], "#BD6E52"),
    box([0, 0.7, depth / 2 - 0.09], [0.7, 1.3, 0.03], paper),
    box([0, 1.68, 0], [width, 0.1, depth], slate),
  ],
  "garden-wheelbarrow": () => [
    box([0, 0.42, 0.1], [0.56, 0.24, 0.7], "#5C7F5F"),
    rod("x", [0, 0.17, 0.52], [0.08, 0.34, 0.34], slate),
    ...[-1, 1].map((side) => box([side * 0.24, 0.34, -0.42], [0.04, 0.04, 0.6], wood)),
  ],
  "street-light": () => [
    rod("y", [0, 0.06, 0], [0.26, 0.12, 0.26], slate),
    rod("y", [0, 1.5, 0], [0.08, 2.9, 0.08], slate),
    lit(rod("y", [0, 2.98, 0], [0.22, 0.2, 0.22], "#FFE3B3")),
    rod("y", [0, 3.12, 0], [0.36, 0.08, 0.36], slate),
  ],
  "wall-sconce": () => [lit(rod("y", [0, 0, 0.08], [0.14, 0.26, 0.14], "#FFE3B3"))],
};

/** Under the hands of whoever sits there. */
const KEYS_Z = OFFICE_STATION_ORIENTATION.keyboardZ - OFFICE_STATION_ORIENTATION.deskZ;
/** What stands on a desk: two monitors that lean towards each other, and the keys before them. */
export const deskDevices: readonly Solid[] = [
  ...[-1, 1].map((side) => box([side * 0.31, 1.09, -0.27], [0.6, 0.36, 0.03], slate, side * -0.2)),
  rod("y", [0, 0.87, -0.3], [0.05, 0.2, 0.05], slate),
  box([0, 0.785, -0.3], [0.3, 0.014, 0.18], slate),
  box([0, 0.79, KEYS_Z], [0.44, 0.018, 0.15], paper),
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

/** Boxes for a piece that has no model. What nobody knows how to draw is at least there, in its size. */
export function drawnSolids(object: OfficeSpatialObject): Solid[] {
  const size = object.footprint ?? { width: 0.4, depth: 0.4 };
  if (object.wallFinish !== undefined && object.wallLength !== undefined) {
    if (object.wallDisplayMode === "hidden") return [];
    const height = object.wallDisplayMode === "plinth" ? 0.46 : (object.wallHeight ?? 2.6);
    return [
      box([0, height / 2, 0], [object.wallLength, height, 0.12], finishes[object.wallFinish] ?? finishes["white"]!),
    ];
  }
  const draw = Object.hasOwn(kinds, object.kind) ? kinds[object.kind] : undefined;
  if (draw) return draw(size, object);
  if (object.wallOpening) return doorSolids(object.kind, object.wallOpening);
  return object.footprint ? [box([0, 0.4, 0], [size.width, 0.8, size.depth], "#DBD0BC")] : [];
}
