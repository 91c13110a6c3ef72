import { join, move, pair, repeat, turn, type Mesh } from "../kit/mesh.ts";
import { box, lathe, tube } from "../kit/shapes.ts";
import { dyed, part } from "../kit/thing.ts";
import { dice } from "../kit/vector.ts";
import type { Colour } from "../palette.ts";
import { books, disc, front, grip, roll } from "./pieces.ts";

/** Files with a round hole in each back, as offices keep them. */
const binders = (count: number, colours: Colour[]): Mesh =>
  repeat(count, (index) => {
    const own = colours[index % colours.length]!;
    const back = join(dyed(own, box(0.068, 0.3, 0.24, 0.006)), dyed("paper", move(box(0.04, 0.08, 0.004, 0), 0, 0.16, 0.121)), dyed("ink", move(disc(0.012, 0.004, 10), 0, 0.06, 0.12)));
    return move(back, index * 0.073, 0, 0);
  });

function detectiveShelf() {
  const levels = [0.08, 0.48, 0.88, 1.28, 1.68];
  const hat = join(dyed("walnut", lathe([[0, 0.1], [0.07, 0.095], [0.085, 0.01], [0.15, 0], [0.15, 0.012], [0.09, 0.02]], { sides: 20, crease: 60 })), dyed("ink", lathe([[0.086, 0.016], [0.088, 0.016], [0.084, 0.04], [0.082, 0.04]], { sides: 20 })));
  const glass = join(
    dyed("straw", turn(lathe([[0.075, 0], [0.088, 0], [0.088, 0.016], [0.075, 0.016]], { sides: 20 }), "x", 90)),
    dyed("mist", disc(0.077, 0.006)),
    dyed("walnut", tube([[0, -0.085, 0.008], [0, -0.22, 0.008]], 0.013, { sides: 6 })),
  );
  const map = turn(lathe([[0, 0], [0.026, 0], [0.026, 0.27], [0, 0.27]], { sides: 10 }), "z", 8);
  return [
    part("wood-walnut", pair(move(box(0.04, 2.06, 0.45, 0.01), 0.63, 0, 0)), levels.concat(2.03).map((level) => move(box(1.24, 0.03, 0.43, 0.006), 0, level, 0)), move(box(1.3, 0.05, 0.45, 0.012), 0, 2.05, 0), move(box(1.24, 0.07, 0.4, 0), 0, 0, 0)),
    part("wood-honey", move(box(1.24, 1.96, 0.012, 0), 0, 0.08, -0.21)),
    part("fabric-paper",
      move(binders(7, ["slate", "slate", "petrol"]), -0.55, 0.11, 0.04),
      move(books(0.5, 0.3, 0.3, 41, ["walnut", "clay", "moss", "straw"]), 0.04, 0.11, 0),
      move(books(0.72, 0.34, 0.32, 42, ["petrol", "slate", "walnut", "clay"]), -0.58, 0.51, 0),
      move(binders(5, ["clay", "linen"]), -0.1, 0.91, 0.04),
      move(dyed("linen", box(0.3, 0.16, 0.3, 0.01)), -0.4, 0.91, 0),
      move(dyed("straw", box(0.28, 0.13, 0.28, 0.01)), -0.41, 1.07, 0),
      move(books(0.5, 0.32, 0.3, 44, ["moss", "petrol", "straw", "walnut"]), 0.1, 1.31, 0),
      move(turn(hat, "y", 20), 0.38, 0.51, 0.03),
      move(turn(glass, "x", -14), -0.28, 1.54, 0.12),
      move(dyed("paper", map), 0.48, 1.71, 0),
      move(binders(6, ["moss", "slate"]), -0.54, 1.71, 0.04)),
  ];
}

function lockers() {
  const doors = [-0.43, 0, 0.43].flatMap((x) => [0.1, 0.98].map((y) => ({ x, y })));
  const vents = doors.flatMap(({ x, y }) => [0, 1, 2].map((row) => move(box(0.16, 0.012, 0.024, 0), x, y + 0.68 + row * 0.035, 0.232)));
  return [
    part("metal-slate", move(box(1.3, 1.82, 0.46, 0.012), 0, 0.08, -0.02), move(box(1.2, 0.08, 0.38, 0), 0, 0, -0.02), vents, doors.map(({ x, y }) => move(box(0.02, 0.09, 0.035, 0.006), x + 0.15, y + 0.36, 0.24))),
    part("metal-moss", doors.filter((_, index) => index !== 3).map(({ x, y }) => front(x, y, 0.222, 0.41, 0.85))),
    // One has another colour, as if it had come later.
    part("metal-sage", front(0, 0.98, 0.222, 0.41, 0.85)),
    part("paper-paper", doors.map(({ x, y }) => move(box(0.1, 0.05, 0.024, 0), x - 0.06, y + 0.5, 0.226))),
  ];
}

