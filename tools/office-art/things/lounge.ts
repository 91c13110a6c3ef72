import { ball, cast, limb, melt, mirrored, slab } from "../kit/clay.ts";
import { join, move, pair, repeat, scale, tint, turn, warp, type Mesh } from "../kit/mesh.ts";
import { box, cushion, lathe, leaf, tube } from "../kit/shapes.ts";
import { detail, dyed, part } from "../kit/thing.ts";
import { dice, mix, type Vec } from "../kit/vector.ts";
import { blend } from "../palette.ts";
import { books, disc, front, grip, peg, roll } from "./pieces.ts";

function sofa() {
  const places = [-0.765, 0, 0.765];
  const seats = places.map((x) => move(cushion(0.76, 0.17, 0.7, 0.018, 0.05), x, 0.295, 0.09));
  const backs = places.map((x) => move(turn(cushion(0.74, 0.42, 0.18, 0.03, 0.07), "x", -9), x, 0.44, -0.25));
  const pillow = (x: number, lean: number) => move(turn(turn(cushion(0.4, 0.38, 0.11, 0.045, 0.03), "z", lean), "x", -20), x, 0.47, -0.07);
  const feet = pair(join([-0.38, 0.38].map((z) => peg([1.1, 0.13, z], [1.13, 0, z], 0.022))));
  return [
    part("fabric-dark-moss", pair(move(box(0.13, 0.52, 0.93, 0.05, 3), 1.18, 0.1, 0)), move(box(2.3, 0.2, 0.9, 0.03), 0, 0.11, 0)),
    part("fabric-dark-moss", move(turn(box(2.3, 0.62, 0.12, 0.05, 3), "x", -5), 0, 0.14, -0.38)),
    // The scene colours the whole sofa anew. A tint only shifts that colour, so pillows and legs stay apart from it.
    part("fabric-sage", seats, backs, tint(pillow(-0.92, 10), [1, 0.5, 0.36]), tint(pillow(0.9, -8), [1, 0.98, 0.9])),
    part("fabric-sage", tint(feet, [0.6, 0.3, 0.22])),
  ];
}

function coffeeTable() {
  const round = lathe([[0, 0], [0.94, 0], [1, 0.018], [0.985, 0.036], [0, 0.036]], { sides: 36, crease: 60 });
  const board = warp(round, ([x, y, z]) => [x * 0.75, y, z * 0.4 * (1 + 0.06 * x)]);
  const legs = pair(join([-1, 1].map((side) => peg([0.52, 0.54, side * 0.2], [0.64, 0, side * 0.29]))));
  return [part("wood-honey", move(board, 0, 0.534, 0), move(scale(board, 0.62, 0.5, 0.62), 0, 0.2, 0)), part("wood-walnut", legs)];
}

function floorLamp() {
  const shade = lathe([[0.125, 0], [0.21, 0], [0.15, 0.3], [0.145, 0.3], [0.2, 0.01], [0.125, 0.01]], { sides: 28, crease: 30 });
  const stand = lathe([[0, 0], [0.15, 0], [0.155, 0.012], [0.14, 0.024], [0.012, 0.03], [0.011, 1.72], [0, 1.72]]);
  return [part("metal-slate", stand), part("light-straw", move(shade, 0, 1.6, 0))];
}

const earth = (radius: number, height: number) => move(lathe([[radius, 0], [radius * 0.6, 0.015], [0, 0.02]], { sides: 14 }), 0, height, 0);

function broadleafPlant() {
  const random = dice(11);
  const planter = lathe([[0, 0], [0.17, 0], [0.235, 0.36], [0.205, 0.36], [0.2, 0.32], [0, 0.32]], { sides: 28, round: 0.02 });
  const greens = repeat(19, (index) => {
    // From old leaves, low and wide, to young ones at the top.
    const high = index / 19;
    const [away, lean, size] = [mix(0.34, 0.07, high ** 1.5), mix(-4, -36, high) + random() * 14, mix(0.42, 0.25, high) * mix(0.9, 1.1, random())];
    const tip: Vec = [away * 0.55, mix(0.62, 1.36, high ** 0.8) + random() * 0.06, 0];
    const stem = tube([[0, 0.3, 0], [away * 0.1, tip[1] * 0.62, 0], tip], 0.007, { sides: 4, round: 0.2 });
    const blade = move(turn(turn(leaf(size, size * 0.72, 0.55, 0.16), "x", lean), "y", 90), ...tip);
    return turn(tint(join(stem, blade), blend("pine", "leaf", 0.25 + high * 0.5 + random() * 0.25)), "y", index * 137.5);
  });
  return [part("ceramic-rose", planter), part("fabric-walnut", earth(0.2, 0.315)), part("green-paper", greens)];
}

