import { ball, below, carve, cast, melt, type Form } from "../kit/clay.ts";
import { join, mesh, move, repeat, tint, turn, type Mesh } from "../kit/mesh.ts";
import { box, lathe, leaf, tube } from "../kit/shapes.ts";
import { part } from "../kit/thing.ts";
import { add, clamp, cross, dice, mix, times, unit, type Vec } from "../kit/vector.ts";
import { blend, type Colour } from "../palette.ts";

/** Small leaves on a crown. They take its normals, so they are lit like one soft body and only fray its outline. */
function tufts(crown: Mesh, count: number, size: number): Mesh {
  const random = dice(9);
  return repeat(count, () => {
    const corners = crown.triangles[Math.floor(random() * crown.triangles.length)]!;
    const cuts = [random(), random()] as const;
    const [a, b] = [Math.min(...cuts), Math.max(...cuts)];
    const shares = [a, b - a, 1 - b];
    const sum = (all: Vec[]) => corners.reduce<Vec>((total, corner, index) => add(total, times(all[corner]!, shares[index]!)), [0, 0, 0]);
    const [at, out, shade] = [sum(crown.points), unit(sum(crown.normals)), sum(crown.tints)];
    const side = unit(cross(out, [random() - 0.5, random() - 0.5, random() - 0.5]));
    const up = unit(add(cross(side, out), times(out, 0.9)));
    const long = size * mix(0.7, 1.3, random());
    const corner = (across: number, along: number) => add(at, add(times(side, across * long), times(up, along * long)));
    const one = mesh([corner(0, -0.3), corner(0.42, 0.3), corner(0, 1), corner(-0.42, 0.3)], [[0, 1, 2], [0, 2, 3]], [out, out, out, out]);
    return tint(one, times(shade, mix(0.92, 1.12, random())));
  });
}

function crown(form: Form, low: Vec, high: Vec, [dark, light]: [Vec, Vec], triangles: number, leaves: number, size: number): Mesh {
  const rough: Form = (at) => form(at) - 0.05 * Math.sin(at[0] * 6.1) * Math.sin(at[1] * 6.7 + 1) * Math.sin(at[2] * 5.9);
  const body = tint(cast(rough, low, high, 0.13, triangles), ([, y], [, up]) => {
    const share = clamp(0.25 + (0.45 * (y - low[1])) / (high[1] - low[1]) + 0.3 * up);
    return dark.map((value, axis) => mix(value, light[axis]!, share)) as Vec;
  });
  return join(body, tufts(body, leaves, size));
}

function maple() {
  const boughs: [Vec, number][] = [[[0.7, 2.6, 0.35], 0.72], [[-0.75, 2.7, 0.25], 0.7], [[0.1, 2.55, -0.8], 0.7], [[-0.1, 2.5, 0.85], 0.6]];
  const form = melt(0.35, ball([0, 3.1, 0], [1.05, 0.95, 1.05]), ball([0.15, 3.8, 0.05], [0.7, 0.62, 0.7]), ...boughs.map((one) => ball(...one)));
  const greens: [Vec, Vec] = [blend("pine", "moss", 0.5), blend("moss", "leaf", 0.95)];
  const branch = tube([[0, 1.2, 0], [0.25, 1.75, 0], [0.62, 2.35, 0]], (share) => mix(0.07, 0.03, share), { sides: 6, round: 0.2 });
  const trunk = tube([[0.02, 0, 0], [0.02, 1.3, 0.02], [0, 2.6, 0]], (share) => mix(0.145, 0.06, share ** 0.6), { round: 0.5 });
  return [
    part("wood-walnut", trunk, [20, 150, 265].map((degrees) => turn(branch, "y", degrees))),
    part("green-paper", crown(form, [-1.7, 1.6, -1.7], [1.7, 4.7, 1.7], greens, 640, 860, 0.15)),
  ];
}

/** Slim and light, with a white trunk and loose clouds of leaves. */
function birch() {
  const clouds: [Vec, Vec][] = [[[0.1, 3.5, 0], [0.55, 0.62, 0.55]], [[-0.45, 2.75, 0.3], [0.52, 0.42, 0.5]], [[0.5, 2.6, -0.25], [0.56, 0.44, 0.54]], [[0.05, 2.2, 0.62], [0.42, 0.34, 0.4]], [[-0.25, 2.1, -0.6], [0.45, 0.34, 0.42]]];
  const greens: [Vec, Vec] = [blend("moss", "leaf", 0.5), blend("leaf", "straw", 0.22)];
  const way: Vec[] = [[0, 0, 0], [0.05, 1.2, 0.02], [0, 2.4, 0], [0.08, 3.4, 0]];
  const trunk = tube(way, (share) => mix(0.1, 0.028, share), { round: 0.5 });
  const scars = repeat(13, (index) => {
    const [high, around] = [0.18 + index * 0.17, index * 2.4];
    const radius = mix(0.1, 0.028, high / 3.4) * 0.82;
    return tint(move(turn(box(0.085, 0.022, 0.05, 0), "y", 90 - (around * 180) / Math.PI), Math.cos(around) * radius + high * 0.03, high, Math.sin(around) * radius + 0.01), [0.2, 0.19, 0.18]);
  });
  const branches = clouds.slice(1).map(([[x, y, z]]) => tube([[0.02, y - 0.75, 0], [x * 0.8, y - 0.12, z * 0.8]], 0.022, { sides: 5 }));
  return [
    part("wood-paper", trunk, scars, tint(join(branches), [0.72, 0.66, 0.6])),
    part("green-paper", clouds.map(([at, size]) => crown(ball(at, size), at.map((value, axis) => value - size[axis]! - 0.15) as Vec, at.map((value, axis) => value + size[axis]! + 0.15) as Vec, greens, 130, 210, 0.13))),
  ];
}

