import { join, move, pair, repeat, tint, turn, type Mesh } from "../kit/mesh.ts";
import { box, lathe, leaf, plate } from "../kit/shapes.ts";
import { detail } from "../kit/thing.ts";
import { dice } from "../kit/vector.ts";
import type { Part } from "../kit/write.ts";
import { blend, type Colour } from "../palette.ts";

/** Left middle, lower edge, width and height on a front. */
export type Opening = readonly [x: number, y: number, wide: number, tall: number];

/** A bar that stands out of a front by `out`. */
export const bar = (z: number, [x, y, wide, tall]: Opening, out: number, round = 0) => move(box(wide, tall, out * 2, round), x, y, z + 0.01);

/** Windows with their frames on a front at `z`; in the evening somebody is at home behind most of them. */
export function windows(z: number, all: readonly Opening[], frame: Colour = "paper", turned = 0): Part[] {
  const place = (mesh: Mesh) => (turned ? turn(mesh, "y", turned) : mesh);
  const frames = all.map(([x, y, w, h]) =>
    place(join(
      bar(z, [x, y - 0.08, w + 0.16, 0.08], 0.14, 0.02),
      bar(z, [x, y + h, w + 0.12, 0.1], 0.06, 0.02),
      [-1, 1].map((side) => bar(z, [x + (side * (w + 0.05)) / 2, y, 0.07, h], 0.05, 0.015)),
      bar(z, [x, y, 0.04, h], 0.03),
      bar(z, [x, y + h * 0.62, w, 0.04], 0.03),
    )),
  );
  const panes = all.map((one) => place(bar(z, one, 0.015)));
  const [lit, dark] = [panes.filter((_, index) => index % 3 !== 1), panes.filter((_, index) => index % 3 === 1)];
  return [
    detail("details", `wood-${frame}`, frames),
    detail("details", "light-mist", lit),
    ...(dark.length ? [detail("details", "glass-slate", dark)] : []),
  ];
}

/** A broad shop window in one piece, with a sill and slim posts. */
export function shopWindow(z: number, [x, y, w, h]: Opening, frame: Colour, posts = 3): Part[] {
  const bars = repeat(posts + 1, (index) => bar(z, [x - w / 2 + (index * w) / posts, y, 0.07, h], 0.05));
  return [
    detail("details", "light-mist", bar(z, [x, y, w, h], 0.015)),
    detail("details", `wood-${frame}`, bars, bar(z, [x, y - 0.09, w + 0.14, 0.09], 0.1, 0.02), bar(z, [x, y + h, w + 0.1, 0.07], 0.06)),
  ];
}

export function door(z: number, [x, y, w, h]: Opening, colour: Colour, frame: Colour = "paper"): Part[] {
  return [
    detail("details", `wood-${colour}`, bar(z, [x, y, w, h], 0.05, 0.02), bar(z, [x, y + 0.12, w * 0.7, h * 0.36], 0.065, 0.01)),
    detail("details", `wood-${frame}`, [-1, 1].map((side) => bar(z, [x + side * (w / 2 + 0.05), y, 0.09, h + 0.05], 0.07, 0.01)), bar(z, [x, y + h, w + 0.2, 0.1], 0.08, 0.01)),
    detail("details", "light-mist", bar(z, [x, y + h * 0.58, w * 0.62, h * 0.3], 0.058)),
    detail("details", "metal-straw", move(lathe([[0, 0], [0.03, 0.01], [0, 0.05]], { sides: 8, crease: 80 }), x + w * 0.38, y + h * 0.46, z + 0.07)),
  ];
}

/** Rows of tiles on one slope of a gable roof, each resting on the one below. */
export function gableRoof(wide: number, deep: number, eaves: number, ridge: number, rows = 9): Mesh {
  const fall = Math.atan2(ridge - eaves, wide / 2);
  const long = (Math.hypot(ridge - eaves, wide / 2) + 0.34) / rows;
  const tiles = repeat(rows, (row) => {
    const board = turn(box(long + 0.07, 0.07, deep + 0.5, 0.02), "z", 4 - (fall * 180) / Math.PI);
    return move(board, Math.cos(fall) * long * (row + 0.5), ridge - Math.sin(fall) * long * (row + 0.5) + 0.02, 0);
  });
  return join(pair(tiles), move(box(0.2, 0.12, deep + 0.56, 0.04), 0, ridge + 0.03, 0));
}
export const gableBody = (wide: number, deep: number, eaves: number, ridge: number) =>
  plate([[-wide / 2, 0], [wide / 2, 0], [wide / 2, eaves], [0, ridge], [-wide / 2, eaves]], deep, 0.03);

