import { join, mesh, move, pair, repeat, scale, smooth, turn, type Mesh } from "../kit/mesh.ts";
import { box, lathe, plate, sheet, tube } from "../kit/shapes.ts";
import { detail, dyed, part } from "../kit/thing.ts";
import type { Vec } from "../kit/vector.ts";
import type { Part } from "../kit/write.ts";
import type { Colour } from "../palette.ts";
import { awning, bar, door, flatRoof, flowerBox, gableBody, gableRoof, lantern, shopWindow, signboard, windows } from "./pieces.ts";

/** A hipped roof whose eaves swing up at the corners, with round ridges, as old towns have them. */
function sweptRoof(wide: number, deep: number, tall: number, lift = 0.3): { tiles: Mesh; ridge: Mesh } {
  const [rows, columns] = [6, 9];
  const slope = (long: number, far: number) => {
    const at = (share: number, along: number, down = 0): Vec => {
      const out = 1 - share;
      const corner = Math.abs(along * 2 - 1) ** 4 * out ** 2 * lift;
      return [(along * 2 - 1) * (long / 2) * (0.42 + 0.58 * out ** 0.9), tall * share ** 1.35 + corner - down, far * out];
    };
    const tile = (column: number, row: number) => {
      const [low, high] = [row / rows, (row + 1) / rows];
      const [from, to] = [(column + 0.05) / columns, (column + 0.95) / columns];
      const top: Vec[] = [at(low, from, -0.05), at(low, to, -0.05), at(high, to, -0.01), at(high, from, -0.01)];
      const rim = [at(low, from, 0.05), at(low, to, 0.05)];
      return smooth(mesh([...top, ...rim], [[0, 1, 2], [0, 2, 3], [4, 5, 1], [4, 1, 0]], [...top, ...rim]), 20);
    };
    const lining = sheet((across, along) => at(along, across, 0.03), 8, 5);
    return join(lining, repeat(columns, (column) => repeat(rows, (row) => tile(column, row))));
  };
  const [front, side] = [slope(wide, deep / 2), turn(slope(deep, wide / 2), "y", 90)];
  const beam = move(turn(lathe([[0, 0], [0.09, 0], [0.09, wide * 0.46], [0, wide * 0.46]], { sides: 8 }), "z", 90), wide * 0.23, tall + 0.04, 0);
  const ends = pair(move(lathe([[0, 0], [0.13, 0.08], [0, 0.34]], { sides: 6, crease: 60 }), wide * 0.225, tall, 0));
  return { tiles: join(front, turn(front, "y", 180), side, turn(side, "y", 180)), ridge: join(beam, ends) };
}
const plateGable = (wide: number, tall: number, y: number, z: number) =>
  move(plate([[-wide / 2, 0], [wide / 2, 0], [wide * 0.32, tall * 0.6], [0, tall], [-wide * 0.32, tall * 0.6]], 0.2, 0.02), 0, y, z);

