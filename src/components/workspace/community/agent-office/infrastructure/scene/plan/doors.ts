import {
  OFFICE_ENTRY_DOORWAY_WIDTH as ENTRY_DOORWAY_WIDTH,
  OFFICE_ENTRY_X,
  OFFICE_SIDE_DOOR_WIDTH,
  OFFICE_SIDE_DOORWAY_HEIGHT,
} from "../../../domain/dimensions.ts";
import { turnedOffset, type Triple } from "../../../domain/geometry.ts";
import { officeExteriorLayout, type OfficeRoomLayout } from "../../../domain/room-layout.ts";
import type { OfficeSpatialObject } from "../../../domain/spatial-object.ts";
import { box, type Role } from "./roles.ts";
import type { Solid } from "./solids.ts";

// Doors stand open: whoever looks into the office sees who can go where.

interface Opening {
  width: number;
  height: number;
}
const { PI } = Math;

/** A frame that ends inside its wall isn't seen, and one that ends with it flickers. */
const [FRAME_DEPTH, OVER_EDGE] = [0.18, 0.01];
/** Two jambs and a header around an opening. */
const frame = ({ width, height }: Opening, role: Role, thick: number, jamb = height): Solid[] => [
  ...[-1, 1].map((side) =>
    box([side * (width / 2 + thick / 2), jamb / 2, 0], [thick + OVER_EDGE, jamb, FRAME_DEPTH], role),
  ),
  box([0, height + thick / 2, 0], [width + 2 * thick, thick + OVER_EDGE, FRAME_DEPTH], role),
];

type Part = readonly [at: Triple, size: Triple, role: Role];
/** The middle of a leaf that has swung about its hinge. `offset` is the way from the hinge to the middle of the closed one. */
function openDoorLeafCenter(hingeX: number, offset: number, swing: number) {
  const { x, z } = turnedOffset(offset, 0, swing);
  return { x: hingeX + x, z };
}
/** Its parts are told from its own middle, along the leaf. */
function leaf(hingeX: number, offset: number, swing: number, parts: readonly Part[]): Solid[] {
  const middle = openDoorLeafCenter(hingeX, offset, swing);
  return parts.map(([[x, y, z], size, role]) => {
    const own = turnedOffset(x, z, swing);
    return box([middle.x + own.x, y, middle.z + own.z], size, role, swing);
  });
}
const rails = (long: number, high: number, thick: number, role: Role): Part[] =>
  [high - thick / 2, thick / 2].map((y) => [[0, y, 0.022], [long, thick, 0.075], role]);
const stiles = (long: number, high: number, thick: number, role: Role): Part[] =>
  [-1, 1].map((side) => [[(side * long) / 2, high / 2, 0.022], [thick, high - 0.12, 0.075], role]);

/** The parts of each door around its opening. Between jambs a leaf has a little air. */
export const doors: Readonly<Record<string, (opening: Opening) => Solid[]>> = {
  "frameless-glass-swing-door": (opening) => {
    const { width, height: high } = opening;
    const long = width - 0.12;
    return [
      ...frame(opening, "metal", 0.045),
      ...leaf(-width / 2, long / 2, 0.435 * PI, [
        [[0, high / 2, 0], [long, high - 0.14, 0.035], "glass"],
        [[0.02 - long / 2, high / 2, 0.012], [0.035, high - 0.1, 0.065], "metal"],
        [[long / 2 - 0.12, high / 2, 0.055], [0.035, 0.48, 0.035], "metal"],
        [[0.18, high / 2, 0.024], [0.018, high - 0.32, 0.012], "white"],
      ]),
    ];
  },
  "black-aluminum-glass-swing-door": (opening) => {
    const { width, height: high } = opening;
    const long = width - 0.16;
    return [
      ...frame(opening, "dark", 0.075),
      ...leaf(width / 2, -long / 2, -0.455 * PI, [
        [[0, high / 2, 0], [long, high - 0.2, 0.04], "glass"],
        ...stiles(long, high, 0.075, "dark"),
        ...rails(long, high, 0.075, "dark"),
        [[0.14 - long / 2, high / 2, 0.07], [0.04, 0.52, 0.035], "metal"],
        [[0, high / 2, 0.026], [0.035, high - 0.2, 0.08], "dark"],
      ]),
    ];
  },
  "frosted-privacy-glass-door": (opening) => {
    const { width, height: high } = opening;
    const long = width - 0.14;
    const bands = [0.76, 1.02, 1.28, 1.54].map((y): Part => [[0, y, 0.028], [long - 0.08, 0.055, 0.018], "white"]);
    return [
      ...frame(opening, "metal", 0.065),
      ...leaf(-width / 2, long / 2, 0.45 * PI, [
        [[0, high / 2, 0], [long, high - 0.18, 0.045], "wall-glass"],
        ...bands,
        [[long / 2 - 0.12, high / 2, 0.06], [0.035, 0.44, 0.03], "dark"],
        [[-0.12, high / 2, 0.034], [0.018, high - 0.34, 0.01], "white"],
      ]),
    ];
  },
  /** It is parked beside its opening and before the wall, on a track that reaches that far. */
  "single-sliding-glass-door": ({ width, height: high }) => {
    const long = width - 0.12;
    const gap = 0.08;
    const parked = width / 2 + long / 2 + gap;
    const middle = (parked + long / 2 - width / 2) / 2;
    const track = width + long + 2 * gap;
    return [
      box([middle, high + 0.12, BEFORE_WALL], [track, 0.07, 0.08], "metal"),
      box([middle, high + 0.165, BEFORE_WALL + 0.045], [track - 0.12, 0.016, 0.012], "white"),
      ...[-1, 1].map((side) =>
        box([side * (width / 2 + 0.03), high / 2, 0], [0.06 + OVER_EDGE, high, FRAME_DEPTH], "metal"),
      ),
      box([parked, high / 2, BEFORE_WALL + 0.02], [long, high - 0.16, 0.04], "glass"),
      box([parked - long / 2, high / 2, BEFORE_WALL + 0.045], [0.055, high - 0.1, 0.07], "metal"),
      box([parked + long / 2 - 0.1, high / 2, BEFORE_WALL + 0.06], [0.035, 0.5, 0.04], "metal"),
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
        [[edge, high / 2, 0.07], [0.035, 0.5, 0.035], "dark"],
      ]);
    };
    return [...frame(opening, "metal", 0.07), ...half(-1), ...half(1)];
  },
  "wood-fire-acoustic-door": (opening) => {
    const { width, height: high } = opening;
    const long = width - 0.14;
    const grooves = [0.72, 1.08, 1.44].map((y): Part => [[0, y, 0.055], [long - 0.18, 0.028, 0.012], "dark"]);
    return [
      ...frame(opening, "wall-wood", 0.1, high + 0.08),
      ...leaf(width / 2, -long / 2, -0.49 * PI, [
        [[0, high / 2, 0], [long, high - 0.14, 0.1], "wall-wood"],
        ...grooves,
        [[0.13 - long / 2, high / 2, 0.08], [0.04, 0.5, 0.04], "dark"],
        [[0, 0.18, 0.058], [long - 0.14, 0.06, 0.015], "metal"],
      ]),
    ];
  },
};
/** Inside the wall nobody would see the leaf. */
const BEFORE_WALL = 0.08;

