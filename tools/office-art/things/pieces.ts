import { join, move, repeat, tint, turn, warp, type Mesh } from "../kit/mesh.ts";
import { box, cushion, lathe, leaf, tube } from "../kit/shapes.ts";
import { dyed } from "../kit/thing.ts";
import { dice, mix, type Vec } from "../kit/vector.ts";
import { blend, type Colour } from "../palette.ts";

/** A thin leg that gets thinner towards the floor. */
export const peg = (from: Vec, to: Vec, thick = 0.026, sides = 8) =>
  tube([from, to], (share) => thick * (1 - share * 0.45), { sides });

export function mug(colour: Colour): Mesh {
  const cup = lathe([[0, 0], [0.034, 0], [0.04, 0.01], [0.041, 0.095], [0.036, 0.095], [0.034, 0.03], [0, 0.03]], { sides: 14 });
  const ear: Vec[] = [[0.036, 0.075, 0], [0.07, 0.075, 0], [0.07, 0.025, 0], [0.036, 0.022, 0]];
  return dyed(colour, cup, tube(ear, 0.006, { sides: 5, round: 0.02 }));
}

const covers: Colour[] = ["petrol", "clay", "linen", "sage", "paper", "slate", "rose", "mist", "straw", "moss", "walnut"];

export function books(width: number, tall: number, deep: number, seed: number, colours = covers): Mesh {
  const random = dice(seed);
  const made: Mesh[] = [];
  for (let x = 0; x < width - 0.12; ) {
    const [thick, height, depth] = [mix(0.018, 0.045, random()), tall * mix(0.66, 0.94, random()), deep * mix(0.78, 0.95, random())];
    const book = dyed(colours[Math.floor(random() * colours.length)]!, box(thick, height, depth, 0));
    // Here and there the last one leans on its neighbours.
    const isLast = seed % 2 === 1 && x + thick >= width - 0.12;
    made.push(move(isLast ? turn(book, "z", 10) : book, x + thick / 2 + (isLast ? height * 0.18 : 0), 0, (depth - deep) / 2 + 0.01));
    x += thick + 0.002;
  }
  return join(made);
}

/** A sprout of narrow leaves that grows from a pot on a desk. */
export const sprout = (size = 0.16, count = 13) =>
  repeat(count, (index) => {
    const blade = turn(leaf(size - index * size * 0.035, size * 0.22, 0.5, 0.3), "x", -78 + index * 5);
    return tint(turn(blade, "y", index * 137.5), blend("moss", "leaf", index / count));
  });
export const pot = (size = 1) =>
  lathe(([[0, 0], [0.045, 0], [0.06, 0.09], [0.053, 0.09], [0.05, 0.075], [0, 0.075]] as [number, number][]).map(([r, y]) => [r * size, y * size]), { sides: 14 });

/** Five arms with wheels below a column, as office chairs stand on. */
export function swivelBase(seat: number): Mesh {
  const wheel = turn(lathe([[0, 0], [0.026, 0.003], [0.026, 0.033], [0, 0.036]], { sides: 10 }), "z", 90);
  const spoke = join(peg([0, 0.085, 0.02], [0, 0.06, 0.275]), move(wheel, 0.018, 0.028, 0.28));
  const high = seat - 0.16;
  const column = lathe([[0, 0], [0.04, 0], [0.036, 0.06], [0.018, 0.07], [0.018, high - 0.04], [0.05, high - 0.03], [0.05, high], [0, high]], { sides: 12 });
  return join(repeat(5, (index) => turn(spoke, "y", index * 72 + 36)), move(column, 0, 0.07, 0));
}

/** A backrest that follows the spine: hollow from side to side, and leaning away at the top. */
export const backrest = (wide: number, tall: number, thick = 0.055, narrow = 0.86) =>
  warp(
    cushion(wide, tall, thick, 0.008, 0.026),
    ([x, y, z]) => {
      const high = y / tall;
      return [x * mix(1, narrow, high ** 2), y, z - x * x * 0.55 + 0.05 * Math.sin(high * 2.6) + high * 0.05];
    },
    180,
  );

/** A door or drawer front with its grip: `wide` × `tall`, standing on `y`, its face at `z`. */
export const front = (x: number, y: number, z: number, wide: number, tall: number) => move(box(wide, tall, 0.02, 0.008), x, y, z);
export const grip = (x: number, y: number, z: number, wide = 0.1) => move(box(wide, 0.014, 0.022, 0.005), x, y, z);
/** A cylinder that lies along x. */
export const roll = (radius: number, long: number, sides = 18, round = 0.008) =>
  move(turn(lathe([[0, 0], [radius, 0], [radius, long], [0, long]], { sides, round }), "z", -90), -long / 2, 0, 0);
/** A disc that looks to +z. */
export const disc = (radius: number, thick = 0.01, sides = 24) => turn(lathe([[0, 0], [radius, 0], [radius, thick], [0, thick]], { sides }), "x", 90);