/** A rosette of thick pointed leaves in a low bowl on three feet. */
function succulent() {
  const bowl = lathe([[0, 0.1], [0.12, 0.1], [0.25, 0.2], [0.27, 0.34], [0.24, 0.34], [0.23, 0.3], [0, 0.3]], { sides: 26, round: 0.03 });
  const feet = repeat(3, (index) => turn(peg([0.12, 0.14, 0], [0.19, 0, 0], 0.02), "y", index * 120));
  const greens = repeat(30, (index) => {
    const high = index / 30;
    const size = mix(0.33, 0.2, high);
    const thick = scale(lathe([[0, 0], [0.1, 0.1], [0.17, 0.45], [0.15, 0.75], [0, 1]], { sides: 6, crease: 70 }), size, size, size * 0.42);
    const blade = turn(turn(thick, "x", mix(76, 8, high ** 0.8)), "y", index * 137.5);
    return move(tint(blade, blend("pine", "mist", 0.3 + 0.45 * high)), 0, 0.32 + high * 0.16, 0);
  });
  return [part("ceramic-paper", bowl), part("wood-honey", feet), part("fabric-walnut", earth(0.23, 0.3)), part("green-paper", greens)];
}

function bookshelf() {
  const levels = [0.06, 0.45, 0.83, 1.21, 1.59];
  const filling = levels.flatMap((level, index) => [
    move(books(index % 2 ? 0.6 : 0.7, 0.33, 0.3, index + 4), -0.55, level + 0.025, 0),
    move(books(index % 2 ? 0.42 : 0.3, 0.3, 0.3, index + 30), index % 2 ? 0.14 : 0.27, level + 0.025, 0),
  ]);
  const vase = lathe([[0, 0], [0.045, 0], [0.075, 0.07], [0.03, 0.17], [0.04, 0.2], [0, 0.19]], { sides: 14, round: 0.03 });
  const boards = levels.concat(1.97).map((level) => move(box(1.15, 0.028, 0.385, 0.006), 0, level, 0));
  return [
    part("wood-honey", pair(move(box(0.03, 2, 0.4, 0.008), 0.585, 0, 0)), boards),
    part("wood-birch", move(box(1.15, 1.95, 0.012, 0), 0, 0.03, -0.19)),
    part("fabric-paper", filling, move(dyed("clay", vase), 0.19, 0.085, 0), move(dyed("petrol", vase), 0.19, 0.855, 0.02)),
  ];
}

function mediaConsole() {
  const slats = repeat(22, (index) => move(box(0.026, 0.26, 0.014, 0), -0.88 + index * 0.034, 0.15, 0.2));
  const speaker = box(0.16, 0.13, 0.16, 0.03, 2);
  return [
    part("wood-honey", move(box(1.9, 0.03, 0.42, 0.01), 0, 0.41, 0), move(box(1.9, 0.03, 0.42, 0.01), 0, 0.11, 0), pair(move(box(0.03, 0.33, 0.42, 0.008), 0.935, 0.11, 0)), slats),
    part("plastic-paper", front(0.34, 0.145, 0.2, 0.56, 0.26), move(box(1.84, 0.27, 0.02, 0), 0, 0.14, -0.18)),
    part("wood-walnut", pair(join([-0.14, 0.14].map((z) => peg([0.78, 0.12, z], [0.84, 0, z * 1.2], 0.02)))), move(box(0.02, 0.27, 0.36, 0), 0.05, 0.14, 0)),
    part("metal-slate", grip(0.34, 0.33, 0.212, 0.12), move(disc(0.1, 0.012), 0.76, 0.28, 0.2)),
    detail("decoration-console", "fabric-paper", dyed("slate", move(speaker, 0.72, 0.44, 0)), dyed("clay", move(box(0.24, 0.022, 0.17, 0.004), -0.55, 0.44, 0.02)), dyed("mist", move(turn(box(0.2, 0.02, 0.15, 0.004), "y", 12), -0.55, 0.462, 0.02))),
  ];
}

