import { join, move, repeat, turn } from "../kit/mesh.ts";
import { box, lathe, plate, tube } from "../kit/shapes.ts";
import { detail, part } from "../kit/thing.ts";
import type { Part } from "../kit/write.ts";
import type { Colour } from "../palette.ts";
import { bar, door, flatRoof, flowerBox, gableBody, gableRoof, windows, type Opening } from "./pieces.ts";

/** Two floors and a steep roof; its front looks to +z. */
function townhouse(wall: Colour, roof: Colour, entry: Colour): Part[] {
  const [wide, deep, eaves, ridge] = [4.7, 4.3, 4.25, 6.25];
  const front = deep / 2;
  const openings: Opening[] = [[-1.45, 2.55, 0.85, 1.2], [0, 2.55, 0.85, 1.2], [1.45, 2.55, 0.85, 1.2], [-1.25, 0.75, 1.15, 1.3], [0, 4.55, 0.6, 0.72]];
  return [
    part(`wall-${wall}`, gableBody(wide, deep, eaves, ridge)),
    part(`wall-${roof}`, gableRoof(wide, deep, eaves, ridge)),
    part("wall-stone", box(wide + 0.12, 0.34, deep + 0.12, 0.03), move(box(1.25, 0.17, 0.62, 0.03), 1.25, 0, front + 0.25)),
    part("wall-clay", move(box(0.5, 1.25, 0.5, 0.03), -1.35, 5.05, -0.9), move(box(0.6, 0.12, 0.6, 0.02), -1.35, 6.26, -0.9)),
    ...windows(front, openings),
    ...windows(wide / 2, [[-0.9, 0.9, 0.8, 1.1], [0.9, 2.6, 0.8, 1.1], [0.9, 0.9, 0.8, 1.1]], "paper", 90),
    ...door(front, [1.25, 0.3, 0.95, 2], entry),
    detail("details", "wood-paper", move(box(1.3, 0.1, 0.75, 0.03), 1.25, 2.42, front + 0.3)),
    ...flowerBox(-1.25, 0.5, front + 0.2, 1.2),
  ];
}

/** A flat roof with a terrace, and a balcony over the door. */
function balconyHouse(): Part[] {
  const [wide, deep, high] = [4.8, 4.2, 5.6];
  const front = deep / 2;
  const rail = (long: number, posts: number) => join(move(box(long, 0.06, 0.06, 0.015), 0, 0.85, 0), repeat(posts, (index) => move(box(0.035, 0.85, 0.035, 0), (index / (posts - 1) - 0.5) * long, 0, 0)));
  return [
    part("wall-mist", box(wide, high, deep, 0.03)),
    part("wall-paper", move(box(wide + 0.2, 0.2, deep + 0.2, 0.04), 0, high, 0), move(box(wide + 0.08, 0.12, deep + 0.08, 0.02), 0, 2.75, 0)),
    part("wall-stone", box(wide + 0.12, 0.34, deep + 0.12, 0.03), move(box(1.3, 0.17, 0.5, 0.03), -1.2, 0, front + 0.2)),
    part("wall-clay", move(box(1.7, 0.9, 1.5, 0.03), -1.2, high + 0.18, -1), move(box(1.85, 0.1, 1.65, 0.02), -1.2, high + 1, -1)),
    ...flatRoof(wide + 0.1, deep + 0.1, high + 0.2, 0),
    ...windows(front, [[0.2, 0.8, 1.1, 1.35], [1.6, 0.8, 1.1, 1.35], [-1.3, 3.4, 0.9, 1.3]]),
    ...windows(wide / 2, [[-0.9, 0.9, 0.8, 1.2], [0.9, 3.4, 0.8, 1.2], [0.9, 0.9, 0.8, 1.2], [-0.9, 3.4, 0.8, 1.2]], "paper", 90),
    ...door(front, [-1.2, 0.3, 1, 2.05], "petrol"),
    ...door(front, [0.9, 2.95, 1.3, 2.05], "mist"),
    detail("details", "wood-paper", move(box(2.6, 0.14, 0.5, 0.02), 0.9, 2.8, front + 0.2)),
    detail("details", "metal-slate", move(rail(2.5, 13), 0.9, 2.94, front + 0.42), [-0.35, 2.15].map((x) => move(turn(rail(0.42, 3), "y", 90), x, 2.94, front + 0.21))),
    ...flowerBox(0.9, 2.94, front + 0.3, 0.9, 5, "clay"),
    ...flowerBox(1.2, high + 0.2, front - 0.3, 1.6, 6, "straw"),
  ];
}

