import { join, move, pair, repeat, turn, type Mesh } from "../kit/mesh.ts";
import { box, lathe, tube } from "../kit/shapes.ts";
import { detail, dyed, part } from "../kit/thing.ts";
import { dice } from "../kit/vector.ts";
import type { Colour } from "../palette.ts";
import { disc, front, grip, mug, peg } from "./pieces.ts";

function coffeeCounter() {
  const doors = [-1.5, -0.5, 0.5, 1.5].map((place) => place * 0.445);
  const spouts = [-0.09, 0.09].map((x) => move(lathe([[0, 0], [0.03, 0], [0.03, 0.045], [0, 0.045]], { sides: 12 }), x, 0.225, 0.2));
  const machine = join(
    dyed("paper", move(box(0.46, 0.36, 0.4, 0.04, 3), 0, 0.04, -0.02)),
    dyed("slate", box(0.48, 0.05, 0.5, 0.015), move(box(0.4, 0.16, 0.02, 0.008), 0, 0.1, 0.185)),
    dyed("pewter", spouts, move(box(0.42, 0.02, 0.34, 0.008), 0, 0.4, -0.02)),
    dyed("walnut", [-0.09, 0.09].map((x) => tube([[x, 0.235, 0.22], [x, 0.22, 0.35]], 0.011, { sides: 6 }))),
    repeat(5, (index) => move(mug(index % 2 ? "mist" : "paper"), (index - 2) * 0.086, 0.42, -0.02)),
  );
  const lid = move(lathe([[0, 0], [0.055, 0], [0.055, 0.025], [0, 0.03]], { sides: 14 }), 0, 0.14, 0);
  const jar = lathe([[0, 0], [0.06, 0], [0.065, 0.14], [0, 0.14]], { sides: 16, round: 0.015 });
  const jars = (["clay", "sage"] as const).map((colour, index) => move(join(dyed(colour, jar), dyed("birch", lid)), 0.22 + index * 0.16, 0.875, -0.2));
  return [
    part("plastic-lagoon", move(box(1.79, 0.74, 0.66, 0.01), 0, 0.09, 0), doors.map((x) => front(x, 0.12, 0.345, 0.435, 0.68))),
    part("wood-birch", move(box(1.85, 0.045, 0.76, 0.016, 2), 0, 0.83, 0)),
    part("metal-slate", box(1.7, 0.1, 0.58, 0.005), doors.map((x) => grip(x, 0.72, 0.362))),
    detail("decoration-counter", "ceramic-paper", move(machine, -0.42, 0.875, -0.06), jars, move(mug("petrol"), 0.55, 0.875, 0.12)),
  ];
}

const baseCabinet = () => [
  part("plastic-lagoon", move(box(1.18, 0.76, 0.56, 0.008), 0, 0.1, -0.01), front(-0.29, 0.12, 0.28, 0.57, 0.72), [0.12, 0.37, 0.62].map((y, index) => front(0.29, y, 0.28, 0.57, index === 2 ? 0.22 : 0.235))),
  part("wood-birch", move(box(1.2, 0.04, 0.6, 0.014, 2), 0, 0.86, 0)),
  part("metal-slate", move(box(1.12, 0.1, 0.5, 0), 0, 0, -0.02), grip(-0.29, 0.77, 0.294, 0.14), [0.3, 0.55, 0.78].map((y) => grip(0.29, y, 0.294, 0.14))),
];

const wallCabinet = () => [
  part("plastic-lagoon", move(box(1.2, 0.7, 0.33, 0.01), 0, 0, -0.015), [-0.39, 0.39].map((x) => front(x, 0.015, 0.16, 0.385, 0.67))),
  part("glass-mist", front(0, 0.015, 0.155, 0.36, 0.67)),
  part("wood-birch", pair(move(box(0.026, 0.67, 0.026, 0.005), 0.175, 0.015, 0.163)), [0.015, 0.33, 0.66].map((y) => move(box(0.36, 0.026, 0.026, 0.005), 0, y, 0.163))),
  part("metal-slate", pair(grip(0.3, 0.05, 0.172, 0.1))),
];

function fridge() {
  const handles = [[0.2, 0.6], [1.28, 0.32]].map(([y, long]) => tube([[-0.3, y!, 0.33], [-0.3, y!, 0.37], [-0.3, y! + long!, 0.37], [-0.3, y! + long!, 0.33]], 0.013, { sides: 6, round: 0.02 }));
  const notes = join(dyed("straw", turn(box(0.1, 0.1, 0.003, 0), "z", 6)), dyed("rose", move(turn(box(0.13, 0.16, 0.003, 0), "z", -4), 0.15, 0.05, 0)), dyed("petrol", move(disc(0.014, 0.012, 10), 0.15, 0.19, 0)));
  return [
    part("plastic-mist", move(box(0.8, 1.81, 0.64, 0.045, 3), 0, 0.04, -0.035), move(box(0.79, 1.08, 0.06, 0.026, 2), 0, 0.08, 0.3), move(box(0.79, 0.63, 0.06, 0.026, 2), 0, 1.18, 0.3)),
    part("metal-pewter", handles, move(box(0.7, 0.05, 0.56, 0), 0, 0, -0.04)),
    part("paper-paper", move(notes, 0.1, 1.4, 0.332)),
  ];
}