function barber(): Part[] {
  const [wide, deep, high] = [4.9, 4.2, 4.3];
  const front = deep / 2;
  const pole = join(
    dyed("paper", lathe([[0, 0], [0.09, 0], [0.09, 0.85], [0, 0.85]], { sides: 12 })),
    repeat(5, (index) => dyed(index % 2 ? "petrol" : "clay", move(turn(lathe([[0.088, 0], [0.096, 0], [0.096, 0.07], [0.088, 0.07]], { sides: 12 }), "z", 22), 0, 0.1 + index * 0.16, 0))),
    [0, 0.85].map((y) => dyed("straw", move(lathe([[0, 0], [0.11, 0.02], [0.11, 0.08], [0, 0.12]], { sides: 12 }), 0, y - (y ? 0 : 0.1), 0))),
  );
  return [
    part("wall-lagoon", box(wide, high, deep, 0.03)),
    part("wall-paper", move(box(wide + 0.3, 0.2, deep + 0.3, 0.05), 0, high, 0), move(box(wide + 0.1, 0.14, deep + 0.1, 0.02), 0, 2.55, 0), plateGable(2.2, 0.55, high + 0.18, front - 0.12)),
    part("wall-stone", box(wide + 0.14, 0.3, deep + 0.14, 0.02)),
    ...shopWindow(front, [-0.95, 0.7, 2.2, 1.5], "petrol", 3),
    ...door(front, [1.25, 0.25, 1, 2.05], "petrol"),
    ...windows(front, [[-1.35, 2.95, 0.85, 1.05], [0, 2.95, 0.85, 1.05], [1.35, 2.95, 0.85, 1.05]]),
    ...windows(wide / 2, [[-0.9, 0.9, 0.8, 1.1], [0.9, 2.95, 0.8, 1.05], [0.9, 0.9, 0.8, 1.1], [-0.9, 2.95, 0.8, 1.05]], "paper", 90),
    ...flatRoof(wide, deep, high + 0.2),
    ...awning(front + 0.02, [-0.95, 2.5, 2.5], ["petrol", "paper"], 0.7),
    detail("details", "plastic-paper", move(pole, 2.1, 1.15, front + 0.2)),
  ];
}

function coastalSupply(): Part[] {
  const [wide, deep, eaves, ridge] = [4.8, 4.2, 3, 4.65];
  const front = deep / 2;
  const ring = join(lathe([[0.3, -0.07], [0.37, 0], [0.3, 0.07], [0.23, 0]], { sides: 22, crease: 90 }), lathe([[0.23, 0], [0.3, -0.07]], { sides: 22, crease: 90 }));
  const rope = tube([[-0.4, 0, 0.02], [-0.2, 0.35, 0.05], [0.2, 0.35, 0.05], [0.4, 0, 0.02]], 0.014, { sides: 4, round: 0.2 });
  const boards = repeat(15, (row) => bar(front, [0, 0.3 + row * 0.19, wide - 0.02, 0.02], 0.015));
  const barrel = join(lathe([[0, 0], [0.21, 0], [0.26, 0.3], [0.21, 0.6], [0, 0.6]], { sides: 14, round: 0.1 }));
  return [
    part("wall-paper", gableBody(wide, deep, eaves, ridge)),
    part("wall-lagoon", gableRoof(wide, deep, eaves, ridge, 7)),
    part("wall-stone", box(wide + 0.3, 0.24, deep + 0.7, 0.02)),
    part("wall-plaster", boards),
    ...shopWindow(front, [-1.05, 0.8, 1.9, 1.3], "lagoon", 3),
    ...door(front, [1.1, 0.24, 1, 2], "lagoon"),
    ...windows(wide / 2, [[-0.9, 0.9, 0.8, 1.1], [0.9, 0.9, 0.8, 1.1]], "lagoon", 90),
    detail("details", "plastic-paper", move(turn(join(dyed("clay", ring)), "x", 90), 0, 3.45, front + 0.08), move(dyed("linen", rope), 0, 3.2, front + 0.1)),
    detail("details", "wood-honey", move(barrel, 2, 0.24, front + 0.22), move(barrel, -2.1, 0.24, front + 0.24)),
    detail("details", "metal-slate", [0.12, 0.46].flatMap((y) => [2, -2.1].map((x) => move(lathe([[0.2, 0], [0.255, 0], [0.255, 0.03], [0.2, 0.03]], { sides: 14 }), x, 0.24 + y, front + 0.23)))),
  ];
}

