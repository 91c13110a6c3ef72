import { join, move, pair, repeat, scale, turn, type Mesh } from "../kit/mesh.ts";
import { box, cushion, lathe, plate, tube } from "../kit/shapes.ts";
import { detail, dyed, part } from "../kit/thing.ts";
import type { Vec } from "../kit/vector.ts";
import type { Colour } from "../palette.ts";
import { peg, roll } from "./pieces.ts";

function treadmill() {
  const side = plate([[-1.2, 0.04], [1.2, 0.04], [1.25, 0.16], [1.18, 0.34], [-1.12, 0.3], [-1.22, 0.2]], 0.09, 0.018);
  const mast = tube([[1.02, 0.3, 0.38], [1.06, 1.38, 0.36], [0.62, 1.3, 0.36]], 0.026, { round: 0.12 });
  return [
    part("plastic-paper", move(side, 0, 0, 0.39), move(side, 0, 0, -0.39), move(turn(box(0.07, 0.34, 0.66, 0.03, 2), "z", 24), 1.13, 1.37, 0)),
    part("metal-slate", mast, scale(mast, 1, 1, -1), move(box(0.32, 0.14, 0.7, 0.04, 2), 1.04, 0.27, 0)),
    part("plastic-ink", move(box(2.24, 0.2, 0.7, 0.02), 0, 0.12, 0)),
    part("plastic-lagoon", move(turn(box(0.012, 0.22, 0.44, 0.004), "z", 24), 1.055, 1.44, 0)),
  ];
}

function sphere(radius: number, sides = 12): Mesh {
  const steps = Math.max(5, Math.round(sides / 2));
  return lathe(Array.from({ length: steps + 1 }, (_, step): [number, number] => [Math.sin((step / steps) * Math.PI) * radius, radius - Math.cos((step / steps) * Math.PI) * radius]), { sides, crease: 80 });
}

function billiards() {
  const rails = join(
    [-1, 1].flatMap((side) => [-0.64, 0.64].map((x) => move(box(1.1, 0.07, 0.13, 0.02), x, 0.75, side * 0.685))),
    [-1.285, 1.285].map((x) => move(box(0.13, 0.07, 1.2, 0.02), x, 0.75, 0)),
  );
  const places: [number, number][] = [-1.24, 0, 1.24].flatMap((x) => [-0.645, 0.645].map((z): [number, number] => [x, z]));
  const pockets = places.map(([x, z]) => move(lathe([[0, 0], [0.055, 0], [0.075, 0.1], [0.06, 0.1], [0.05, 0.02], [0, 0.02]], { sides: 14 }), x, 0.7, z));
  const corners = places.map(([x, z]) => move(turn(box(0.13, 0.012, 0.13, 0.005), "y", x ? 45 : 0), x * 1.014, 0.808, z * 1.035));
  const diamond = lathe([[0, 0], [0.011, 0], [0, 0.002]], { sides: 4 });
  const kinds: Colour[] = ["straw", "petrol", "clay", "slate", "rose", "moss", "walnut", "ink", "amber", "lagoon"];
  const rack = repeat(10, (index) => {
    const row = Math.floor((Math.sqrt(8 * index + 1) - 1) / 2);
    return dyed(kinds[index]!, move(sphere(0.029, 10), 0.55 + row * 0.051, 0.782, (index - (row * (row + 1)) / 2 - row / 2) * 0.059));
  });
  const legs = [-1, 0, 1].flatMap((x) => [-1, 1].map((z) => move(lathe([[0, 0], [0.05, 0], [0.055, 0.05], [0.04, 0.1], [0.075, 0.5], [0, 0.5]], { sides: 12, round: 0.02 }), x * 1.12, 0, z * 0.52)));
  return [
    { ...part("fabric-moss", move(box(2.46, 0.03, 1.26, 0), 0, 0.75, 0)), material: "felt" },
    { ...part("wood-walnut", rails, move(box(2.5, 0.26, 1.3, 0.03), 0, 0.48, 0), legs), material: "rail" },
    { ...part("plastic-ink", pockets), material: "pocket" },
    { ...part("metal-straw", corners, [-1, 1].flatMap((side) => [-0.96, -0.64, -0.32, 0.32, 0.64, 0.96].map((x) => move(diamond, x, 0.818, side * 0.69))), [-1.29, 1.29].map((x) => move(diamond, x, 0.818, 0))), material: "brass" },
    // Whoever plays brings cue and white ball along.
    detail("decoration-balls", "ceramic-paper", rack),
  ];
}

