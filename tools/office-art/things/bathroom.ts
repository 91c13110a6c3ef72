import { ball, below, carve, cast, melt, slab, within } from "../kit/clay.ts";
import { join, move, pair, turn } from "../kit/mesh.ts";
import { box, lathe, tube } from "../kit/shapes.ts";
import { dyed, part } from "../kit/thing.ts";
import { disc, front, grip, roll } from "./pieces.ts";

function sink() {
  const form = carve(0.02, melt(0.04, slab([0, 0.72, 0.01], [0.74, 0.17, 0.46], 0.06), slab([0, 0.76, -0.19], [0.74, 0.12, 0.1], 0.03)), ball([0, 0.84, 0.06], [0.27, 0.13, 0.17]));
  const basin = cast(form, [-0.42, 0.6, -0.28], [0.42, 0.86, 0.28], 0.026, 900);
  const tap = join(tube([[0, 0.8, -0.18], [0, 0.86, -0.18], [0, 0.85, -0.05]], 0.016, { sides: 8, round: 0.04 }), move(lathe([[0, 0], [0.014, 0], [0.02, 0.026], [0, 0.03]], { sides: 10 }), 0, 0.84, -0.18));
  const soap = join(dyed("petrol", lathe([[0, 0], [0.028, 0], [0.028, 0.06], [0.01, 0.075], [0, 0.08]], { sides: 12 })));
  return [
    part("ceramic-paper", basin),
    part("wood-honey", move(box(0.76, 0.5, 0.42, 0.01), 0, 0.14, -0.02), front(-0.19, 0.16, 0.195, 0.37, 0.46), front(0.19, 0.16, 0.195, 0.37, 0.46)),
    part("metal-slate", pair(join([-0.18, 0.14].map((z) => move(box(0.03, 0.15, 0.03, 0.006), 0.34, 0, z)))), pair(grip(0.05, 0.56, 0.21, 0.05))),
    part("metal-pewter", tap),
    part("fabric-paper", move(soap, 0.27, 0.815, -0.18)),
  ];
}

function toilet() {
  const bowl = carve(
    0.01,
    melt(0.05, ball([0, 0.3, 0.1], [0.2, 0.17, 0.26]), slab([0, 0.13, 0.02], [0.24, 0.26, 0.4], 0.07), slab([0, 0.34, -0.22], [0.3, 0.16, 0.2], 0.05)),
    ball([0, 0.5, 0.13], [0.14, 0.17, 0.19]), below(0.004), (at) => at[1] * -1 + 0.415,
  );
  const seat = carve(0.006, within(0.006, ball([0, 0.43, 0.1], [0.205, 0.3, 0.27]), slab([0, 0.437, 0.1], [0.6, 0.04, 0.6], 0.012)), ball([0, 0.43, 0.13], [0.12, 0.3, 0.17]));
  return [
    part("ceramic-paper", cast(bowl, [-0.26, -0.01, -0.36], [0.26, 0.5, 0.42], 0.028, 900), move(box(0.5, 0.34, 0.19, 0.035, 2), 0, 0.42, -0.295), move(box(0.54, 0.035, 0.22, 0.014, 2), 0, 0.76, -0.29)),
    part("wood-birch", cast(seat, [-0.26, 0.39, -0.2], [0.26, 0.48, 0.42], 0.016, 420)),
    part("metal-pewter", move(lathe([[0, 0], [0.026, 0], [0.022, 0.012], [0, 0.014]], { sides: 14 }), 0, 0.79, -0.29), pair(move(roll(0.013, 0.05, 8), 0.08, 0.455, -0.165))),
  ];
}

const mirror = () => [
  part("wood-honey", move(turn(lathe([[0.405, 0], [0.45, 0], [0.45, 0.045], [0.42, 0.06], [0.405, 0.05]], { sides: 44 }), "x", 90), 0, 0.45, -0.03)),
  part("glass-mist", move(disc(0.415, 0.03, 44), 0, 0.45, -0.03)),
];

const toiletPaper = () => [
  part("paper-paper", move(roll(0.062, 0.11, 22), 0, 0.075, 0.01), move(box(0.108, 0.09, 0.004, 0), 0, 0.005, 0.07)),
  part("metal-slate", move(box(0.18, 0.05, 0.014, 0.005), 0, 0.11, -0.06), pair(tube([[0.08, 0.13, -0.06], [0.08, 0.13, 0.01], [0.08, 0.075, 0.01], [0.05, 0.075, 0.01]], 0.007, { sides: 6, round: 0.02 }))),
  part("paper-honey", move(roll(0.02, 0.114, 12), 0, 0.075, 0.01)),
];

export const models = {
  "furniture/bathroom-sink": sink,
  "furniture/bathroom-toilet": toilet,
  "furniture/bathroom-mirror": mirror,
  "furniture/bathroom-toilet-paper": toiletPaper,
};