function fastFood(): Part[] {
  const [wide, deep, high] = [5, 4.2, 3.1];
  const front = deep / 2;
  // A burger of concrete's time, made for people who drive past.
  const burger = (["honey", "clay", "leaf", "straw", "honey"] as const).map((colour, index) =>
    dyed(colour, move(lathe(([[[0, 0], [0.62, 0], [0.66, 0.16], [0, 0.16]], [[0, 0], [0.68, 0.02], [0.68, 0.14], [0, 0.16]], [[0, 0], [0.74, 0.02], [0.74, 0.05], [0, 0.07]], [[0, 0], [0.7, 0.01], [0.7, 0.06], [0, 0.07]], [[0, 0], [0.68, 0], [0.62, 0.2], [0.34, 0.36], [0, 0.4]]] as [number, number][][])[index]!, { sides: 20, round: 0.04 }), 0, [0, 0.16, 0.31, 0.37, 0.43][index]!, 0)),
  );
  const seeds = repeat(11, (index) => dyed("paper", move(box(0.05, 0.02, 0.03, 0), Math.cos(index * 2.4) * 0.34 * Math.sqrt(index / 11), 0.8 - (index / 11) * 0.06, Math.sin(index * 2.4) * 0.34 * Math.sqrt(index / 11))));
  return [
    part("wall-stone", box(wide, high, deep, 0.03)),
    part("wall-plaster", move(box(wide + 0.5, 0.34, deep + 0.6, 0.03), 0, high, 0.05), repeat(9, (index) => bar(front, [(index - 4) * 0.6, 2.35, 0.12, 0.75], 0.12, 0.02))),
    ...flatRoof(wide + 0.2, deep + 0.3, high + 0.34, 0),
    part("wall-clay", move(box(wide + 0.52, 0.1, deep + 0.62, 0), 0, high + 0.12, 0.05)),
    part("wall-pewter", box(wide + 0.14, 0.24, deep + 0.4, 0.02)),
    ...shopWindow(front, [-0.95, 0.5, 2.7, 1.75], "slate", 3),
    ...door(front, [1.5, 0.2, 1.1, 2.05], "clay", "slate"),
    ...windows(wide / 2, [[0, 1, 2.2, 1.1]], "slate", 90),
    detail("details", "plastic-paper", move(scale(join(burger, seeds), 1.55), 0, high + 0.62, 0.5)),
    detail("details", "metal-slate", move(tube([[0, 0, 0], [0, 0.4, 0]], 0.12, { sides: 8 }), 0, high + 0.3, 0.5)),
  ];
}

/** A gate house: one walks below its roof into the courtyard. */
function hutongGate(): Part[] {
  const { tiles, ridge } = sweptRoof(4.3, 3.4, 1.15, 0.32);
  const columns = pair(join([-1, 1].map((side) => move(lathe([[0, 0], [0.2, 0], [0.2, 0.1], [0.13, 0.14], [0.13, 2.85], [0, 2.85]], { sides: 12 }), 1.35, 0.3, side * 1.05))));
  const wing = pair(join(move(box(0.85, 2.3, 0.36, 0.02), 2.1, 0.3, 0)));
  const caps = pair(join(move(box(0.95, 0.16, 0.62, 0.05), 2.1, 2.58, 0), move(box(0.95, 0.1, 0.3, 0.04), 2.1, 2.72, 0)));
  const leaf = pair(join(move(box(1.02, 2.35, 0.1, 0.02), 0.52, 0.36, 0)));
  const studs = pair(repeat(12, (index) => move(turn(lathe([[0, 0], [0.04, 0], [0, 0.05]], { sides: 8, crease: 60 }), "x", 90), 0.3 + (index % 3) * 0.24, 0.85 + Math.floor(index / 3) * 0.42, 0.05)));
  const stone = pair(join(move(turn(lathe([[0, 0], [0.24, 0], [0.24, 0.2], [0, 0.2]], { sides: 16, round: 0.03 }), "z", 90), 1.42, 0.62, 1.45), move(box(0.34, 0.4, 0.5, 0.03), 1.32, 0.24, 1.45)));
  return [
    part("wall-pewter", wing, stone),
    part("wall-slate", move(tiles, 0, 3.32, 0), move(ridge, 0, 3.36, 0), caps),
    part("wall-stone", box(5.5, 0.26, 4.4, 0.03), move(box(2.7, 0.12, 0.9, 0.02), 0, 0.2, 1.85)),
    part("wall-clay", leaf, columns),
    part("wall-petrol", move(box(3.1, 0.34, 2.5, 0.03), 0, 3.02, 0), repeat(9, (index) => move(box(0.14, 0.12, 2.9, 0.01), (index - 4) * 0.36, 3.3, 0))),
    detail("details", "metal-straw", studs, pair(move(turn(lathe([[0.08, 0], [0.11, 0.015], [0.08, 0.03]], { sides: 12, crease: 90 }), "x", 90), 0.12, 1.45, 0.08))),
    ...lantern(-0.75, 2.45, 1.3),
    ...lantern(0.75, 2.45, 1.3),
  ];
}