const petals = (colour: Colour, size: number, count: number): Mesh =>
  join(
    repeat(count, (index) => turn(tint(turn(leaf(size, size * 0.7, 0.35), "x", -24), blend(colour, "paper", (index % 3) * 0.12)), "y", (index * 360) / count)),
    tint(lathe([[0, 0], [size * 0.28, size * 0.1], [0, size * 0.26]], { sides: 6, crease: 80 }), blend("straw", "amber", 0.4)),
  );

function flowerBush() {
  const random = dice(4);
  const form = melt(0.14, ball([0, 0.34, 0], [0.4, 0.36, 0.4]), ball([0.2, 0.28, 0.14], 0.26), ball([-0.2, 0.3, -0.06], 0.27));
  const greens: [Vec, Vec] = [blend("pine", "moss", 0.6), blend("moss", "leaf", 0.8)];
  const body = crown(form, [-0.6, 0, -0.6], [0.6, 0.85, 0.6], greens, 260, 240, 0.1);
  const flowers = repeat(18, (index) => {
    const [angle, high] = [index * 2.4, 0.25 + random() * 0.7];
    const out = Math.sqrt(1 - high * high);
    return move(turn(turn(petals("rose", 0.055, 5), "x", (1 - high) * 70), "y", 90 - (angle * 180) / Math.PI), Math.cos(angle) * out * 0.44, 0.32 + high * 0.4, Math.sin(angle) * out * 0.44);
  });
  return [part("green-paper", body, flowers)];
}

function flowerClump() {
  const random = dice(6);
  const kinds: Colour[] = ["rose", "straw", "paper", "clay"];
  const stems = repeat(11, (index) => {
    const [angle, away, high] = [index * 2.4, 0.05 + 0.2 * Math.sqrt(index / 11), mix(0.24, 0.42, random())];
    const top: Vec = [Math.cos(angle) * away * 1.25, high, Math.sin(angle) * away * 1.25];
    const stalk = tint(tube([[Math.cos(angle) * away * 0.5, 0, Math.sin(angle) * away * 0.5], top], 0.006, { sides: 3 }), blend("moss", "leaf", random()));
    return join(stalk, move(petals(kinds[index % 4]!, 0.055, 5), ...top));
  });
  const leaves = repeat(22, (index) => tint(turn(turn(leaf(0.24, 0.05, 0.8), "x", -58 - random() * 20), "y", index * 137.5), blend("pine", "leaf", 0.3 + random() * 0.5)));
  return [part("green-paper", stems, leaves)];
}

function grass(tall: number, blades: number, seed: number) {
  return () => {
    const random = dice(seed);
    const all = repeat(blades, (index) => {
      const [high, lean, angle] = [tall * mix(0.62, 1, random()), mix(0.15, 0.62, random()) * tall, index * 2.4 + random()];
      const [dx, dz] = [Math.cos(angle), Math.sin(angle)];
      const [wide, foot] = [0.016 + tall * 0.02, 0.1 * tall];
      const blade = mesh(
        [[dx * foot - dz * wide, 0, dz * foot + dx * wide], [dx * foot + dz * wide, 0, dz * foot - dx * wide], [dx * (foot + lean * 0.35) + dz * wide * 0.7, high * 0.6, dz * (foot + lean * 0.35) - dx * wide * 0.7], [dx * (foot + lean), high, dz * (foot + lean)]],
        [[0, 1, 2], [0, 2, 3]],
        [0, 1, 2, 3].map(() => unit([dx * 0.3, 1, dz * 0.3])),
      );
      return tint(blade, blend("moss", "leaf", 0.3 + random() * 0.7));
    });
    return [part("green-paper", all)];
  };
}

function rock() {
  const form = carve(0.02, melt(0.05, ball([0, 0.16, 0], [0.33, 0.3, 0.28]), ball([0.17, 0.1, 0.1], [0.18, 0.16, 0.16])), below(0.002), (at) => 0.43 - at[1] + at[0] * 0.35, (at) => 0.34 + at[0] * 0.9 - at[2] * 0.4);
  const stone = tint(cast(form, [-0.45, -0.02, -0.4], [0.45, 0.5, 0.4], 0.05, 220), ([x, y, z], [, up]) => {
    const moss = clamp(up * 1.6 - 0.9 + Math.sin(x * 17 + z * 11) * 0.35) * clamp((0.36 - y) * 8);
    return blend("stone", "pewter", 0.2 + 0.3 * Math.sin(y * 21 + x * 6)).map((value, axis) => mix(value, blend("moss", "leaf", 0.4)[axis]!, moss * 0.7)) as Vec;
  });
  return [part("wall-paper", stone)];
}

export const models = {
  "exterior/nature-maple": maple,
  "exterior/nature-birch": birch,
  "exterior/nature-bush-flowers": flowerBush,
  "exterior/nature-flower-clump": flowerClump,
  "exterior/nature-grass": grass(0.42, 26, 3),
  "exterior/nature-grass-short": grass(0.22, 20, 5),
  "exterior/nature-rock": rock,
};
