import { ball, cast, limb, melt } from "../kit/clay.ts";
import { join, move, pair, repeat, scale, tint, turn, type Mesh } from "../kit/mesh.ts";
import { box, cushion, lathe, tube } from "../kit/shapes.ts";
import { detail, dyed, part } from "../kit/thing.ts";
import type { Vec } from "../kit/vector.ts";
import type { Part } from "../kit/write.ts";
import { blend } from "../palette.ts";
import { awning, bar, door, flatRoof, flowerBox, lantern, shopWindow, signboard, windows } from "./pieces.ts";

function kiosk(): Part[] {
  const [wide, deep, high] = [3.9, 2.7, 2.55];
  const front = deep / 2;
  const stool = join(lathe([[0, 0], [0.16, 0], [0.02, 0.03], [0.02, 0.66], [0.17, 0.68], [0.17, 0.72], [0, 0.72]], { sides: 14 }));
  const cups = repeat(6, (index) => dyed(index % 2 ? "clay" : "paper", move(lathe([[0, 0], [0.035, 0], [0.045, 0.1], [0, 0.1]], { sides: 9 }), -0.9 + index * 0.12, 1.16, front + 0.18)));
  const parasol = join(lathe([[1.02, 0], [0.55, 0.22], [0, 0.4], [0, 0.36], [0.55, 0.18], [0.98, -0.02]], { sides: 8, crease: 10 }));
  return [
    part("wall-petrol", box(wide, 1.05, deep, 0.03), [-1, 1].map((side) => move(box(0.32, high, deep, 0.02), side * (wide / 2 - 0.16), 0, 0)), move(box(wide, high, 0.2, 0.02), 0, 0, -front + 0.1), move(box(wide, 0.42, deep, 0.02), 0, high - 0.42, 0)),
    part("wall-honey", repeat(19, (index) => bar(front, [(index - 9) * 0.2, 0.08, 0.05, 0.92], 0.03, 0.01)), move(box(wide + 0.2, 0.06, 0.5, 0.02), 0, 1.08, front + 0.1)),
    part("wall-slate", move(box(wide + 0.7, 0.14, deep + 0.9, 0.05), 0, high, 0.1)),
    part("wall-stone", move(box(5.8, 0.08, 3.8, 0.02), 0, 0, 0.25)),
    detail("details", "light-straw", move(box(wide - 0.7, 0.95, 0.02, 0), 0, 1.12, -front + 0.22), move(box(2.6, 0.05, 0.1, 0), 0, high - 0.46, 0.5)),
    // The empty board for the mark.
    detail("details", "wood-paper", move(box(1.6, 0.5, 0.07, 0.02), 0, high + 0.2, front + 0.3), [-0.6, 0.6].map((x) => move(box(0.05, 0.22, 0.05, 0), x, high + 0.1, front + 0.27))),
    ...awning(front + 0.02, [0, high - 0.12, wide], ["clay", "paper"], 0.8),
    detail("details", "ceramic-paper", cups, dyed("pewter", move(box(0.6, 0.42, 0.44, 0.04), 0.85, 1.1, 0.4)), dyed("slate", move(box(0.5, 0.1, 0.1, 0.01), 0.85, 1.2, 0.66))),
    detail("details", "wood-honey", [-0.6, 0.2, 1].map((x) => move(stool, x, 0.08, front + 0.72))),
    detail("details", "fabric-rose", move(scale(parasol, 0.72), 2.15, 1.9, 1.42)),
    detail("details", "metal-slate", move(tube([[0, 0, 0], [0, 2.3, 0]], 0.025, { sides: 6 }), 2.15, 0.08, 1.42), move(lathe([[0, 0], [0.34, 0], [0.34, 0.03], [0, 0.03]], { sides: 16 }), 2.15, 0.72, 1.42)),
    ...flowerBox(-2.35, 0.08, front + 0.3, 0.8, 8),
  ];
}

