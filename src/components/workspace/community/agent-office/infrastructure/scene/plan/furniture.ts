import {
  OFFICE_EXERCISE_MAT_VISUAL as MAT,
  OFFICE_FLOOR_Y,
  OFFICE_WINDOW_DEPTH,
  OFFICE_WINDOW_HEIGHT,
  OFFICE_WINDOW_WIDTH,
} from "../../../domain/dimensions.ts";
import { doors } from "./doors.ts";
import { box, cone, rod } from "./roles.ts";
import type { Solid } from "./solids.ts";

/** What a piece is drawn for: the floor that it covers, and the way that it leaves free in a wall. */
export interface FurnitureMeasures {
  width: number;
  depth: number;
  opening?: { width: number; height: number };
}
const { ceil, max } = Math;
const sides = [-1, 1] as const;
const corners = sides.flatMap((x) => sides.map((z) => [x, z] as const));

const BENCH = { woodInset: 0.06, frameInset: 0.25, railInset: 0.2, flare: 0.06, seatTop: 0.5 } as const;
const SEAT_SLATS = { high: 0.045, deep: 0.13, places: [-0.2, -0.05, 0.1] } as const;
const BACK_SLATS = { count: 3, high: 0.1, bottom: 0.62, top: 1.04 } as const;
/** The middle of a slat of the entry bench's back. */
export const entryBenchBackSlatY = (index: number): number => {
  const { count, high, bottom, top } = BACK_SLATS;
  return bottom + high / 2 + index * (high + (top - bottom - high * count) / (count - 1));
};

const tube = (at: Solid["at"], long: number, lean: NonNullable<Solid["lean"]>): Solid => ({
  ...rod("y", at, long, 0.06, "bench-metal"),
  lean,
});
/** Who sits there looks away from its back, to −z. */
function entryBench({ width }: FurnitureMeasures): Solid[] {
  const [slat, rail] = [max(0.6, width - 2 * BENCH.woodInset), max(0.6, width - 2 * BENCH.railInset)];
  const side = max(0.28, width / 2 - BENCH.frameInset);
  const seatY = BENCH.seatTop - SEAT_SLATS.high / 2;
  return [
    ...SEAT_SLATS.places.map((z) => box([0, seatY, z], [slat, SEAT_SLATS.high, SEAT_SLATS.deep], "bench-wood")),
    ...Array.from({ length: BACK_SLATS.count }, (_, index) =>
      box([0, entryBenchBackSlatY(index), 0.22], [slat, BACK_SLATS.high, 0.075], "bench-wood"),
    ),
    ...sides.flatMap((end) => [
      tube([end * side, 0.34, -0.19], 0.68, [0.28, end * BENCH.flare]),
      tube([end * side, 0.56, 0.3], 1.12, [-0.14, end * BENCH.flare]),
      rod("z", [end * side, 0.69, 0], 0.44, 0.06, "bench-metal"),
    ]),
    ...sides.map((end) => rod("x", [0, 0.46, end * 0.18], rail, 0.06, "bench-metal")),
    rod("x", [0, 0.61, 0.225], rail, 0.06, "bench-metal"),
  ];
}

/** The panel between its posts is open, so that one sees who meets behind it. */
function meetingDivider({ width, depth }: FurnitureMeasures): Solid[] {
  const slats = max(1, ceil(depth / 0.16));
  return [
    ...Array.from({ length: slats }, (_, index) =>
      box([0, 0.86, ((index + 0.5) / slats - 0.5) * depth], [width, 1.72, 0.06], "divider-panel"),
    ),
    ...sides.map((end) => box([0, 0.96, (end * depth) / 2], [width + 0.12, 1.92, 0.13], "divider-frame")),
    ...[0.08, 1.84].map((y) => box([0, y, 0], [width + 0.12, 0.14, depth + 0.12], "divider-frame")),
  ];
}

const [SLATS, SLAT_SPACING] = [16, 0.1325];
const treadmill = (): Solid[] => [
  box([0, 0.17, 0], [2.5, 0.22, 0.9], "metal"),
  box([0, 0.3, 0], [2.12, 0.05, 0.66], "dark"),
  ...Array.from({ length: SLATS }, (_, index) =>
    box([(index + 0.5 - SLATS / 2) * SLAT_SPACING, 0.335, 0], [0.03, 0.02, 0.62], "metal"),
  ),
  ...sides.map((side) => box([0.88, 0.92, side * 0.42], [0.07, 1.35, 0.07], "metal")),
  box([0.76, 1.52, 0], [0.55, 0.32, 0.7], "metal"),
  box([0.69, 1.56, -0.356], [0.34, 0.14, 0.018], "screen"),
];

/** However short somebody makes it, it stays a fence. */
function neighbourhoodFence({ width }: FurnitureMeasures): Solid[] {
  const long = max(0.2, width);
  const gaps = max(1, ceil(long / 0.9));
  return [
    ...[0.18, 0.42].map((y) => box([0, y, 0], [long, 0.065, 0.07], "wood")),
    ...Array.from({ length: gaps + 1 }, (_, index) =>
      box([(index / gaps - 0.5) * long, 0.36, 0], [0.1, 0.72, 0.1], "wood"),
    ),
  ];
}