function lanternInn(): Part[] {
  const [wide, deep] = [4.5, 3.7];
  const front = deep / 2;
  const [low, high] = [sweptRoof(wide + 0.9, deep + 0.9, 0.5, 0.2), sweptRoof(wide * 0.86 + 0.7, deep * 0.86 + 0.7, 1, 0.28)];
  const screen = (x: number, y: number, w: number, h: number, z: number) => ({
    paper: bar(z, [x, y, w, h], 0.02),
    bars: join(repeat(4, (index) => bar(z, [x + (index / 3 - 0.5) * w, y, 0.04, h], 0.045)), repeat(4, (index) => bar(z, [x, y + (index / 3) * (h - 0.04), w, 0.04], 0.045))),
  });
  const screens = [screen(-1.25, 0.45, 1.4, 1.35, front), screen(1.25, 0.45, 1.4, 1.35, front), ...[-1.05, 0, 1.05].map((x) => screen(x, 2.75, 0.85, 0.8, front * 0.86))];
  return [
    part("wall-paper", box(wide, 2.2, deep, 0.02), move(box(wide * 0.86, 1.35, deep * 0.86, 0.02), 0, 2.35, 0)),
    part("wall-walnut", [-1, -0.36, 0.36, 1].map((side) => bar(front, [side * (wide / 2 - 0.06), 0.2, 0.14, 2], 0.06)), bar(front, [0, 1.98, wide, 0.16], 0.07), pair(bar(front * 0.86, [wide * 0.42, 2.4, 0.12, 1.3], 0.05))),
    part("wall-moss", move(low.tiles, 0, 2.16, 0), move(high.tiles, 0, 3.66, 0), move(high.ridge, 0, 3.7, 0)),
    part("wall-stone", box(wide + 0.5, 0.22, deep + 0.8, 0.03)),
    detail("details", "light-straw", screens.map(({ paper }) => paper)),
    detail("details", "wood-walnut", screens.map(({ bars }) => bars)),
    ...door(front, [0, 0.2, 1, 1.75], "clay", "walnut"),
    ...[-2.05, -0.72, 0.72, 2.05].flatMap((x) => lantern(x, 1.62, front + 0.36)),
  ];
}