function convenienceStore(): Part[] {
  const [wide, deep, high] = [6.6, 4.8, 3.4];
  const front = deep / 2;
  const stripe = (y: number, tall: number) => join(move(box(wide + 0.12, tall, deep + 0.12, 0.01), 0, y, 0));
  const crates = repeat(3, (index) => move(box(0.5, 0.3, 0.4, 0.02), -2.7 + index * 0.02, 0.1 + index * 0.3, front + 0.32));
  return [
    part("wall-paper", box(wide, high, deep, 0.03)),
    part("wall-moss", stripe(high - 0.62, 0.22)),
    part("wall-lagoon", stripe(high - 0.36, 0.16)),
    part("wall-stone", box(wide + 0.2, 0.12, deep + 0.5, 0.02), move(box(wide + 0.2, 0.16, deep + 0.2, 0.03), 0, high, 0), [1.4, 2.4].map((x) => move(box(0.8, 0.5, 0.8, 0.04), x, high + 0.1, -1))),
    ...shopWindow(front, [-1.6, 0.45, 2.9, 2], "slate", 3),
    ...shopWindow(front, [2.3, 0.45, 1.5, 2], "slate", 2),
    ...door(front, [0.7, 0.1, 1.2, 2.35], "mist", "slate"),
    ...signboard(front, [0, high - 0.2, 2.6, 0.85], "lagoon", "paper"),
    ...windows(wide / 2, [[1, 1.1, 1.1, 1], [-0.9, 1.1, 1.1, 1]], "paper", 90),
    detail("details", "plastic-clay", crates),
    detail("details", "green-paper", repeat(9, (index) => dyed(index % 2 ? "leaf" : "straw", move(lathe([[0, 0], [0.08, 0.05], [0, 0.13]], { sides: 7, crease: 80 }), -2.85 + (index % 3) * 0.14, 0.98, front + 0.2 + Math.floor(index / 3) * 0.12)))),
  ];
}

function chickenRestaurant(): Part[] {
  const [wide, deep, high] = [5.8, 4.3, 3];
  const front = deep / 2;
  // A hen on the roof, for there is no lettering that could say it.
  const hen = cast(
    melt(0.12, ball([0, 0.45, 0], [0.46, 0.36, 0.34]), limb([-0.3, 0.6, 0], [-0.44, 0.98, 0], 0.17, 0.13), ball([-0.46, 1.02, 0], 0.15), limb([0.32, 0.56, 0], [0.56, 0.92, 0], 0.15, 0.05)),
    [-0.8, 0, -0.5], [0.8, 1.3, 0.5], 0.07, 520,
  );
  const comb = [-0.54, -0.46, -0.38].map((x, index) => move(scale(lathe([[0, 0], [0.09, 0.08], [0, 0.2]], { sides: 8, crease: 80 }), 1, 1, 0.5), x, 1.1 - Math.abs(index - 1) * 0.02, 0));
  const place = (mesh: Mesh) => move(scale(turn(mesh, "y", 25), 1.55), 0.3, high + 0.16, 0.3);
  return [
    part("wall-straw", box(wide, high, deep, 0.03)),
    part("wall-clay", move(box(wide + 0.3, 0.26, deep + 0.3, 0.06), 0, high, 0), move(box(wide + 0.06, 0.5, deep + 0.06, 0.01), 0, 0.1, 0)),
    part("wall-stone", box(wide + 0.2, 0.12, deep + 0.5, 0.02)),
    detail("details", "fabric-paper", place(hen)),
    detail("details", "fabric-clay", place(join(comb)), place(move(scale(lathe([[0, 0], [0.05, 0.05], [0, 0.12]], { sides: 7, crease: 80 }), 0.8), -0.57, 0.82, 0))),
    detail("details", "plastic-honey", place(move(turn(lathe([[0, 0], [0.06, 0], [0, 0.2]], { sides: 6 }), "z", 90), -0.58, 1.01, 0))),
    detail("details", "plastic-ink", [-1, 1].map((side) => place(move(lathe([[0, 0], [0.022, 0.02], [0, 0.04]], { sides: 6, crease: 80 }), -0.52, 1.03, side * 0.125)))),
    ...shopWindow(front, [-1.3, 0.75, 2.5, 1.5], "clay", 3),
    ...door(front, [1.2, 0.1, 1.1, 2.2], "clay"),
    ...awning(front + 0.02, [-1.3, 2.62, 2.9], ["clay", "paper"], 0.8),
    ...windows(wide / 2, [[0.9, 1, 1, 1.1], [-0.8, 1, 1, 1.1]], "paper", 90),
    ...lantern(2.2, 1.85, front + 0.2),
    detail("details", "wood-honey", move(cushion(0.5, 0.05, 1.2, 0, 0.02), 2.35, 0.55, front + 0.6), [0.15, 1].map((z) => move(box(0.4, 0.5, 0.05, 0), 2.35, 0.1, front + z))),
  ];
}