function radiator() {
  const ribs = repeat(14, (index) => move(box(0.062, 0.54, 0.1, 0.024, 2), (index - 6.5) * 0.074, 0.04, 0));
  const valve = join(roll(0.024, 0.07, 10), move(roll(0.034, 0.04, 12), 0.04, 0, 0));
  return [
    part("metal-paper", ribs, [0.07, 0.53].map((y) => move(roll(0.022, 1.02, 8), 0, y, 0))),
    part("ceramic-stone", move(valve, 0.52, 0.53, 0), pair(move(box(0.03, 0.05, 0.12, 0.005), 0.36, 0, -0.01))),
  ];
}

function coatRack() {
  const pole = lathe([[0, 0], [0.024, 0], [0.018, 1.6], [0.03, 1.64], [0.022, 1.7], [0, 1.71]], { sides: 10 });
  const feet = repeat(4, (index) => turn(tube([[0, 0.3, 0], [0.12, 0.12, 0], [0.235, 0.012, 0]], 0.014, { sides: 6, round: 0.1 }), "y", index * 90 + 45));
  const hooks = repeat(6, (index) => turn(tube([[0, 1.5, 0], [0.1, 1.54, 0], [0.13, 1.64, 0]], 0.011, { sides: 6, round: 0.06 }), "y", index * 60));
  // Hangs on a hook by its collar: shoulders, two sleeves, and a hem that swings out.
  const sides = mirrored(melt(0.012, limb([0.05, 1.43, 0], [0.135, 1.37, 0], 0.045, 0.042), limb([0.145, 1.37, 0], [0.175, 0.98, 0.02], 0.042, 0.036)));
  const trunk = melt(0.05, slab([0, 1.25, 0], [0.22, 0.36, 0.09], 0.04), slab([0, 0.98, 0], [0.27, 0.34, 0.11], 0.045));
  const coat = cast(melt(0.016, sides, trunk, limb([0, 1.45, 0], [0, 1.48, 0], 0.035)), [-0.26, 0.76, -0.12], [0.26, 1.54, 0.12], 0.022, 620);
  const buttons = repeat(4, (index) => dyed("paper", move(disc(0.011, 0.012, 8), 0.02, 0.9 + index * 0.12, 0.05)));
  const hung = (mesh: Mesh) => move(turn(mesh, "y", 35), 0.08, 0, 0.13);
  const hat = move(turn(lathe([[0, 0.09], [0.06, 0.085], [0.075, 0], [0.13, -0.012], [0.13, 0], [0.07, 0.012]], { sides: 18, crease: 60 }), "z", 22), -0.13, 1.63, 0);
  return [part("wood-honey", pole, feet, hooks), part("fabric-clay", hung(coat)), part("fabric-paper", hung(buttons)), part("fabric-straw", hat)];
}

function roomDivider() {
  // Three panels that stand in a zigzag, each of woven reed in a frame.
  const panel = (index: number) => {
    const place = (mesh: Mesh) => move(turn(mesh, "y", index % 2 ? 22 : -22), (index - 1) * 0.585, 0, 0);
    const posts = join(pair(move(box(0.034, 1.7, 0.034, 0.008), 0.295, 0, 0)), [0.1, 0.62, 1.14, 1.66].map((y) => move(box(0.58, 0.03, 0.03, 0.006), 0, y, 0)));
    const reeds = [0, 1, 2].map((level) => repeat(9, (reed) => move(box(0.046, 0.48, 0.01, 0), (reed - 4) * 0.061, 0.14 + level * 0.52, reed % 2 ? 0.005 : -0.005)));
    return { posts: place(posts), reeds: place(join(reeds)) };
  };
  const panels = [0, 1, 2].map(panel);
  return [part("wood-walnut", panels.map(({ posts }) => posts)), part("wood-birch", panels.map(({ reeds }) => reeds))];
}