function arcade() {
  // Seen from the side: a sloped screen under a hood, and a shelf for the hands.
  const outline: [number, number][] = [[-0.43, 0], [0.3, 0], [0.3, 0.86], [0.42, 0.94], [0.42, 1.02], [0.12, 1.12], [0.02, 1.5], [0.3, 1.62], [0.3, 1.8], [-0.43, 1.8]];
  // Two convex halves, as plates have to be convex.
  const lower = plate([outline[0]!, outline[1]!, outline[2]!, outline[3]!, outline[4]!, [-0.43, 1.16]], 0.05, 0.01);
  const upper = plate([[-0.43, 1.08], [0.12, 1.08], [0.02, 1.5], [0.02, 1.8], [-0.43, 1.8]], 0.05, 0.01);
  const hood = plate([[0, 1.5], [0.3, 1.62], [0.3, 1.8], [0, 1.8]], 0.05, 0.01);
  const side = turn(join(lower, upper, hood), "y", -90);
  const tilt = (mesh: Mesh) => move(turn(mesh, "x", -15), 0, 1.12, 0.1);
  const picture = join(
    dyed("petrol", move(box(0.6, 0.4, 0.01, 0), 0, 0, 0)),
    dyed("lagoon", move(box(0.6, 0.09, 0.01, 0), 0, 0, 0.002)),
    dyed("rose", repeat(8, (index) => move(box(0.046, 0.034, 0.01, 0), ((index % 4) - 1.5) * 0.11, 0.3 - Math.floor(index / 4) * 0.07, 0.003))),
    dyed("straw", move(box(0.08, 0.024, 0.01, 0), 0.07, 0.07, 0.003)),
    dyed("paper", move(box(0.02, 0.02, 0.01, 0), 0.1, 0.17, 0.003)),
  );
  const shelf = (mesh: Mesh) => move(turn(mesh, "x", 17), 0, 0.99, 0.27);
  const stick = join(dyed("slate", tube([[0, 0, 0], [0, 0.075, 0]], 0.008, { sides: 6 })), dyed("clay", move(sphere(0.025, 10), 0, 0.07, 0)));
  const buttons = repeat(6, (index) => dyed(index % 2 ? "straw" : "clay", move(lathe([[0, 0], [0.022, 0], [0.018, 0.016], [0, 0.018]], { sides: 12 }), 0.05 + (index % 3) * 0.07, 0.014, Math.floor(index / 3) * 0.065 - 0.04)));
  return [
    part("wood-petrol", pair(move(side, 0.375, 0, 0.01))),
    part("plastic-paper", move(box(0.71, 1.1, 0.68, 0.01), 0, 0, -0.06), move(box(0.71, 0.7, 0.38, 0), 0, 1.08, -0.23), shelf(box(0.71, 0.03, 0.32, 0.006))),
    part("plastic-clay", move(box(0.71, 0.04, 0.7, 0.01), 0, 1.765, -0.06), move(box(0.3, 0.3, 0.02, 0.01), 0, 0.3, 0.29)),
    part("light-paper", tilt(picture), move(dyed("straw", box(0.69, 0.14, 0.02, 0)), 0, 1.63, 0.3)),
    part("fabric-paper", shelf(move(stick, -0.17, 0.02, 0)), shelf(buttons), dyed("ink", move(box(0.05, 0.07, 0.01, 0), 0, 0.45, 0.302))),
  ];
}

const basketball = () => {
  const seam = (axis: "x" | "y" | "z") => turn(lathe([[0.1185, -0.003], [0.1205, 0], [0.1185, 0.003]], { sides: 28 }), axis, 90);
  return [part("plastic-clay", move(sphere(0.1195, 20), 0, 0, 0)), part("plastic-slate", move(join(seam("x"), seam("z"), seam("y")), 0, 0.1195, 0))];
};