function schoolCampus(): Part[] {
  const school = (mesh: Mesh) => move(mesh, 0, 0, -3);
  const [wide, deep, high] = [12.4, 3.6, 3.1];
  const front = deep / 2 - 3;
  const line = (x: number, z: number, w: number, d: number) => move(box(w, 0.012, d, 0), x, 0.075, z);
  const arc = (x: number, z: number, radius: number, from: number, to: number) =>
    tube(Array.from({ length: 13 }, (_, step): Vec => [x + Math.cos(from + ((to - from) * step) / 12) * radius, 0.078, z + Math.sin(from + ((to - from) * step) / 12) * radius]), 0.03, { sides: 3 });
  const hoop = (side: number) => {
    const place = (mesh: Mesh) => move(turn(mesh, "y", side * 90), -side * 5.3, 0.07, 1.9);
    return {
      post: place(join(tube([[0, 0, -0.7], [0, 2.4, -0.7], [0, 2.75, -0.1]], 0.06, { sides: 6, round: 0.2 }))),
      board: place(move(box(1.3, 0.85, 0.05, 0.01), 0, 2.35, 0)),
      ring: place(join(move(lathe([[0.21, 0], [0.235, 0.01], [0.21, 0.02]], { sides: 16, crease: 90 }), 0, 2.48, 0.28), move(box(0.5, 0.36, 0.012, 0), 0, 2.45, 0.028))),
    };
  };
  const hoops = [hoop(1), hoop(-1)];
  return [
    part("wall-rose", school(box(wide, high, deep, 0.04))),
    part("wall-paper", school(move(box(wide + 0.3, 0.2, deep + 0.3, 0.04), 0, high, 0)), move(box(2.6, 0.9, 0.5, 0.03), 0, high, front)),
    part("wall-stone", move(box(14, 0.06, 10, 0), 0, 0, 0), school(box(wide + 0.15, 0.36, deep + 0.15, 0.02))),
    part("wall-lagoon", move(box(11.4, 0.012, 5.6, 0), 0, 0.06, 1.9)),
    part("wall-clay", pair(move(box(2.3, 0.012, 1.9, 0), 4.2, 0.066, 1.9))),
    detail("details", "paper-paper", line(0, 1.9, 0.06, 5.4), [-0.8, 4.6].map((z) => line(0, z, 11.1, 0.06)), pair(line(5.52, 1.9, 0.06, 5.46)), arc(0, 1.9, 0.9, 0, 6.2832), arc(-5.5, 1.9, 3.1, -1.05, 1.05), arc(5.5, 1.9, 3.1, 2.09, 4.19)),
    detail("details", "metal-slate", hoops.map(({ post }) => post)),
    detail("details", "plastic-paper", hoops.map(({ board }) => board)),
    detail("details", "plastic-clay", hoops.map(({ ring }) => ring)),
    ...flatRoof(wide + 0.2, deep + 0.2, high + 0.2).map((one) => ({ ...one, mesh: school(one.mesh) })),
    ...windows(front, [-5, -3.6, -2.2, 2.2, 3.6, 5].map((x) => [x, 0.95, 1.05, 1.35] as const)),
    ...door(front, [0, 0.1, 1.7, 2.3], "petrol"),
    detail("details", "paper-paper", move(turn(lathe([[0, 0], [0.34, 0], [0.34, 0.04], [0, 0.04]], { sides: 20 }), "x", 90), 0, high + 0.42, front + 0.26)),
    detail("details", "plastic-slate", move(box(0.03, 0.24, 0.02, 0), 0, high + 0.42, front + 0.31), move(box(0.17, 0.03, 0.02, 0), 0.08, high + 0.41, front + 0.31)),
  ];
}