function balloon() {
  const body = lathe([[0, 0], [0.03, 0.02], [0.12, 0.12], [0.168, 0.26], [0.15, 0.38], [0.08, 0.45], [0, 0.465]], { sides: 20, round: 0.08, crease: 80 });
  const string = tube([[0.01, 0.07, 0], [-0.02, 0.4, 0.02], [0.025, 0.8, 0], [-0.01, 1.15, 0.01], [0, 1.44, 0]], 0.0035, { sides: 4, round: 0.2 });
  const weight = lathe([[0, 0], [0.05, 0], [0.055, 0.05], [0.02, 0.08], [0, 0.08]], { sides: 14, round: 0.015 });
  return [part("plastic-clay", move(body, 0, 1.43, 0), move(lathe([[0, 0], [0.02, 0], [0.006, 0.02], [0, 0.02]], { sides: 8 }), 0, 1.42, 0)), part("fabric-linen", string), part("metal-slate", weight)];
}

function guitar() {
  const amp = box(0.66, 0.52, 0.3, 0.03, 2);
  const cloth = move(box(0.56, 0.34, 0.016, 0.006), 0, 0.06, 0.15);
  const knobs = repeat(6, (index) => move(disc(0.016, 0.02, 10), (index - 2.5) * 0.075, 0.455, 0.148));
  const bodyForm = melt(0.03, slab([0, 0.16, 0], [0.32, 0.27, 0.075], 0.036), slab([0, 0.37, 0], [0.24, 0.2, 0.075], 0.036), ball([0, 0.15, 0], [0.165, 0.14, 0.034]));
  const body = cast(bodyForm, [-0.2, -0.02, -0.07], [0.2, 0.5, 0.07], 0.022, 360);
  const neck = join(move(box(0.045, 0.5, 0.022, 0.006), 0, 0.44, 0.035), move(turn(box(0.066, 0.13, 0.018, 0.006), "x", -8), 0, 0.93, 0.034));
  const pickups = join([0.17, 0.27].map((y) => move(box(0.085, 0.024, 0.02, 0.004), 0, y, 0.045)), move(box(0.1, 0.016, 0.016, 0.004), 0, 0.1, 0.048));
  const strings = repeat(6, (index) => move(box(0.0025, 0.82, 0.0025, 0), (index - 2.5) * 0.0075, 0.1, 0.06));
  const place = (mesh: Mesh) => move(turn(turn(mesh, "x", -11), "y", -12), 0.43, 0.1, 0.06);
  const stand = join(tube([[0.28, 0.02, 0.2], [0.43, 0.12, 0.1], [0.58, 0.02, 0.2]], 0.011, { sides: 6, round: 0.05 }), tube([[0.43, 0.01, -0.24], [0.43, 0.62, 0]], 0.011, { sides: 6 }));
  return [
    part("fabric-petrol", move(amp, -0.27, 0.03, -0.1)),
    part("fabric-linen", move(cloth, -0.27, 0.03, -0.1)),
    part("metal-slate", move(knobs, -0.27, 0.03, -0.1), stand, move(tube([[-0.1, 0.55, 0], [-0.06, 0.6, 0], [0.06, 0.6, 0], [0.1, 0.55, 0]], 0.014, { sides: 6, round: 0.03 }), -0.27, 0, -0.1), place(pickups)),
    part("wood-honey", place(body)),
    part("wood-walnut", place(neck), [-0.53, -0.01].flatMap((x) => [-0.2, 0].map((z) => move(box(0.05, 0.03, 0.05, 0.008), x, 0, z)))),
    part("metal-paper", place(strings)),
  ];
}

export const models = {
  "furniture/sofa-three-seat": sofa,
  "furniture/coffee-table-oval": coffeeTable,
  "furniture/floor-lamp": floorLamp,
  "furniture/plant-broadleaf": broadleafPlant,
  "furniture/plant-succulent": succulent,
  "furniture/bookshelf-tall": bookshelf,
  "furniture/reference/media-console": mediaConsole,
  "furniture/reference/radiator": radiator,
  "furniture/reference/coat-rack": coatRack,
  "furniture/reference/room-divider": roomDivider,
  "furniture/reference/red-balloon": balloon,
  "furniture/reference/guitar-amp-set": guitar,
};