function lowStorage() {
  return [
    part("wood-birch", move(box(1.6, 0.03, 0.45, 0.01), 0, 0.77, 0)),
    part("plastic-paper", move(box(1.58, 0.69, 0.42, 0.008), 0, 0.08, -0.008), [-0.53, 0, 0.53].map((x) => front(x, 0.1, 0.208, 0.515, 0.65))),
    part("wood-honey", move(box(1.5, 0.08, 0.36, 0), 0, 0, -0.01), [-0.53, 0, 0.53].map((x) => grip(x, 0.68, 0.218, 0.14))),
  ];
}

function printer() {
  const slot = move(box(0.5, 0.02, 0.3, 0), -0.02, 0.82, 0.06);
  const sheets = move(turn(box(0.3, 0.014, 0.22, 0.003), "x", 5), -0.03, 0.84, 0.1);
  return [
    part("plastic-paper", move(box(0.74, 0.42, 0.62, 0.03, 2), 0, 0.42, 0), move(box(0.74, 0.1, 0.62, 0.03, 2), 0, 0.96, 0), move(box(0.24, 0.14, 0.6, 0.02), -0.25, 0.83, -0.01)),
    part("plastic-stone", move(box(0.76, 0.36, 0.6, 0.02), 0, 0.06, 0), [0.08, 0.25].map((y) => front(0, y, 0.3, 0.68, 0.155)), move(box(0.3, 0.14, 0.3, 0), 0.1, 0.83, -0.15)),
    part("metal-slate", [0.19, 0.36].map((y) => grip(0, y, 0.315, 0.2)), slot, pair(join([-0.22, 0.22].map((z) => move(turn(roll(0.035, 0.03, 10), "y", 0), 0.31, 0.035, z))))),
    part("paper-paper", sheets),
    part("light-mist", move(turn(box(0.17, 0.008, 0.1, 0.003), "x", 24), 0.24, 1.045, 0.25)),
    part("plastic-lagoon", move(box(0.1, 0.02, 0.07, 0.004), 0.24, 1.06, 0.05)),
  ];
}

function serverRack() {
  const random = dice(8);
  const units = repeat(13, (index) => move(box(0.62, 0.108, 0.03, 0.006), 0, 0.2 + index * 0.128, 0.41));
  const drives = repeat(13, (row) => repeat(row % 3 ? 6 : 3, (slot) => move(box(0.05, 0.07, 0.012, 0), -0.25 + slot * 0.058, 0.219 + row * 0.128, 0.428)));
  const lamps = repeat(13, (row) => repeat(3, (lamp) => (random() > 0.3 ? dyed(lamp ? "leaf" : "mist", move(box(0.014, 0.014, 0.008, 0), 0.2 + lamp * 0.035, 0.247 + row * 0.128, 0.429)) : move(box(0.001, 0.001, 0.001, 0), 0.2, 0.25, 0.42))));
  const cables = [0, 1, 2].map((index) => tube([[-0.28 + index * 0.16, 0.62 + index * 0.34, 0.43], [-0.22 + index * 0.18, 0.5 + index * 0.3, 0.455], [-0.12 + index * 0.16, 0.52 + index * 0.34, 0.43]], 0.007, { sides: 5, round: 0.08 }));
  return [
    part("metal-slate", pair(move(box(0.06, 1.92, 0.86, 0.012), 0.37, 0.04, 0)), move(box(0.8, 0.06, 0.9, 0.014), 0, 1.94, 0), move(box(0.8, 0.1, 0.9, 0.014), 0, 0.04, 0), pair(join([-0.36, 0.36].map((z) => move(box(0.07, 0.04, 0.07, 0.01), 0.34, 0, z))))),
    part("metal-ink", move(box(0.7, 1.82, 0.76, 0), 0, 0.12, -0.03)),
    part("metal-pewter", units),
    part("plastic-slate", drives),
    part("light-paper", lamps),
    part("plastic-lagoon", cables),
  ];
}

