import { turnedOffset, type Triple } from "../../../domain/geometry.ts";
import type { Solid } from "./solids.ts";

// Doors stand open: whoever looks into the office sees who can go where.

const colours = {
  metal: "#8C989B",
  dark: "#39454B",
  white: "#F1EFE8",
  glass: "#BFD6D8",
  frost: "#DCE6E5",
  wood: "#CB9F6C",
} as const;
type Finish = keyof typeof colours;
interface Opening {
  width: number;
  height: number;
}
const { PI } = Math;

const box = (at: Triple, size: Triple, finish: Finish, turn = 0): Solid => ({
  at,
  size,
  colour: colours[finish],
  turn,
});

/** Two jambs and a header around an opening. */
const frame = ({ width, height }: Opening, finish: Finish, thick: number, deep: number): Solid[] => [
  ...[-1, 1].map((side) => box([side * (width / 2 + thick / 2), height / 2, 0], [thick, height, deep], finish)),
  box([0, height + thick / 2, 0], [width + 2 * thick, thick, deep], finish),
];

type Part = readonly [at: Triple, size: Triple, finish: Finish];
/** A leaf that has swung about its hinge. Its parts are told from its own middle, along the leaf. */
function leaf(hingeX: number, offset: number, swing: number, parts: readonly Part[]): Solid[] {
  const middle = turnedOffset(offset, 0, swing);
  return parts.map(([[x, y, z], size, finish]) => {
    const own = turnedOffset(x, z, swing);
    return box([hingeX + middle.x + own.x, y, middle.z + own.z], size, finish, swing);
  });
}
/** Between jambs a leaf needs a little air. */
const AIR = 0.12;
const handle = (x: number, z: number, finish: Finish): Part => [[x, 1.05, z], [0.04, 0.48, 0.035], finish];
const rails = (long: number, high: number, thick: number, finish: Finish): Part[] =>
  [high - thick / 2, thick / 2].map((y) => [[0, y, 0.022], [long, thick, 0.075], finish]);
const stiles = (long: number, high: number, thick: number, finish: Finish): Part[] =>
  [-1, 1].map((side) => [[(side * long) / 2, high / 2, 0.022], [thick, high - 0.12, 0.075], finish]);

const doors: Readonly<Record<string, (opening: Opening) => Solid[]>> = {
  "frameless-glass-swing-door": (opening) => {
    const { width, height: high } = opening;
    const long = width - AIR;
    return [
      ...frame(opening, "metal", 0.045, 0.08),
      ...leaf(-width / 2, long / 2, 0.435 * PI, [
        [[0, high / 2, 0], [long, high - 0.14, 0.035], "glass"],
        [[0.02 - long / 2, high / 2, 0.012], [0.035, high - 0.1, 0.065], "metal"],
        handle(long / 2 - AIR, 0.055, "metal"),
      ]),
    ];
  },
  "black-aluminum-glass-swing-door": (opening) => {
    const { width, height: high } = opening;
    const long = width - AIR;
    return [
      ...frame(opening, "dark", 0.075, 0.1),
      ...leaf(width / 2, -long / 2, -0.455 * PI, [
        [[0, high / 2, 0], [long, high - 0.2, 0.04], "glass"],
        ...stiles(long, high, 0.075, "dark"),
        ...rails(long, high, 0.075, "dark"),
        [[0, high / 2, 0.026], [0.035, high - 0.2, 0.08], "dark"],
        handle(0.14 - long / 2, 0.07, "metal"),
      ]),
    ];
  },
  "frosted-privacy-glass-door": (opening) => {
    const { width, height: high } = opening;
    const long = width - AIR;
    const bands = [0.76, 1.02, 1.28, 1.54].map((y): Part => [[0, y, 0.028], [long - 0.08, 0.055, 0.018], "white"]);
    return [
      ...frame(opening, "metal", 0.065, 0.1),
      ...leaf(-width / 2, long / 2, 0.45 * PI, [
        [[0, high / 2, 0], [long, high - 0.18, 0.045], "frost"],
        ...bands,
        handle(long / 2 - AIR, 0.06, "dark"),
      ]),
    ];
  },
  /** It is parked beside its opening, on a track that reaches that far. */
  "single-sliding-glass-door": ({ width, height: high }) => {
    const long = width - AIR;
    const gap = 0.08;
    const parked = width / 2 + long / 2 + gap;
    const track = (parked + long / 2 - width / 2) / 2;
    return [
      box([track, high + 0.12, 0], [width + long + 2 * gap, 0.07, 0.08], "metal"),
      ...[-1, 1].map((side) => box([side * (width / 2 + 0.03), high / 2, 0], [0.06, high, 0.08], "metal")),
      box([parked, high / 2, 0.1], [long, high - 0.16, 0.04], "glass"),
      box([parked - long / 2, high / 2, 0.125], [0.055, high - 0.1, 0.07], "metal"),
      box([parked + long / 2 - 0.1, high / 2, 0.14], [0.035, 0.5, 0.04], "metal"),
    ];
  },
  "double-meeting-glass-door": (opening) => {
    const { width, height: high } = opening;
    const long = width / 2 - 0.11;
    const half = (side: -1 | 1) => {
      const edge = -side * (long / 2 - 0.11);
      return leaf((side * width) / 2, (-side * long) / 2, -side * 0.435 * PI, [
        [[0, high / 2, 0], [long, high - 0.18, 0.04], "glass"],
        ...rails(long, high, 0.07, "metal"),
        [[edge, high / 2, 0.024], [0.07, high - 0.12, 0.075], "metal"],
        handle(edge, 0.07, "dark"),
      ]);
    };
    return [...frame(opening, "metal", 0.07, 0.1), ...half(-1), ...half(1)];
  },
  "wood-fire-acoustic-door": (opening) => {
    const { width, height: high } = opening;
    const long = width - AIR;
    const grooves = [0.72, 1.08, 1.44].map((y): Part => [[0, y, 0.055], [long - 0.18, 0.028, 0.012], "dark"]);
    return [
      ...frame(opening, "wood", 0.1, 0.16),
      ...leaf(width / 2, -long / 2, -0.49 * PI, [
        [[0, high / 2, 0], [long, high - 0.14, 0.1], "wood"],
        ...grooves,
        handle(0.13 - long / 2, 0.08, "dark"),
      ]),
    ];
  },
};

/** The parts of a door around its opening. One that nobody knows is a frame without a leaf. */
export const doorSolids = (kind: string, opening: Opening): Solid[] =>
  (Object.hasOwn(doors, kind) ? doors[kind]! : (own: Opening) => frame(own, "white", 0.07, 0.2))(opening);
