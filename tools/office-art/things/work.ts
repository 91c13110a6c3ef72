import { join, move, pair, repeat, scale, turn, type Mesh } from "../kit/mesh.ts";
import { box, cushion, lathe, plate, tube } from "../kit/shapes.ts";
import { detail, dyed, part } from "../kit/thing.ts";
import { mix, type Vec } from "../kit/vector.ts";
import { backrest, disc, front, grip, mug, peg, pot, sprout, swivelBase } from "./pieces.ts";

const paperwork = () =>
  join(
    dyed("paper", turn(box(0.21, 0.006, 0.297, 0.002), "y", 8)),
    dyed("linen", move(turn(box(0.21, 0.005, 0.297, 0.002), "y", -5), 0.01, 0.006, 0.01)),
    dyed("clay", move(turn(box(0.15, 0.014, 0.21, 0.004), "y", 14), 0.02, 0.011, 0)),
    dyed("ink", move(turn(tube([[0, 0, 0], [0.14, 0, 0]], 0.004, { sides: 5 }), "y", 60), -0.02, 0.03, 0.05)),
  );

function workstationDesk() {
  const foot = join(
    tube([[1.18, 0.03, -0.42], [1.18, 0.7, -0.36], [1.18, 0.7, 0.36], [1.18, 0.03, 0.42]], 0.024, { round: 0.09 }),
    [-0.42, 0.42].map((z) => move(lathe([[0, 0], [0.03, 0], [0.03, 0.02], [0, 0.02]], { sides: 10 }), 1.18, 0, z)),
  );
  const drawers = repeat(3, (level) => front(0.93, 0.125 + level * 0.175, 0.335, 0.4, 0.165));
  const onTop = [move(turn(mug("clay"), "y", -50), 0.62, 0.76, 0.22), move(paperwork(), -0.86, 0.76, 0.16), move(pot(), 1.08, 0.76, -0.32)];
  return [
    part("wood-birch", move(box(2.55, 0.034, 1.05, 0.017, 2), 0, 0.726, 0)),
    part("plastic-lagoon", move(box(2.53, 0.018, 1.03, 0.008), 0, 0.708, 0), pair(foot), move(box(1.6, 0.3, 0.018, 0.008), 0, 0.37, -0.4)),
    part("plastic-paper", move(box(0.42, 0.57, 0.64, 0.015), 0.93, 0.105, 0), drawers),
    part("metal-slate", repeat(3, (level) => grip(0.93, 0.235 + level * 0.175, 0.352, 0.12)), move(box(0.34, 0.105, 0.5, 0.01), 0.93, 0, 0)),
    detail("decoration-desk", "ceramic-paper", onTop),
    detail("decoration-desk", "green-paper", move(sprout(), 1.08, 0.835, -0.32)),
  ];
}

function straightDesk() {
  const frame = tube([[1.12, 0, -0.44], [1.12, 0.7, -0.44], [1.12, 0.7, 0.44], [1.12, 0, 0.44]], 0.022, { round: 0.04, sides: 6 });
  return [
    part("wood-honey", move(box(2.4, 0.036, 1, 0.014), 0, 0.724, 0)),
    part("plastic-paper", pair(frame), move(box(2.2, 0.03, 0.05, 0.01), 0, 0.69, -0.42), move(box(2.1, 0.24, 0.016, 0.006), 0, 0.44, -0.44)),
    // A shallow drawer, half open.
    part("wood-birch", move(box(0.62, 0.08, 0.5, 0.01), -0.7, 0.63, 0.18)),
    part("metal-slate", grip(-0.7, 0.665, 0.44, 0.12)),
  ];
}

/** A box of cardboard with its flaps and a strip of tape. */
const carton = (wide: number, tall: number, deep: number): { board: Mesh; tape: Mesh } => ({
  board: join(box(wide, tall, deep, 0.006), pair(move(turn(box(wide * 0.46, 0.006, deep * 0.96, 0), "z", 1.2), wide * 0.245, tall, 0))),
  tape: join(move(box(0.055, 0.004, deep + 0.008, 0), 0, tall + 0.004, 0), move(box(0.055, tall * 0.3, deep + 0.01, 0), 0, tall * 0.7, 0)),
});

function cardboardDesk() {
  const stacks = [-0.78, 0.78].flatMap((x, side) =>
    [0, 1].map((level) => {
      const { board, tape } = carton(0.6 - level * 0.06, 0.36, 0.82 - level * 0.08);
      const place = (mesh: Mesh) => move(turn(mesh, "y", (side ? 4 : -3) * (level ? 1 : -0.5)), x, level * 0.362, 0);
      return { board: place(board), tape: place(tape) };
    }),
  );
  const top = move(box(2.2, 0.03, 1, 0.008), 0, 0.73, 0);
  const waves = repeat(2, (side) => move(box(2.19, 0.012, 0.004, 0), 0, 0.739, side ? 0.5 : -0.5));
  return [
    part("paper-honey", stacks.map(({ board }) => board), top),
    part("paper-straw", stacks.map(({ tape }) => tape)),
    part("paper-walnut", waves),
  ];
}