function sinkCounter() {
  // The worktop runs around the basin, which lies in it.
  const [wide, deep] = [1.6, 0.62];
  const top = join(move(box(0.86, 0.04, deep, 0.01), -0.37, 0.86, 0), move(box(0.1, 0.04, deep, 0.01), 0.75, 0.86, 0), [-0.255, 0.265].map((z) => move(box(0.66, 0.04, z < 0 ? 0.11 : 0.09, 0.008), 0.385, 0.86, z)));
  const basin = join(move(box(0.66, 0.012, 0.44, 0), 0.385, 0.72, 0), [-0.21, 0.225].map((z) => move(box(0.66, 0.17, 0.012, 0), 0.385, 0.72, z)), [0.06, 0.705].map((x) => move(box(0.012, 0.17, 0.44, 0), x, 0.72, 0)));
  const tap = join(tube([[0.385, 0.9, -0.25], [0.385, 1.08, -0.25], [0.385, 1.08, -0.05], [0.385, 1.02, -0.04]], 0.014, { sides: 8, round: 0.07 }), move(lathe([[0, 0], [0.026, 0], [0.024, 0.04], [0, 0.04]], { sides: 12 }), 0.385, 0.9, -0.25), tube([[0.4, 0.95, -0.25], [0.47, 0.97, -0.25]], 0.008, { sides: 6 }));
  const plates = repeat(5, (index) => dyed(index % 2 ? "mist" : "paper", move(turn(turn(lathe([[0, 0], [0.08, 0], [0.115, 0.016], [0.105, 0.018], [0, 0.006]], { sides: 18 }), "z", 80), "y", 0), -0.3 + index * 0.045, 1.01, 0)));
  const rack = join(repeat(7, (index) => tube([[-0.33 + index * 0.045, 0.905, -0.1], [-0.33 + index * 0.045, 0.905, 0.1]], 0.004, { sides: 4 })), pair(move(box(0.005, 0.04, 0.22, 0), 0, 0.9, 0)));
  const board = join(dyed("honey", turn(box(0.24, 0.36, 0.018, 0.008), "x", -12)), dyed("leaf", move(lathe([[0, 0], [0.04, 0.02], [0.045, 0.06], [0, 0.09]], { sides: 10, crease: 60 }), 0.2, 0, 0.08)));
  return [
    part("plastic-lagoon", move(box(wide - 0.04, 0.6, 0.55, 0.008), 0, 0.1, -0.015), move(box(wide - 0.04, 0.17, 0.02, 0), 0, 0.69, 0.25), pair(move(box(0.02, 0.17, 0.55, 0), 0.77, 0.69, -0.015)), [-0.585, -0.195, 0.195, 0.585].map((x) => front(x, 0.12, 0.272, 0.38, 0.72))),
    part("wood-birch", top),
    part("metal-slate", move(box(1.5, 0.1, 0.48, 0), 0, 0, -0.02), [-0.585, -0.195, 0.195, 0.585].map((x) => grip(x, 0.77, 0.286, 0.12))),
    part("metal-pewter", basin, tap),
    detail("decoration-sink", "ceramic-paper", dyed("pewter", rack), plates, move(board, -0.64, 0.9, -0.19), move(mug("clay"), -0.06, 0.9, 0.16)),
  ];
}

function beverageRack() {
  const random = dice(5);
  const kinds: Colour[] = ["clay", "lagoon", "leaf", "straw", "rose", "paper", "petrol"];
  const bottle = lathe([[0, 0], [0.032, 0], [0.033, 0.12], [0.013, 0.17], [0.013, 0.2], [0, 0.2]], { sides: 9 });
  const can = lathe([[0, 0], [0.03, 0.004], [0.03, 0.12], [0.024, 0.126], [0, 0.126]], { sides: 9 });
  const levels = [0.3, 0.66, 1.02, 1.36];
  const drinks = levels.map((level, row) => repeat(12, (slot) => dyed(kinds[(row * 2 + Math.floor(slot / 3)) % 7]!, move(row % 2 ? can : bottle, (slot - 5.5) * 0.078, level + 0.025, 0.1 + random() * 0.01))));
  return [
    part("metal-petrol", pair(move(box(0.05, 1.8, 0.5, 0.016), 0.525, 0, 0)), move(box(1.04, 0.18, 0.5, 0.014), 0, 1.62, 0), move(box(1.04, 0.26, 0.5, 0.014), 0, 0, 0), move(box(1.02, 1.4, 0.02, 0), 0, 0.24, -0.23)),
    part("metal-paper", levels.slice(1).map((level) => move(box(1.02, 0.02, 0.42, 0.004), 0, level, 0)), levels.map((level) => move(box(1.02, 0.035, 0.01, 0), 0, level + 0.02, 0.2))),
    part("light-paper", move(box(0.9, 0.09, 0.012, 0.004), 0, 1.665, 0.25), move(box(0.96, 0.014, 0.03, 0), 0, 1.6, 0.2)),
    part("glass-paper", drinks),
  ];
}