function hoop() {
  const ring = lathe([[0.215, 0], [0.232, 0.009], [0.215, 0.018]], { sides: 26, crease: 90 });
  const net = repeat(12, (index) => {
    const [a, b] = [(index / 12) * 6.283, ((index + 1) / 12) * 6.283];
    const at = (angle: number, y: number, radius: number): Vec => [Math.cos(angle) * radius, y, Math.sin(angle) * radius];
    return join(tube([at(a, 0, 0.22), at(b, -0.18, 0.165), at(a, -0.38, 0.13)], 0.005, { sides: 3 }), tube([at(b, 0, 0.22), at(a, -0.18, 0.165), at(b, -0.38, 0.13)], 0.005, { sides: 3 }));
  });
  const stripe = (wide: number, tall: number, y: number) => join([0, tall - 0.035].map((up) => move(box(wide, 0.035, 0.008, 0), 0, y + up, 0)), pair(move(box(0.035, tall, 0.008, 0), wide / 2 - 0.0175, y, 0)));
  return [
    part("metal-slate", tube([[0, 0.1, -0.4], [0, 2.2, -0.4], [0, 2.6, -0.08]], 0.055, { round: 0.3 }), move(box(0.9, 0.16, 0.6, 0.05, 2), 0, 0, -0.3), tube([[0, 1.7, -0.4], [0, 2.72, -0.06]], 0.024, { sides: 6 })),
    part("plastic-paper", move(box(1.3, 0.85, 0.04, 0.012), 0, 2.2, 0)),
    part("plastic-clay", move(stripe(1.26, 0.81, 2.22), 0, 0, 0.02), move(stripe(0.5, 0.38, 2.34), 0, 0, 0.02), move(ring, 0, 2.34, 0.28), move(box(0.12, 0.03, 0.06, 0.006), 0, 2.33, 0.035)),
    part("fabric-paper", move(net, 0, 2.34, 0.28)),
  ];
}

const dumbbell = (size: number, colour: Colour): Mesh =>
  join(dyed("pewter", roll(0.014, 0.2, 8, 0)), pair(dyed(colour, move(roll(size, 0.075, 8, 0), 0.115, 0, 0))));

function dumbbellRack() {
  const levels: [number, number][] = [[0.28, 0.14], [0.54, 0.02], [0.8, -0.1]];
  const kinds: Colour[] = ["slate", "slate", "petrol", "petrol", "clay"];
  const weights = levels.flatMap(([y, z], row) => repeat(5, (index) => move(turn(dumbbell(0.062 - row * 0.007, kinds[4 - index]!), "y", 90), (index - 2) * 0.26, y + 0.068, z)));
  return [
    part("metal-slate", pair(join(tube([[0.71, 0, 0.25], [0.71, 0.22, 0.2], [0.71, 0.9, -0.18]], 0.028, { sides: 6, round: 0.06 }), tube([[0.71, 0.012, 0.26], [0.71, 0.012, -0.26]], 0.022, { sides: 6 }), tube([[0.71, 0.6, 0], [0.71, 0.01, -0.22]], 0.02, { sides: 6 })))),
    part("metal-stone", levels.flatMap(([y, z]) => [-0.06, 0.06].map((aside) => move(turn(box(1.42, 0.02, 0.05, 0.005), "x", 12), 0, y - aside * 0.2, z + aside)))),
    part("plastic-paper", weights),
  ];
}

function multiGym() {
  const frame = (...way: Vec[]) => tube(way, 0.032, { sides: 6, round: 0.05 });
  const stack = repeat(11, (index) => move(box(0.3, 0.056, 0.16, 0.005), 0, 0.12 + index * 0.062, -0.62));
  const handle = tube([[-0.42, 2.02, 0.42], [-0.3, 2.04, 0.4], [0.3, 2.04, 0.4], [0.42, 2.02, 0.42]], 0.017, { sides: 6, round: 0.05 });
  const press = tube([[0.2, 1.1, -0.3], [0.4, 1.12, 0.06], [0.4, 1.12, 0.36]], 0.02, { sides: 6, round: 0.08 });
  return [
    part("metal-paper", pair(frame([0.3, 0.03, -0.75], [0.3, 2.06, -0.72], [0.06, 2.06, 0.4])), frame([0, 0.04, -0.8], [0, 0.04, 0.85]), frame([-0.7, 0.04, -0.72], [0.7, 0.04, -0.72]), frame([-0.45, 0.04, 0.85], [0.45, 0.04, 0.85]), frame([0, 0.04, -0.18], [0, 1.35, -0.24])),
    part("metal-slate", stack, handle, pair(press), pair(tube([[0.1, 0.1, -0.62], [0.1, 1.95, -0.62]], 0.009, { sides: 5 })), tube([[0, 0.75, -0.62], [0, 2, -0.6]], 0.006, { sides: 4 }), tube([[0, 2.03, 0.38], [0, 2.08, 0.3]], 0.006, { sides: 4 })),
    part("fabric-petrol", move(cushion(0.36, 0.09, 0.46, 0.012, 0.03), 0, 0.46, 0.08), move(turn(cushion(0.34, 0.7, 0.08, 0.012, 0.03), "x", -4), 0, 0.62, -0.17)),
    part("plastic-clay", pair(join([0.34, 0.5].map((y) => move(roll(0.05, 0.2, 12, 0.016), 0.14, y, 0.42 + (0.5 - y) * 0.4)))), pair(move(roll(0.03, 0.1, 10), 0.4, 2.025, 0.42))),
    part("metal-slate", frame([0, 0.45, 0.2], [0, 0.44, 0.4], [0, 0.2, 0.5]), frame([0, 0.05, 0.1], [0, 0.46, 0.1])),
  ];
}