function barn(): Part[] {
  const [wide, deep, eaves, knee, ridge] = [6.8, 5.4, 3, 4.9, 6.1];
  const front = deep / 2;
  const outline: [number, number][] = [[-wide / 2, 0], [wide / 2, 0], [wide / 2, eaves], [wide * 0.3, knee], [0, ridge], [-wide * 0.3, knee], [-wide / 2, eaves]];
  const slope = ([ax, ay]: [number, number], [bx, by]: [number, number]) => {
    const board = turn(box(Math.hypot(bx - ax, by - ay) + 0.3, 0.14, deep + 0.6, 0.04), "z", (Math.atan2(by - ay, bx - ax) * 180) / Math.PI);
    return move(board, (ax + bx) / 2, (ay + by) / 2, 0);
  };
  const cross = (x: number, y: number, w: number, h: number) => {
    const long = Math.hypot(w, h) - 0.1;
    const angle = (Math.atan2(h, w) * 180) / Math.PI;
    return join(
      [-1, 1].map((side) => move(turn(move(box(long, 0.11, 0.05, 0), 0, -0.055, 0), "z", side * angle), x, y + h / 2, front + 0.1)),
      [0, h - 0.12].map((up) => bar(front, [x, y + up, w, 0.12], 0.12)),
      [-1, 1].map((side) => bar(front, [x + side * (w / 2 - 0.06), y, 0.12, h], 0.12)),
    );
  };
  const boards = repeat(21, (index) => bar(front, [(index - 10) * 0.32, 0.2, 0.03, eaves - 0.2], 0.02));
  return [
    part("wall-clay", plate(outline, deep, 0.03)),
    part("wall-slate", slope([wide * 0.3, knee], [wide / 2 + 0.2, eaves - 0.1]), slope([-wide / 2 - 0.2, eaves - 0.1], [-wide * 0.3, knee]), slope([0, ridge], [wide * 0.3, knee]), slope([-wide * 0.3, knee], [0, ridge])),
    part("wall-stone", box(wide + 0.14, 0.22, deep + 0.14, 0.03)),
    detail("details", "wood-clay", bar(front, [-0.75, 0.2, 1.5, 2.5], 0.07), bar(front, [0.75, 0.2, 1.5, 2.5], 0.07), boards),
    detail("details", "wood-paper", cross(-0.75, 0.2, 1.46, 2.5), cross(0.75, 0.2, 1.46, 2.5), cross(0, 3.6, 1, 1)),
    ...windows(wide / 2, [[-1.5, 1.1, 0.8, 0.8], [0.2, 1.1, 0.8, 0.8], [1.7, 1.1, 0.8, 0.8]], "paper", 90),
    detail("details", "fabric-straw", move(turn(lathe([[0, 0], [0.45, 0], [0.45, 0.8], [0, 0.8]], { sides: 16, round: 0.05 }), "z", 90), 3.4, 0.45, 3.1)),
  ];
}