const stool = () => [
  part("wood-honey", move(lathe([[0, 0], [0.19, 0], [0.21, 0.022], [0.19, 0.044], [0.1, 0.036], [0, 0.034]], { sides: 24, crease: 60 }), 0, 0.716, 0)),
  part("metal-slate", repeat(4, (index) => turn(peg([0.1, 0.72, 0], [0.2, 0, 0], 0.016), "y", index * 90 + 45)), move(turn(lathe([[0.152, 0], [0.166, 0], [0.166, 0.014], [0.152, 0.014]], { sides: 24 }), "y", 0), 0, 0.26, 0)),
];

function table(wide: number, deep: number, spread = 0.06) {
  const legs = pair(join([-1, 1].map((side) => peg([wide / 2 - 0.2, 0.72, side * (deep / 2 - 0.16)], [wide / 2 - 0.2 + spread, 0, side * (deep / 2 - 0.16 + spread)], 0.034))));
  return { top: move(box(wide, 0.036, deep, 0.016, 2), 0, 0.724, 0), legs };
}

function diningChairs() {
  const { top, legs } = table(1.7, 0.95);
  const chair = {
    seat: move(box(0.44, 0.05, 0.42, 0.022, 2), 0, 0.412, 0),
    body: join(pair(join(peg([0.17, 0.42, 0.16], [0.2, 0, 0.2], 0.019, 5), peg([0.17, 0.42, -0.16], [0.2, 0, -0.2], 0.019, 5), tube([[0.18, 0.42, 0.18], [0.17, 1, 0.26]], 0.014, { sides: 5 }))), [0.72, 0.84, 0.95].map((y) => move(box(0.36, 0.05, 0.018, 0), 0, y, 0.205 + (y - 0.6) * 0.135))),
  };
  const seats = [[-0.4, 0.82, 0], [0.4, 0.82, 0], [0.4, -0.82, 180], [-0.4, -0.82, 180], [1.15, 0, 90], [-1.15, 0, -90]] as const;
  const around = (mesh: Mesh) => seats.map(([x, z, turned]) => move(turn(mesh, "y", turned), x, 0, z));
  return [
    part("wood-honey", top, legs),
    part("wood-walnut", around(chair.body)),
    part("fabric-sage", around(chair.seat)),
  ];
}

function diningBenches() {
  const { top, legs } = table(1.8, 0.8, 0.05);
  const bench = join(move(box(1.6, 0.04, 0.34, 0.014, 2), 0, 0.42, 0), pair(join([-0.1, 0.1].map((z) => peg([0.66, 0.42, z], [0.7, 0, z * 1.4], 0.024)))));
  return [
    part("wood-birch", top, [-0.88, 0.88].map((z) => move(bench, 0, 0, z))),
    part("wood-walnut", legs),
  ];
}

const trashBin = () => [
  part("metal-pewter", lathe([[0, 0.01], [0.185, 0.01], [0.2, 0.52], [0, 0.52]], { sides: 28, round: 0.012 })),
  part("plastic-slate", lathe([[0, 0], [0.18, 0], [0.18, 0.014], [0, 0.014]], { sides: 28 }), move(lathe([[0, 0], [0.202, 0], [0.2, 0.03], [0.15, 0.08], [0.03, 0.1], [0, 0.1]], { sides: 28, crease: 60 }), 0, 0.52, 0), move(box(0.12, 0.016, 0.07, 0.006), 0, 0.012, 0.18)),
];

export const models = {
  "furniture/coffee-counter": coffeeCounter,
  "furniture/kitchen-base-cabinet": baseCabinet,
  "furniture/kitchen-wall-cabinet": wallCabinet,
  "furniture/kitchen-fridge": fridge,
  "furniture/reference/kitchen-sink-counter": sinkCounter,
  "furniture/reference/beverage-rack": beverageRack,
  "furniture/reference/high-stool": stool,
  "furniture/dining-table-chair-set": diningChairs,
  "furniture/reference/dining-table-bench-set": diningBenches,
  "furniture/reference/trash-bin": trashBin,
};