function loungeTerrace(): Part[] {
  const posts = [-2.3, 2.3].flatMap((x) => [-1.6, 1.6].map((z) => move(box(0.12, 2.45, 0.12, 0.02), x, 0.12, z)));
  const beams = join([-1.6, 1.6].map((z) => move(box(5.1, 0.14, 0.1, 0.02), 0, 2.55, z)), repeat(12, (index) => move(box(0.07, 0.1, 3.8, 0.01), -2.42 + index * 0.44, 2.62, 0)));
  const boards = repeat(13, (index) => tint(move(box(5.2, 0.12, 0.295, 0.012), 0, 0, -1.85 + index * 0.308), index % 3 ? [1, 1, 1] : [0.94, 0.93, 0.92]));
  const seat = (long: number) => join(move(cushion(long, 0.16, 0.72, 0.02, 0.05), 0, 0.26, 0), move(turn(cushion(long, 0.36, 0.14, 0.02, 0.05), "x", -8), 0, 0.4, -0.3));
  const table = join(lathe([[0, 0], [0.2, 0], [0.05, 0.05], [0.05, 0.34], [0.45, 0.36], [0.45, 0.4], [0, 0.4]], { sides: 22 }));
  const vine = repeat(40, (index) => {
    const along = index / 40;
    const leaf = scale(lathe([[0, 0], [0.09, 0.06], [0, 0.17]], { sides: 5, crease: 80 }), 1, 1, 0.35);
    return tint(move(turn(turn(leaf, "z", index * 47), "y", index * 80), -2.4 + along * 3.4, 2.72 + Math.sin(index * 2.1) * 0.07, -1.55 + Math.sin(index * 1.3) * 0.16), blend("moss", "leaf", (index * 0.37) % 1));
  });
  const bulbs = repeat(10, (index) => {
    const share = index / 9;
    return move(lathe([[0, 0], [0.045, 0.04], [0.02, 0.09], [0, 0.1]], { sides: 7, crease: 60 }), -2.25 + share * 4.5, 2.4 - Math.sin(share * Math.PI * 3) ** 2 * 0.14, 1.55);
  });
  const pot = lathe([[0, 0], [0.17, 0], [0.23, 0.36], [0, 0.34]], { sides: 16 });
  const shrub = repeat(16, (index) => tint(turn(turn(move(scale(lathe([[0, 0], [0.09, 0.2], [0, 0.62]], { sides: 4, crease: 80 }), 1, 1, 0.4), 0, 0.02, 0), "x", 12 + (index % 4) * 13), "y", index * 137.5), blend("pine", "leaf", (index * 0.29) % 1)));
  return [
    part("wood-honey", boards),
    part("wood-paper", posts, beams),
    part("fabric-lagoon", move(seat(2.3), -0.5, 0.12, -1.15), move(turn(seat(1.5), "y", 90), -1.95, 0.12, 0.35)),
    part("wood-walnut", move(box(2.3, 0.16, 0.74, 0.02), -0.5, 0.22, -1.15), move(box(0.74, 0.16, 1.5, 0.02), -1.95, 0.22, 0.35), move(table, -0.3, 0.12, 0.25)),
    part("ceramic-rose", move(pot, 1.9, 0.12, -1.2), move(pot, 1.95, 0.12, 1.1)),
    part("fabric-rose", move(turn(cushion(0.4, 0.36, 0.12, 0.04, 0.03), "x", -18), 0.3, 0.55, -1.25)),
    { ...part("green-paper", vine, move(shrub, 1.9, 0.45, -1.2), move(shrub, 1.95, 0.45, 1.1)), material: "leaf" },
    { ...part("light-straw", bulbs), material: "lamp-light" },
  ];
}

export const models = {
  "exterior/coffee-kiosk": kiosk,
  "exterior/convenience-store": convenienceStore,
  "exterior/chicken-restaurant": chickenRestaurant,
  "exterior/school-basketball-campus": schoolCampus,
  "exterior/garden-lounge-terrace": loungeTerrace,
};