/** Striped cloth over a shop window, in two colours. */
export function awning(z: number, [x, y, wide]: readonly [number, number, number], colours: [Colour, Colour], far = 0.95): Part[] {
  const count = Math.round(wide / 0.34);
  const strip = (index: number) => {
    const one = join(move(turn(box(wide / count, 0.03, far, 0), "x", 22), 0, 0, far * 0.46), move(box(wide / count, 0.17, 0.025, 0), 0, -0.33 * far - 0.02, far * 0.92));
    return move(one, x - wide / 2 + (index + 0.5) * (wide / count), y, z);
  };
  const all = Array.from({ length: count }, (_, index) => strip(index));
  return colours.map((colour, side) => detail("details", `fabric-${colour}`, all.filter((_, index) => index % 2 === side)));
}

/** A board without any lettering: a panel and a drawn mark of round and square forms. */
export function signboard(z: number, [x, y, wide, tall]: Opening, board: Colour, mark: Colour): Part[] {
  const lit = move(turn(lathe([[0, 0], [tall * 0.28, 0], [tall * 0.28, 0.03], [0, 0.03]], { sides: 18 }), "x", 90), x - wide * 0.3, y + tall / 2, z + 0.07);
  return [
    detail("details", `wood-${board}`, bar(z, [x, y, wide, tall], 0.07, 0.03)),
    detail("details", `light-${mark}`, lit, repeat(3, (index) => bar(z, [x + wide * (0.02 + index * 0.13), y + tall * 0.34, wide * 0.09, tall * 0.3], 0.085, 0.01))),
  ];
}

/** A box of flowers below a window or beside a door. */
export function flowerBox(x: number, y: number, z: number, wide: number, seed = 17, bloom: Colour = "rose"): Part[] {
  const random = dice(seed);
  const green = repeat(Math.round(wide * 14), (index) => {
    const blade = turn(turn(leaf(0.24, 0.12, 0.5), "x", -50), "y", index * 137);
    return tint(move(blade, (index / Math.round(wide * 14) - 0.5) * wide * 0.92, 0.2, 0), blend("moss", "leaf", random()));
  });
  const flowers = repeat(Math.round(wide * 8), () => {
    const one = lathe([[0, 0], [0.05, 0.03], [0, 0.06]], { sides: 6, crease: 80 });
    return tint(move(one, (random() - 0.5) * wide * 0.9, 0.3 + random() * 0.08, (random() - 0.5) * 0.2), blend(bloom, "paper", random() * 0.6));
  });
  return [detail("details", "wood-walnut", move(box(wide, 0.2, 0.24, 0.03), x, y, z)), detail("details", "green-paper", move(join(green, flowers), x, y, z))];
}

export const lantern = (x: number, y: number, z: number): Part[] => [
  detail("details", "light-straw", move(lathe([[0, 0], [0.1, 0.02], [0.15, 0.16], [0.1, 0.3], [0, 0.32]], { sides: 12, crease: 60 }), x, y, z)),
  detail("details", "metal-slate", move(lathe([[0, 0], [0.07, 0], [0.07, 0.04], [0.008, 0.05], [0.008, 0.3], [0, 0.3]], { sides: 8 }), x, y + 0.31, z)),
];

/** What lies on a flat roof: gravel, a hatch and two vents. */
export function flatRoof(wide: number, deep: number, y: number, vents = 2): Part[] {
  const vent = join(lathe([[0, 0], [0.12, 0], [0.12, 0.3], [0, 0.3]], { sides: 10 }), move(lathe([[0, 0], [0.2, 0], [0.05, 0.1], [0, 0.1]], { sides: 10 }), 0, 0.33, 0));
  return [
    detail("details", "wall-stone", move(box(wide - 0.2, 0.02, deep - 0.2, 0), 0, y, 0)),
    ...(vents ? [detail("details", "metal-pewter", repeat(vents, (index) => move(vent, -wide * 0.28 + index * 0.5, y, -deep * 0.22)), move(box(0.8, 0.3, 0.7, 0.03), wide * 0.24, y, -deep * 0.16))] : []),
  ];
}
