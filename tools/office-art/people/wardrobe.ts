import { ball, below, carve, cast, limb, melt, puff, touch, type Form } from "../kit/clay.ts";
import { join, move, pair, repeat, scale, tint, turn, type Mesh } from "../kit/mesh.ts";
import { box, cushion, lathe, plate, tube } from "../kit/shapes.ts";
import { clamp, mix, type Vec } from "../kit/vector.ts";
import { linear, type Colour } from "../palette.ts";

const dyed = (colour: Colour, ...pieces: (Mesh | Mesh[])[]) => tint(join(...pieces), linear(colour));
const round = (outline: [number, number][], sides = 20) => lathe(outline, { sides, crease: 60 });
/** Hats sit a little towards the back, and lean with the forehead. */
const worn = (hat: Mesh, y = 1.64, lean = -7) => move(turn(hat, "x", lean), 0, y, -0.006);

const dome = (wide: number, high: number): [number, number][] =>
  Array.from({ length: 7 }, (_, step) => [Math.cos((step / 6) * 1.5708) * wide, Math.sin((step / 6) * 1.5708) * high]);

/** What people wear on their heads, from near the same size: a crown of some 25 cm. */
export const hats: Record<string, (colour: Colour, band: Colour) => Mesh> = {
  straw: (colour, band) => worn(join(dyed(colour, round([[0.225, -0.012], [0.13, 0], [0.126, 0.02], [0.112, 0.1], [0.07, 0.115], [0, 0.112]], 26)), dyed(band, round([[0.1285, 0.004], [0.1265, 0.03]], 26))), 1.645),
  cap: (colour, band) => {
    const visor = plate([[-0.09, 0], [0.09, 0], [0.078, 0.07], [0.035, 0.105], [-0.035, 0.105], [-0.078, 0.07]], 0.01, 0.003);
    return worn(join(dyed(colour, scale(round(dome(0.128, 0.108)), 1, 1, 1.04)), dyed(band, move(turn(visor, "x", 82), 0, 0.012, 0.098), move(box(0.02, 0.012, 0.02, 0.004), 0, 0.104, 0))), 1.638);
  },
  beanie: (colour, band) => worn(join(dyed(colour, scale(round(dome(0.13, 0.13)), 1, 1, 1.05)), dyed(band, scale(round([[0.128, -0.022], [0.139, -0.014], [0.139, 0.022], [0.128, 0.03]]), 1, 1, 1.05), move(round([[0, 0], [0.026, 0.014], [0.026, 0.034], [0, 0.048]], 10), 0, 0.12, 0))), 1.64),
  hard: (colour, band) => worn(join(dyed(colour, scale(round([[0.168, -0.006], [0.142, 0], [0.14, 0.02], [0.122, 0.085], [0.07, 0.125], [0, 0.135]], 24), 1, 1, 1.08), repeat(3, (index) => move(scale(box(0.014, 0.012, 0.24, 0.005), 1, 1, 1 - Math.abs(index - 1) * 0.2), (index - 1) * 0.05, 0.118 - Math.abs(index - 1) * 0.012, 0))), dyed(band, scale(round([[0.1435, 0.002], [0.1415, 0.016]]), 1, 1, 1.08))), 1.65),
  helmet: (colour, band) => worn(join(dyed(colour, scale(round([[0.142, -0.07], [0.145, -0.02], [0.14, 0.03], [0.115, 0.09], [0.06, 0.122], [0, 0.128]], 22), 1, 1, 1.06)), dyed(band, move(scale(round([[0.148, 0], [0.15, 0.014], [0.146, 0.05]], 22), 1, 1, 1.06), 0, -0.03, 0), move(box(0.12, 0.05, 0.04, 0.012), 0, 0.02, 0.142))), 1.675, -8),
};

/** Hangs from the waist to the height `hem`, and swings out a little. */
export const skirt = (hem: number, hips: number, flare = 0.075): Form => ([x, y, z]) => {
  const down = clamp((1.0 - y) / (1.0 - hem));
  const radius = mix(0.142 * hips, 0.172 * hips + flare, down ** 0.8);
  const fold = 0.006 * down * Math.sin(Math.atan2(z, x) * 9);
  return Math.max((Math.hypot(x, (z + 0.004) * 1.22) - radius - fold) * 0.86, y - 1.0, hem - y);
};

/** A jacket, coat or waistcoat over `body`: open in front, wider towards the neck. */
export function layer(body: Form, hem: number, open: number, thick = 0.018): Form {
  const slit: Form = ([x, y, z]) => Math.max(Math.abs(x) - open - clamp((y - 1.12) / 0.28) * 0.045, 0.02 - z);
  return carve(0.006, puff(body, thick), below(hem), slit, ([x, y, z]) => Math.hypot(x * 0.92, z + 0.012, (y - 1.45) * 1.3) - 0.078);
}

/** A flat strip that follows the chest from point to point. */
export const strip = (over: Form, colour: Colour, line: [number, number][], thick: (share: number) => number, out = 0): Mesh =>
  dyed(colour, scale(tube(line.map(([x, y]): Vec => { const at = touch(over, [x, y, 0.4], [0, 0, -1]); return [at[0], at[1], at[2] + out]; }), thick, { sides: 6 }), 1, 1, 1));

export function backpack(colour: Colour, roll: Colour): Mesh {
  const bag = cast(melt(0.03, ball([0, 1.2, -0.2], [0.13, 0.17, 0.085]), ball([0, 1.1, -0.245], [0.095, 0.085, 0.06])), [-0.2, 0.95, -0.36], [0.2, 1.42, -0.06], 0.03, 240);
  return join(dyed(colour, bag), dyed(roll, move(turn(lathe([[0, 0], [0.05, 0], [0.05, 0.32], [0, 0.32]], { sides: 12, round: 0.012 }), "z", 90), 0.16, 1.385, -0.2)));
}

/** A hood that lies on the back. */
export const hood = (colour: Colour): Mesh =>
  dyed(colour, cast(melt(0.03, limb([-0.06, 1.4, -0.06], [0.06, 1.4, -0.06], 0.045), ball([0, 1.35, -0.105], [0.1, 0.075, 0.05]), limb([-0.085, 1.4, 0.015], [-0.05, 1.4, -0.06], 0.026, 0.04), limb([0.085, 1.4, 0.015], [0.05, 1.4, -0.06], 0.026, 0.04)), [-0.17, 1.24, -0.19], [0.17, 1.48, 0.06], 0.018, 260));

export const scarf = (colour: Colour): Mesh =>
  dyed(colour, move(turn(scale(lathe([[0.06, -0.018], [0.083, 0], [0.06, 0.022], [0.045, 0]], { sides: 16, crease: 90 }), 1, 1.3, 1), "x", 10), 0, 1.425, -0.008), move(turn(cushion(0.055, 0.26, 0.02, 0.002, 0.008), "x", -9), 0.045, 1.17, 0.118));

export const kneepads = (colour: Colour): Mesh => dyed(colour, pair(move(turn(cushion(0.1, 0.13, 0.035, 0.008, 0.016), "x", 0), 0.095, 0.42, 0.062)));