const armrest = () =>
  join(
    tube([[0.24, 0.42, 0.05], [0.285, 0.44, 0.05], [0.285, 0.64, 0.03]], 0.013, { sides: 6, round: 0.03 }),
    move(box(0.05, 0.026, 0.24, 0.012, 2), 0.285, 0.64, 0),
  );

const officeChair = () => [
  part("fabric-petrol", move(cushion(0.49, 0.085, 0.47, 0.012, 0.035), 0, 0.385, -0.01), move(backrest(0.44, 0.46), 0, 0.55, 0.2)),
  part("metal-slate", swivelBase(0.46), pair(armrest())),
  part("metal-slate", tube([[0, 0.38, 0.1], [0, 0.38, 0.25], [0, 0.64, 0.262]], 0.018, { sides: 6, round: 0.06 })),
];

function straightChair() {
  const leg = join(peg([0.2, 0.42, 0.2], [0.26, 0, 0.27], 0.02), peg([0.2, 0.42, -0.18], [0.26, 0, -0.27], 0.02));
  const shell = move(backrest(0.44, 0.4, 0.035, 0.8), 0, 0.6, 0.17);
  const stays = pair(tube([[0.15, 0.43, 0.2], [0.15, 0.66, 0.235]], 0.012, { sides: 6 }));
  return [
    part("plastic-clay", move(cushion(0.48, 0.05, 0.46, 0.006, 0.022), 0, 0.41, -0.01), shell),
    part("wood-birch", pair(leg)),
    part("metal-slate", stays),
  ];
}

function cardboardChair() {
  const { board, tape } = carton(0.6, 0.425, 0.6);
  const back = move(turn(plate([[-0.22, 0], [0.22, 0], [0.2, 0.5], [0.16, 0.56], [-0.16, 0.56], [-0.2, 0.5]], 0.02, 0.004), "x", 5), 0, 0.43, 0.245);
  return [
    part("paper-honey", board, back),
    part("paper-straw", tape, move(turn(box(0.3, 0.05, 0.024, 0), "x", 5), 0, 0.72, 0.272)),
    part("fabric-sage", move(cushion(0.46, 0.06, 0.44, 0.01, 0.02), 0, 0.425, -0.04)),
  ];
}

function gamingChair() {
  // High wings at the shoulders and a small pillow for the neck.
  const back = plate([[-0.2, 0], [0.2, 0], [0.27, 0.4], [0.25, 0.62], [0.15, 0.72], [0.13, 0.8], [-0.13, 0.8], [-0.15, 0.72], [-0.25, 0.62], [-0.27, 0.4]], 0.09, 0.026);
  const lean = (mesh: Mesh, y: number, z: number) => move(turn(mesh, "x", 9), 0, y, z);
  const stripe = plate([[-0.08, 0], [0.08, 0], [0.1, 0.66], [-0.1, 0.66]], 0.115, 0.012);
  return [
    part("fabric-slate", move(cushion(0.54, 0.11, 0.52, 0.014, 0.04), 0, 0.36, -0.02), lean(back, 0.46, 0.2)),
    part("fabric-lagoon", lean(stripe, 0.5, 0.2), pair(move(cushion(0.09, 0.075, 0.5, 0.01, 0.03), 0.25, 0.4, -0.02))),
    part("fabric-paper", lean(cushion(0.24, 0.1, 0.07, 0.014, 0.03), 1.06, 0.225)),
    part("metal-slate", swivelBase(0.44), pair(armrest())),
  ];
}

function bin(colour: "plastic-pewter" | "plastic-clay", ring: "metal-slate" | "wood-birch") {
  const body = lathe([[0, 0.005], [0.1, 0.005], [0.112, 0.015], [0.145, 0.4], [0.138, 0.4], [0.106, 0.03], [0, 0.03]], { sides: 22 });
  const paper = [0, 1, 2].map((index) => move(scale(lathe([[0, -1], [0.8, -0.6], [1, 0.1], [0.6, 0.8], [0, 1]], { sides: 7, crease: 10 }), 0.055), Math.cos(index * 2.1) * 0.05, 0.35 + index * 0.012, Math.sin(index * 2.1) * 0.05));
  const rim = lathe([[0.138, 0], [0.15, 0], [0.15, 0.02], [0.138, 0.02]], { sides: 22 });
  return () => [part(colour, body), part(ring, move(rim, 0, 0.4, 0)), part("paper-paper", paper)];
}

function meetingChair() {
  const rod = (...way: Vec[]) => tube(way, (share) => mix(0.017, 0.012, share), { sides: 6 });
  const side = join(rod([0.18, 0.43, 0.17], [0.23, 0, 0.24]), rod([0.18, 0.43, -0.17], [0.23, 0, -0.24]), rod([0.2, 0.42, 0.2], [0.21, 0.8, 0.27]));
  const back = move(turn(cushion(0.46, 0.34, 0.05, 0.006, 0.024), "x", 8), 0, 0.62, 0.23);
  const seat = move(cushion(0.5, 0.07, 0.48, 0.01, 0.03), 0, 0.4, 0);
  return [part("fabric-sage", seat, back), part("metal-frame-slate", pair(side))];
}