/** What furniture without a model consists of, around its place on the floor. */
export const TOWN_FURNITURE_VISUAL_FACTORIES: Readonly<Record<string, (measures: FurnitureMeasures) => Solid[]>> = {
  "meeting-table": ({ width, depth }) => {
    const [x, z] = [max(0.2, width / 2 - 0.35), max(0.2, depth / 2 - 0.3)];
    const legs = corners.map(([right, front]) => box([right * x, 0.335, front * z], [0.16, 0.67, 0.16], "meeting-leg"));
    const top = box([0, 0.72, 0], [width, 0.14, depth], "meeting-top");
    // What lies there needs a table that is large enough.
    if (width < 3.4 || depth < 0.9) return [top, ...legs];
    const sheet = box([0.45, 0.805, -0.12], [0.7, 0.025, 0.48], "paper", -0.08);
    return [top, ...legs, sheet, box([1.42, 0.815, 0.2], [0.56, 0.04, 0.38], "dark", 0.1)];
  },
  "meeting-divider": meetingDivider,
  "utility-water-cooler": () => [
    box([0, 0.44, 0], [0.54, 0.88, 0.52], "white"),
    cone([0, 1.135, 0], [0.4, 0.34, 0.55], "water"),
    ...sides.map((side) => box([side * 0.1, 0.63, 0.29], [0.09, 0.08, 0.055], "button")),
  ],
  "gym-treadmill": treadmill,
  "gym-exercise-mats": () => {
    const middle = MAT.bottomHeight + MAT.height / 2;
    const { width, depth, borderWidth, borderHeight, centerOffsetX: x } = MAT;
    return [
      box(
        [x, OFFICE_FLOOR_Y + borderHeight / 2, 0],
        [width + 2 * borderWidth, borderHeight, depth + 2 * borderWidth],
        "mat-border",
      ),
      box([x, middle, 0], [width, MAT.height, depth], "mat-blue"),
      rod("x", [x, middle + 0.026, 0.055 - depth / 2], width, 0.11, "mat-stripe"),
    ];
  },
  "gym-barbell-station": () => [
    ...sides.map((side) => box([side * 0.82, 0.68, 0], [0.1, 1.36, 0.12], "metal")),
    ...sides.map((side) => rod("x", [side * 0.82, 1.27, 0], 0.42, 0.16, "metal")),
    { ...rod("x", [0, 1.22, 0], 2.05, 0.09, "metal"), isLoose: true },
    ...[-1.02, -0.9, 0.9, 1.02].map((x): Solid => ({ ...rod("x", [x, 1.22, 0], 0.09, 0.44, "dark"), isLoose: true })),
  ],
  "wall-window": () => {
    const [w, h, d] = [OFFICE_WINDOW_WIDTH, OFFICE_WINDOW_HEIGHT, OFFICE_WINDOW_DEPTH];
    return [
      box([0, 0, 0], [w, h, 0.55 * d], "glass"),
      ...[-w / 2, 0, w / 2].map((x) => box([x, 0, 0], [0.07, h + 0.08, 0.9 * d], "paper")),
      ...[-h / 2, 0, h / 2].map((y) => box([0, y, 0], [w + 0.08, 0.07, 0.9 * d], "paper")),
    ];
  },
  "entry-bench": entryBench,
  "window-nook-bench": ({ width, depth }) => {
    const each = max(0.12, (depth - 0.3) / 3);
    const [wide, deep] = [max(0.12, width - 0.12), max(0.08, each - 0.06)];
    return [
      box([0, 0.16, 0], [width, 0.32, max(0.12, depth - 0.12)], "wood"),
      ...[0, 1, 2].map((index) =>
        box([0, 0.38, 0.15 - depth / 2 + each / 2 + index * each], [wide, 0.12, deep], "aqua"),
      ),
    ];
  },
  "street-light": () => [
    cone([0, 0.12, 0], [0.26, 0.34, 0.24], "metal"),
    cone([0, 0.34, 0], [0.26, 0.4, 0.34], "metal"),
    cone([0, 2.7, 0], [0.12, 0.18, 4.8], "metal"),
    box([0.36, 4.88, 0], [0.72, 0.08, 0.08], "metal"),
    { ...rod("y", [0.26, 4.67, 0], 0.58, 0.06, "metal"), lean: [0, -0.88] },
    box([0.74, 4.91, 0], [0.58, 0.18, 0.32], "metal"),
    { ...box([0.74, 4.78, 0], [0.46, 0.09, 0.26], "paper"), isLit: true, colour: "#FFE3B3" },
  ],
  "neighbourhood-fence": neighbourhoodFence,
  ...Object.fromEntries(
    Object.entries(doors).map(([kind, draw]) => [
      kind,
      ({ width, opening = { width, height: 2.3 } }: FurnitureMeasures) => draw(opening),
    ]),
  ),
};