function strengthBench() {
  const uprights = pair(join(tube([[0.3, 0, -0.72], [0.3, 1.2, -0.62]], 0.027, { sides: 6 }), tube([[0.3, 0.02, -0.78], [0.3, 0.02, -0.4]], 0.024, { sides: 6 }), move(box(0.03, 0.07, 0.09, 0.008), 0.3, 1.15, -0.6)));
  return [
    part("metal-slate", uprights, tube([[-0.3, 0.42, -0.68], [0.3, 0.42, -0.68]], 0.024, { sides: 6 }), tube([[0, 0.4, -0.68], [0, 0.4, 0.7]], 0.03, { sides: 6 }), tube([[0, 0.4, 0.62], [0, 0.03, 0.74]], 0.028, { sides: 6 }), tube([[-0.24, 0.024, 0.75], [0.24, 0.024, 0.75]], 0.024, { sides: 6 })),
    part("fabric-petrol", move(cushion(0.29, 0.08, 0.78, 0.01, 0.03), 0, 0.42, 0.3), move(turn(cushion(0.29, 0.08, 0.52, 0.01, 0.03), "x", 14), 0, 0.49, -0.35)),
    part("fabric-clay", move(box(0.296, 0.085, 0.05, 0.02), 0, 0.419, 0.1)),
  ];
}

function tableTennis() {
  const net = join(move(box(1.62, 0.012, 0.008, 0), 0, 0.905, 0), repeat(25, (index) => move(box(0.004, 0.14, 0.004, 0), (index - 12) * 0.065, 0.765, 0)), [0.8, 0.84, 0.87].map((y) => move(box(1.62, 0.004, 0.004, 0), 0, y, 0)));
  const bat = (colour: Colour) => join(dyed(colour, scale(lathe([[0, 0], [0.08, 0], [0.08, 0.014], [0, 0.014]], { sides: 18 }), 1, 1, 1.08)), dyed("birch", move(box(0.026, 0.02, 0.1, 0.006), 0, -0.002, 0.12)));
  return [
    part("wood-petrol", [-0.688, 0.688].map((x) => move(box(1.362, 0.03, 1.52, 0.006), x, 0.73, 0))),
    part("paper-paper", [-0.75, 0, 0.75].map((z) => move(box(2.74, 0.002, z ? 0.022 : 0.006, 0), 0, 0.7595, z)), pair(move(box(0.022, 0.002, 1.52, 0), 1.358, 0.7595, 0))),
    part("metal-slate", pair(join([-0.5, 0.5].map((z) => join(peg([0.95, 0.73, z], [0.95, 0.05, z], 0.026, 6), move(roll(0.035, 0.03, 10), 0.95, 0.035, z))), tube([[0.95, 0.4, -0.5], [0.95, 0.4, 0.5]], 0.018, { sides: 6 }))), [-0.775, 0.775].map((z) => move(box(0.03, 0.16, 0.02, 0.004), 0, 0.755, z * 0.975))),
    part("fabric-paper", turn(scale(net, 0.93, 1, 1), "y", 90)),
    detail("decoration-bats", "fabric-paper", move(turn(bat("clay"), "y", 35), -0.95, 0.761, 0.3), move(turn(bat("ink"), "y", -120), 0.9, 0.761, -0.35), dyed("straw", move(sphere(0.02, 8), -0.7, 0.76, 0.1))),
  ];
}

export const models = {
  "furniture/treadmill": treadmill,
  "furniture/billiards-table": billiards,
  "furniture/reference/arcade-cabinet": arcade,
  "furniture/reference/basketball": basketball,
  "furniture/reference/basketball-hoop": hoop,
  "furniture/reference/dumbbell-rack": dumbbellRack,
  "furniture/reference/multi-gym-machine": multiGym,
  "furniture/reference/strength-bench": strengthBench,
  "furniture/reference/table-tennis": tableTennis,
};