function gamingWorkstation() {
  const legs = pair(join([-1, 1].map((side) => tube([[0.62, 0.71, side * 0.12], [0.98, 0, side * 0.42]], 0.028, { sides: 6 }))));
  const top = plate([[-1.1, -0.36], [-0.72, -0.5], [0.72, -0.5], [1.1, -0.36], [1.1, 0.5], [0.5, 0.5], [0.4, 0.42], [-0.4, 0.42], [-0.5, 0.5], [-1.1, 0.5]], 0.04, 0.01);
  const screen = (x: number, turned: number, wide: number) => {
    const place = (mesh: Mesh) => move(turn(mesh, "y", turned), x, 0, -0.2 + Math.abs(turned) * 0.004);
    return {
      body: place(join(move(box(wide, 0.44, 0.03, 0.012), 0, 0.89, 0), tube([[0, 0.76, -0.05], [0, 1.1, -0.04]], 0.02, { sides: 6 }), move(box(0.26, 0.014, 0.2, 0.006), 0, 0.76, -0.03))),
      picture: place(join(
        dyed("petrol", move(box(wide - 0.04, 0.4, 0.004, 0), 0, 0.91, 0.016)),
        dyed("lagoon", move(box(wide - 0.04, 0.15, 0.004, 0), 0, 0.91, 0.018)),
        dyed("rose", move(disc(0.05), wide * 0.18, 1.19, 0.016)),
        dyed("paper", repeat(3, (index) => move(box(0.05, 0.05, 0.004, 0), -wide * 0.2 + index * 0.09, 1.08, 0.02))),
      )),
    };
  };
  const screens = [screen(-0.42, 12, 0.76), screen(0.42, -12, 0.76)];
  const tower = move(box(0.2, 0.42, 0.44, 0.02), 0.97, 0.76, -0.1);
  const fans = [0.88, 1.05].map((y) => move(disc(0.066, 0.012), 0.97, y, 0.125));
  const keys = repeat(40, (key) => move(box(0.032, 0.012, 0.032, 0), ((key % 10) - 4.5) * 0.038, 0.778, 0.17 + Math.floor(key / 10) * 0.038));
  const pad = join(move(box(0.06, 0.03, 0.06, 0.012), 0, 0, 0), pair(move(scale(lathe([[0, 0], [1, 0.2], [1, 0.8], [0, 1]], { sides: 10, crease: 60 }), 0.028, 0.034, 0.044), 0.05, 0, 0.01)));
  return [
    part("plastic-slate", move(turn(top, "x", 90), 0, 0.74, 0)),
    part("metal-slate", legs, screens.map(({ body }) => body)),
    part("plastic-ink", tower, move(box(0.42, 0.016, 0.19, 0.006), 0, 0.76, 0.23)),
    part("light-mist", fans, move(box(1.5, 0.012, 0.012, 0), 0, 0.715, -0.49)),
    detail("screen", "light-paper", screens.map(({ picture }) => picture)),
    detail("decoration-desk", "plastic-paper", dyed("mist", keys), dyed("paper", move(pad, -0.55, 0.76, 0.25)), move(mug("clay"), 0.6, 0.76, 0.16)),
    // A headset hangs on its stand.
    detail("decoration-desk", "metal-slate", move(join(tube([[0, 0, 0], [0, 0.3, 0]], 0.012, { sides: 6 }), move(box(0.14, 0.012, 0.14, 0.005), 0, 0, 0), tube([[-0.085, 0.16, 0], [-0.08, 0.29, 0], [0.08, 0.29, 0], [0.085, 0.16, 0]], 0.011, { round: 0.06, sides: 6 })), -0.95, 0.76, -0.05)),
    detail("decoration-desk", "fabric-lagoon", move(pair(move(earpiece(), 0.08, 0.15, 0)), -0.95, 0.76, -0.05)),
  ];
}
const earpiece = () => turn(lathe([[0, 0], [0.042, 0], [0.042, 0.03], [0, 0.03]], { sides: 12 }), "z", 90);

export const models = {
  "furniture/workstation-desk": workstationDesk,
  "furniture/workstation-straight-desk": straightDesk,
  "furniture/workstation-cardboard-desk": cardboardDesk,
  "furniture/workstation-chair": officeChair,
  "furniture/workstation-straight-chair": straightChair,
  "furniture/workstation-cardboard-chair": cardboardChair,
  "furniture/gaming-workstation-chair": gamingChair,
  "furniture/workstation-waste-bin": bin("plastic-pewter", "metal-slate"),
  "furniture/workstation-straight-waste-bin": bin("plastic-clay", "wood-birch"),
  "furniture/meeting-chair-office": meetingChair,
  "furniture/reference/gaming-workstation": gamingWorkstation,
};