// The way in and the way to the garden belong to the house: their leaves always stand open.

const ENTRY_HALF = 1.05;
const entryLeaf = (ENTRY_DOORWAY_WIDTH - 0.28 - 0.055) / 2;
/** One leaf of the entrance with its half of the frame. */
const entryDoor = (side: -1 | 1): Solid[] => [
  box([side * (ENTRY_DOORWAY_WIDTH / 2 - ENTRY_HALF), 1.25, 0], [0.15, 2.62, 0.12], "dark"),
  box(
    [-side * (ENTRY_DOORWAY_WIDTH / 2 - ENTRY_HALF), 2.51, 0],
    [(ENTRY_DOORWAY_WIDTH + 0.15) / 2, 0.15, 0.12],
    "dark",
  ),
  ...leaf(side * (ENTRY_DOORWAY_WIDTH / 2 - 0.08 - ENTRY_HALF), (-side * entryLeaf) / 2, side * 0.42 * PI, [
    [[0, 1.25, 0], [entryLeaf - 0.1, 2.3, 0.045], "glass"],
    ...[-1, 1].map((end): Part => [[(end * entryLeaf) / 2, 1.25, 0.01], [0.085, 2.38, 0.1], "wall-wood"]),
    ...[0.1, 2.4].map((y): Part => [[0, y, 0.01], [entryLeaf, 0.1, 0.1], "wall-wood"]),
    [[0, 0.5, 0.052], [entryLeaf - 0.13, 0.66, 0.018], "wall-glass"],
    [[-side * 0.13, 1.04, 0.1], [0.07, 0.42, 0.07], "brass"],
  ]),
];
/** It turns out of its opening, which lies along z, into the garden. */
function gardenDoor(): Solid[] {
  const [wide, high, swing] = [OFFICE_SIDE_DOOR_WIDTH, OFFICE_SIDE_DOORWAY_HEIGHT, 0.44 * PI];
  const { x, z } = turnedOffset(0, wide / 2, swing);
  const parts: Part[] = [
    [[0, high / 2, 0], [0.045, high - 0.18, wide - 0.12], "glass"],
    ...[-1, 1].map((end): Part => [[0, high / 2, (end * wide) / 2], [0.1, high - 0.1, 0.1], "wall-wood"]),
    ...[0.08, high - 0.08].map((y): Part => [[0, y, 0], [0.1, 0.1, wide], "wall-wood"]),
  ];
  return [
    ...[-1, 1].map((end) => box([0, high / 2, (end * wide) / 2], [0.12, high + 0.12, 0.12], "wall-wood")),
    box([0, high + 0.02, 0], [0.12, 0.12, wide + 0.12], "wall-wood"),
    ...parts.map(([at, size, role]) => {
      const own = turnedOffset(at[0], at[2], swing);
      return box([x + own.x, at[1], z - wide / 2 + own.z], size, role, swing);
    }),
  ];
}
export const houseDoors: Readonly<Record<string, () => Solid[]>> = {
  "entry-door-left": () => entryDoor(-1),
  "entry-door-right": () => entryDoor(1),
  "garden-door": gardenDoor,
};
/** They are seen, and in nobody's way. */
export function openDoors(room: OfficeRoomLayout): OfficeSpatialObject[] {
  const { sideDoorCenterZ } = officeExteriorLayout(room);
  const door = (kind: string, x: number, z: number): OfficeSpatialObject => ({
    id: kind,
    kind,
    zone: "exterior",
    position: [x, 0, z],
    rotationY: 0,
    scale: [1, 1, 1],
    footprint: null,
  });
  return [
    door("entry-door-left", OFFICE_ENTRY_X - ENTRY_HALF, room.roomDepth / 2),
    door("entry-door-right", OFFICE_ENTRY_X + ENTRY_HALF, room.roomDepth / 2),
    door("garden-door", room.roomWidth / 2, sideDoorCenterZ),
  ];
}

/** One that nobody knows is a frame without a leaf. */
export const doorSolids = (kind: string, opening: Opening): Solid[] =>
  (Object.hasOwn(doors, kind) ? doors[kind]! : (own: Opening) => frame(own, "white", 0.07))(opening);