function reformGrocery(): Part[] {
  const [wide, deep, high] = [4.9, 4, 3.5];
  const front = deep / 2;
  const stall = (x: number, colour: Colour, other: Colour) => {
    const place = (mesh: Mesh) => move(turn(mesh, "x", 16), x, 0.62, front + 0.42);
    return {
      crate: place(box(0.78, 0.16, 0.56, 0.015)),
      fruit: place(repeat(20, (index) => dyed(index % 7 ? colour : other, move(lathe([[0, 0], [0.068, 0.055], [0, 0.12]], { sides: 7, crease: 80 }), ((index % 5) - 2) * 0.145, 0.11, (Math.floor(index / 5) - 1.5) * 0.13)))),
    };
  };
  const stalls = [stall(-1.95, "clay", "leaf"), stall(-1.12, "leaf", "moss"), stall(-0.29, "straw", "rose")];
  return [
    part("wall-sage", box(wide, high, deep, 0.03)),
    part("wall-paper", move(box(wide + 0.16, 0.14, deep + 0.16, 0.03), 0, high, 0), move(plate([[-wide / 2, 0], [wide / 2, 0], [wide / 2, 0.35], [1.1, 0.42], [0.9, 1], [-0.9, 1], [-1.1, 0.42], [-wide / 2, 0.35]], 0.24, 0.02), 0, high, front - 0.14)),
    part("wall-stone", box(wide + 0.3, 0.2, deep + 0.9, 0.02)),
    ...flatRoof(wide - 0.1, deep - 0.3, high + 0.14),
    ...signboard(front - 0.02, [0, high + 0.28, 1.5, 0.5], "moss", "paper"),
    ...shopWindow(front, [-1.1, 0.95, 2.4, 1.25], "moss", 3),
    ...door(front, [1.45, 0.2, 1, 2.05], "moss"),
    ...awning(front + 0.02, [-0.35, 2.72, 4.1], ["moss", "paper"], 0.95),
    ...windows(wide / 2, [[0.8, 1, 0.9, 1.2], [-0.8, 1, 0.9, 1.2]], "paper", 90),
    detail("details", "wood-honey", stalls.map(({ crate }) => crate), [-1.95, -1.12, -0.29].map((x) => move(box(0.7, 0.45, 0.4, 0.01), x, 0.2, front + 0.4))),
    detail("details", "fabric-paper", stalls.map(({ fruit }) => fruit)),
  ];
}

function weaverHouse(): Part[] {
  const [wide, deep, eaves, ridge] = [4.7, 4.1, 2.9, 4.75];
  const front = deep / 2;
  const beams = join([-1, 0, 1].map((side) => bar(front, [side * (wide / 2 - 0.09), 0.25, 0.16, 2.7], 0.05)), [1.55, 2.78].map((y) => bar(front, [0, y, wide, 0.15], 0.05)), [-1, 1].map((side) => move(turn(move(box(0.13, 1.55, 0.1, 0), 0, 0, 0), "z", side * 38), side * 0.95, 2.85, front + 0.02)));
  const cloths = (["clay", "petrol", "straw", "rose", "moss"] as const).map((colour, index) => dyed(colour, move(box(0.36, 0.95, 0.02, 0), -1.75 + index * 0.41, 1.15, front + 0.62), move(box(0.36, 0.1, 0.024, 0), -1.75 + index * 0.41, 1.5, front + 0.62)));
  const line = join(tube([[-2.05, 2.12, front + 0.62], [0.2, 2.12, front + 0.62]], 0.014, { sides: 4 }), [-2.02, 0.17].map((x) => tube([[x, 0.2, front + 0.62], [x, 2.2, front + 0.62]], 0.03, { sides: 6 })));
  return [
    part("wall-linen", gableBody(wide, deep, eaves, ridge)),
    part("wall-walnut", gableRoof(wide, deep, eaves, ridge, 7), beams),
    part("wall-stone", box(wide + 0.3, 0.24, deep + 1.1, 0.02), move(box(0.5, 1.2, 0.5, 0.03), 1.2, 4, -0.9)),
    ...windows(front, [[-1.15, 1.75, 0.85, 0.85], [0, 3.2, 0.75, 0.75]], "walnut"),
    ...door(front, [1.1, 0.24, 0.95, 1.95], "clay", "walnut"),
    ...windows(wide / 2, [[-0.9, 0.95, 0.8, 1.05], [0.9, 0.95, 0.8, 1.05]], "walnut", 90),
    detail("details", "fabric-paper", cloths),
    detail("details", "wood-honey", line),
    ...flowerBox(1.95, 0.24, front + 0.35, 0.7, 9, "clay"),
  ];
}

export const models = {
  "buildings/heritage-blue-barber": barber,
  "buildings/heritage-coastal-supply": coastalSupply,
  "buildings/heritage-concrete-fast-food": fastFood,
  "buildings/heritage-hutong-gate": hutongGate,
  "buildings/heritage-lantern-inn": lanternInn,
  "buildings/heritage-reform-grocery": reformGrocery,
  "buildings/heritage-weaver-house": weaverHouse,
};