function siloHouse(): Part[] {
  const [wide, deep, eaves, ridge] = [3.3, 4.4, 3, 4.9];
  const shift = (parts: Part[]) => parts.map((one) => ({ ...one, mesh: move(one.mesh, 1.1, 0, 0.2) }));
  const silo = lathe([[0, 0], [1.22, 0], [1.22, 5.9], [0, 5.9]], { sides: 28 });
  const dome = lathe([[1.3, 0], [1.2, 0.5], [0.85, 1.05], [0.3, 1.38], [0, 1.42]], { sides: 28, round: 0.3, crease: 60 });
  const rings = [0.9, 2.1, 3.3, 4.5, 5.6].map((y) => move(lathe([[1.2, 0], [1.27, 0], [1.27, 0.08], [1.2, 0.08]], { sides: 28 }), 0, y, 0));
  const ladder = join([-0.15, 0.15].map((x) => tube([[x, 0, 1.3], [x, 5.8, 1.3]], 0.02, { sides: 4 })), repeat(15, (index) => move(box(0.3, 0.03, 0.03, 0), 0, 0.3 + index * 0.38, 1.3)));
  const place = (mesh: ReturnType<typeof box>) => move(mesh, -1.65, 0, -0.5);
  return [
    part("wall-paper", move(gableBody(wide, deep, eaves, ridge), 1.1, 0, 0.2)),
    part("wall-moss", move(gableRoof(wide, deep, eaves, ridge, 7), 1.1, 0, 0.2)),
    part("wall-plaster", place(silo)),
    part("wall-lagoon", place(move(dome, 0, 5.88, 0))),
    part("metal-pewter", place(join(rings)), place(ladder)),
    part("wall-stone", move(box(wide + 0.1, 0.3, deep + 0.1, 0.02), 1.1, 0, 0.2)),
    ...shift(windows(deep / 2, [[-0.85, 0.9, 0.8, 1.1], [0, 3.2, 0.7, 0.8]])),
    ...shift(door(deep / 2, [0.75, 0.28, 0.85, 1.95], "moss")),
    ...shift(windows(wide / 2, [[-1, 0.95, 0.8, 1.05], [0.9, 0.95, 0.8, 1.05]], "paper", 90)),
  ];
}

function midrise(): Part[] {
  const [wide, deep, floors, storey] = [8.6, 7.6, 5, 2.7];
  const foot = 2.1;
  const front = deep / 2;
  const levels = Array.from({ length: floors }, (_, floor) => foot + 0.35 + floor * storey);
  const panes = levels.flatMap((y) => [-3.1, -1.05, 1.05, 3.1].map((x): Opening => [x, y + 0.45, 1.35, 1.55]));
  const glass = (z: number, turned: number, all: Opening[], shift: number) => {
    const place = (mesh: ReturnType<typeof box>) => (turned ? turn(mesh, "y", turned) : mesh);
    const lit = all.map((one, index) => ({ mesh: place(bar(z, one, 0.03)), isLit: (index * 7 + shift) % 5 > 1 }));
    return [
      detail("details", "light-mist", lit.filter(({ isLit }) => isLit).map(({ mesh }) => mesh)),
      detail("details", "glass-slate", lit.filter(({ isLit }) => !isLit).map(({ mesh }) => mesh)),
      detail("details", "wall-paper", all.map(([x, y, w]) => place(bar(z, [x, y - 0.1, w + 0.16, 0.1], 0.12)))),
      detail("details", "metal-slate", all.map(([x, y, , h]) => place(bar(z, [x, y, 0.05, h], 0.045)))),
    ];
  };
  return [
    part("wall-linen", move(box(wide, floors * storey + 0.5, deep, 0.04), 0, foot, 0)),
    part("wall-stone", box(wide + 0.2, foot + 0.1, deep + 0.2, 0.05), move(box(wide + 0.3, 0.22, deep + 0.3, 0.04), 0, foot + floors * storey + 0.45, 0)),
    part("wall-paper", levels.slice(1).map((y) => move(box(wide + 0.08, 0.12, deep + 0.08, 0.02), 0, y - 0.06, 0))),
    part("wall-pewter", move(box(2.6, 1, 2.4, 0.03), -1.4, foot + floors * storey + 0.6, -1), [1.4, 2.4].map((x) => move(box(0.7, 0.5, 0.7, 0.04), x, foot + floors * storey + 0.6, 0.6))),
    ...glass(front, 0, panes, 1),
    ...glass(wide / 2, 90, levels.flatMap((y) => [-2.3, 0, 2.3].map((x): Opening => [x, y + 0.45, 1.3, 1.55])), 3),
    ...glass(front + 0.1, 0, [[-2.7, 0.35, 2.5, 1.4], [2.7, 0.35, 2.5, 1.4]], 2),
    ...door(front + 0.1, [0, 0, 1.5, 1.85], "petrol"),
    detail("details", "metal-slate", move(box(2.4, 0.1, 1, 0.02), 0, 2, front + 0.4)),
  ];
}

export const models = {
  "exterior/townhouse-gable": () => townhouse("rose", "slate", "petrol"),
  "exterior/townhouse-balcony": balconyHouse,
  "exterior/farm-big-barn": barn,
  "exterior/farm-silo-house": siloHouse,
  "exterior/city-midrise": midrise,
};