function phoneConsole() {
  const column = lathe([[0, 0], [0.2, 0], [0.2, 0.02], [0.05, 0.05], [0.04, 0.8], [0, 0.8]], { sides: 20 });
  const keys = repeat(12, (index) => move(box(0.03, 0.012, 0.022, 0.003), ((index % 3) - 1) * 0.042 + 0.075, 0.045, Math.floor(index / 3) * 0.034 - 0.05));
  const handset = join(tube([[-0.1, 0.07, -0.1], [-0.1, 0.105, -0.06], [-0.1, 0.105, 0.06], [-0.1, 0.07, 0.1]], 0.02, { sides: 8, round: 0.04 }), [-0.1, 0.1].map((z) => move(lathe([[0, 0], [0.034, 0], [0.03, 0.03], [0, 0.035]], { sides: 12 }), -0.1, 0.05, z)));
  const cord = tube(Array.from({ length: 25 }, (_, step) => [-0.17 - Math.sin(step / 8) * 0.03 + Math.cos(step * 1.6) * 0.01, 0.05 - (step / 24) * 0.28 + (step > 14 ? (step - 14) * 0.022 : 0), 0.1 - step * 0.006 + Math.sin(step * 1.6) * 0.01]), 0.004, { sides: 4 });
  const desk = (mesh: Mesh) => move(turn(mesh, "x", 14), 0, 0.86, 0);
  return [
    part("wood-honey", move(lathe([[0, 0], [0.25, 0], [0.25, 0.026], [0, 0.026]], { sides: 26 }), 0, 0.8, 0)),
    part("metal-slate", column),
    part("plastic-petrol", desk(box(0.34, 0.05, 0.26, 0.018, 2)), desk(handset), desk(cord)),
    part("plastic-paper", desk(keys), desk(move(turn(box(0.12, 0.08, 0.01, 0.004), "x", -60), 0.075, 0.052, -0.105))),
    part("paper-paper", move(turn(box(0.1, 0.01, 0.14, 0.002), "y", 20), 0.16, 0.826, 0.13)),
    // The receiver's own little light, held up like a mast, so that it is seen from afar.
    part("light-straw", move(lathe([[0, 0], [0.02, 0], [0.02, 0.05], [0, 0.07]], { sides: 10 }), 0.13, 1.03, -0.15)),
    part("metal-pewter", tube([[0.13, 0.83, -0.15], [0.13, 1.035, -0.15]], 0.006, { sides: 5 })),
  ];
}

const certificate = () => [
  part("wood-walnut", box(0.42, 0.32, 0.022, 0.006)),
  part("fabric-paper", dyed("paper", move(box(0.36, 0.26, 0.01, 0), 0, 0.03, 0.008)), repeat(3, (row) => dyed("stone", move(box([0.2, 0.24, 0.16][row]!, 0.012, 0.003, 0), 0, 0.22 - row * 0.045, 0.014))), dyed("clay", move(disc(0.028, 0.006), 0.1, 0.08, 0.012)), dyed("rose", move(turn(box(0.014, 0.05, 0.003, 0), "z", 12), 0.108, 0.025, 0.014))),
];

function chart() {
  const bars = [0.14, 0.24, 0.2, 0.34, 0.42];
  const line = [[-0.46, 0.28], [-0.24, 0.4], [0, 0.36], [0.22, 0.54], [0.46, 0.66]] as const;
  return [
    part("wood-honey", box(1.2, 0.85, 0.026, 0.008)),
    part("fabric-paper",
      dyed("paper", move(box(1.13, 0.78, 0.012, 0), 0, 0.035, 0.01)),
      bars.map((tall, index) => dyed(index % 2 ? "lagoon" : "mist", move(box(0.13, tall, 0.006, 0), -0.44 + index * 0.22, 0.12, 0.018))),
      dyed("slate", move(box(1, 0.008, 0.006, 0), 0, 0.112, 0.018)),
      dyed("clay", tube(line.map(([x, y]) => [x, y, 0.022]), 0.007, { sides: 5 })),
      line.map(([x, y]) => dyed("clay", move(disc(0.016, 0.006, 12), x, y, 0.019)))),
  ];
}

function wallTerminal() {
  const lines = repeat(5, (row) => dyed(row === 1 ? "rose" : "mist", move(box([0.22, 0.3, 0.16, 0.26, 0.1][row]!, 0.014, 0.004, 0), [0.22, 0.3, 0.16, 0.26, 0.1][row]! / 2 - 0.17, 0.31 - row * 0.04, 0.031)));
  return [
    part("plastic-paper", box(0.5, 0.4, 0.05, 0.016, 2)),
    part("plastic-petrol", move(box(0.42, 0.26, 0.012, 0.004), 0, 0.11, 0.022)),
    part("light-paper", lines),
    part("metal-slate", move(box(0.44, 0.012, 0.05, 0.004), 0, 0.06, 0.03), repeat(5, (key) => move(box(0.05, 0.016, 0.012, 0.003), (key - 2) * 0.075, 0.03, 0.026)), pair(move(box(0.03, 0.05, 0.04, 0), 0.2, 0.18, -0.024))),
  ];
}

export const models = {
  "furniture/detective-bookshelf": detectiveShelf,
  "furniture/detective-lockers": lockers,
  "furniture/storage-low": lowStorage,
  "furniture/reference/printer-copier": printer,
  "furniture/reference/server-rack": serverRack,
  "furniture/reference/office-phone-console": phoneConsole,
  "furniture/reference/wall-certificate": certificate,
  "furniture/reference/wall-chart": chart,
  "furniture/reference/wall-terminal": wallTerminal,
};
