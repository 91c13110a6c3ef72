import { join, mesh, move, pair, repeat, turn, type Mesh } from "../kit/mesh.ts";
import { box, lathe, skin } from "../kit/shapes.ts";
import { dyed, part } from "../kit/thing.ts";
import type { Vec } from "../kit/vector.ts";
import type { Part } from "../kit/write.ts";
import type { Colour } from "../palette.ts";

const up: Vec = [0, 1, 0];
/** A flat piece between two lines of points, its face up. */
const strip = (inner: Vec[], outer: Vec[]): Mesh => {
  const triangles = inner.slice(1).flatMap((_, index): Mesh["triangles"] => {
    const [a, b, c, d] = [index, index + 1, inner.length + index, inner.length + index + 1];
    return [[a, c, b], [b, c, d]];
  });
  return mesh([...inner, ...outer], triangles, [...inner, ...outer].map(() => up));
};

/** Asphalt of 5.6 m between two kerbs: along x, its top at y 0, which is the origin that the scene places. */
function straight(): Part[] {
  const plane = (x: number, z: number, w: number, d: number, y: number) => strip([[x, y, z], [x + w, y, z]], [[x, y, z + d], [x + w, y, z + d]]);
  const bed = (z: number, w: number) => move(box(6, 0.1, w, 0), 0, -0.04, z);
  return [
    { ...part("wall-pewter", plane(-3, -2.82, 6, 5.64, 0), move(box(6, 0.04, 5.64, 0), 0, -0.0401, 0)), material: "asphalt" },
    { ...part("wall-stone", bed(-2.91, 0.18), bed(2.91, 0.18)), material: "metalconcrete" },
    { ...part("paper-paper", [-1.5, 1.5].map((x) => plane(x - 0.65, -0.05, 1.3, 0.1, 0.004)), [-2.68, 2.6].map((z) => plane(-3, z, 6, 0.07, 0.004))), material: "streetdecals" },
  ];
}

function curve(): Part[] {
  const arc = (radius: number, y: number, from = 0, to = 1, steps = 24): Vec[] =>
    Array.from({ length: steps + 1 }, (_, step) => {
      const angle = (from + ((to - from) * step) / steps) * (Math.PI / 2);
      return [Math.cos(angle) * radius, y, Math.sin(angle) * radius];
    });
  const band = (inner: number, outer: number, y: number, from = 0, to = 1, steps = 24) => {
    const made = strip(arc(inner, y, from, to, steps), arc(outer, y, from, to, steps));
    return { ...made, triangles: made.triangles.map(([a, b, c]): [number, number, number] => [a, c, b]) };
  };
  const kerb = (inner: number, outer: number) => skin([arc(inner, -0.04), arc(inner, 0.06), arc(outer, 0.06), arc(outer, -0.04)], 20, false);
  return [
    { ...part("wall-pewter", band(3.18, 8.82, 0)), material: "asphalt" },
    { ...part("wall-stone", kerb(3, 3.18), kerb(8.82, 9)), material: "metalconcrete" },
    { ...part("paper-paper", repeat(3, (dash) => band(5.95, 6.05, 0.004, 0.07 + dash * 0.33, 0.27 + dash * 0.33, 6)), band(3.4, 3.47, 0.004), band(8.53, 8.6, 0.004)), material: "streetdecals" },
  ];
}

interface Car {
  colour: Colour;
  /** The outline from the side, from the tail to the front: height of the body at each place along z. */
  body: [number, number][];
  /** The cabin's foot and roof: z of tail and front at both heights. */
  cabin: { foot: [number, number]; roof: [number, number]; low: number; high: number };
  sign?: Colour;
  band?: Colour;
}

function car({ colour, body, cabin, sign, band }: Car): Part[] {
  /** A section across the car, rounded towards its sides. */
  const section = (z: number, low: number, high: number, half: number): Vec[] =>
    [[-0.92, 0], [-1, 0.25], [-1, 0.68], [-0.9, 0.94], [-0.7, 1], [0.7, 1], [0.9, 0.94], [1, 0.68], [1, 0.25], [0.92, 0]].map(([x, y]) => [x! * half, low + (high - low) * y!, z]);
  const rings = body.map(([z, high], index) => section(z, 0.22, high, index === 0 || index === body.length - 1 ? 0.76 : 0.85));
  const cap = (ring: Vec[]) => ring.map((): Vec => [0, 0.5, ring[0]![2]]);
  const shell = skin([cap(rings.at(-1)!), ...rings.toReversed(), cap(rings[0]!)], 50);
  const { foot, roof, low, high } = cabin;
  const glassRing = (y: number, [back, front]: [number, number], half: number): Vec[] =>
    [[-half, back + 0.08], [-half * 0.9, back], [half * 0.9, back], [half, back + 0.08], [half, front - 0.08], [half * 0.9, front], [-half * 0.9, front], [-half, front - 0.08]].map(([x, z]) => [x!, y, z!]).toReversed() as Vec[];
  const glass = skin([glassRing(low, foot, 0.77), glassRing(high - 0.06, roof, 0.64)], 30);
  const top = skin([glassRing(high - 0.07, roof, 0.655), glassRing(high - 0.02, [roof[0] + 0.03, roof[1] - 0.03], 0.64), glassRing(high, [roof[0] + 0.12, roof[1] - 0.12], 0.52), glassRing(high, [roof[0] + 0.12, roof[1] - 0.12], 0.52).map((): Vec => [0, high, (roof[0] + roof[1]) / 2])], 50);
  const pillars = pair(join([[foot[0], roof[0]], [(foot[0] + foot[1]) / 2 - 0.05, (roof[0] + roof[1]) / 2 - 0.03], [foot[1], roof[1]]].map(([a, b], index) => {
    const inset = index === 0 ? 0.06 : index === 2 ? -0.06 : 0;
    const [from, to]: [Vec, Vec] = [[0.765, low, a! + inset], [0.645, high - 0.06, b! + inset]];
    return post(from, to);
  })));
  const wheel = join(dyed("ink", lathe([[0, 0], [0.26, 0], [0.31, 0.05], [0.31, 0.15], [0.26, 0.2], [0, 0.2]], { sides: 18 })), dyed("pewter", move(lathe([[0, 0], [0.17, 0], [0.13, 0.02], [0, 0.02]], { sides: 10 }), 0, 0.2, 0)));
  const wheels = [-1.06, 1.08].flatMap((z) => [-1, 1].map((side) => move(turn(wheel, "z", side * -90), side * 0.645, 0.31, z)));
  const lamp = (z: number) => pair(move(turn(lathe([[0, 0], [0.09, 0], [0.07, 0.03], [0, 0.035]], { sides: 12 }), "x", z > 0 ? 90 : -90), 0.55, 0.6, z));
  return [
    part(`metal-${colour}`, shell, top, pillars),
    part("glass-slate", glass),
    part("plastic-paper", wheels, dyed("slate", [-1.69, 1.62].map((z) => move(box(1.5, 0.14, 0.12, 0.04), 0, 0.28, z)))),
    part("light-paper", lamp(1.655)),
    part("light-clay", lamp(-1.7)),
    ...(sign ? [part(`light-${sign}`, move(box(0.42, 0.12, 0.2, 0.03), 0, high - 0.005, (roof[0] + roof[1]) / 2))] : []),
    ...(band ? [part(`plastic-${band}`, pair(move(box(0.012, 0.15, 2.7, 0), 0.852, 0.56, -0.06)))] : []),
  ];
}
function post([ax, ay, az]: Vec, [bx, by, bz]: Vec): Mesh {
  const ring = (x: number, y: number, z: number): Vec[] => [[x - 0.03, y, z - 0.035], [x - 0.03, y, z + 0.035], [x + 0.014, y, z + 0.035], [x + 0.014, y, z - 0.035]];
  return skin([ring(ax, ay, az), ring(bx, by, bz)], 20);
}

export const models = {
  "exterior/city-road-2lane": straight,
  "exterior/city-road-curve-2lane": curve,
  "traffic/car-hatch": () =>
    car({ colour: "lagoon", body: [[-1.68, 0.72], [-1.55, 0.9], [-1.2, 0.96], [0.6, 0.92], [1.3, 0.8], [1.62, 0.62]], cabin: { foot: [-1.5, 0.85], roof: [-1.15, 0.2], low: 0.88, high: 1.42 } }),
  "traffic/car-van": () =>
    car({ colour: "paper", body: [[-1.68, 1], [-1.62, 1.1], [-1, 1.12], [0.9, 1.08], [1.35, 0.92], [1.62, 0.7]], cabin: { foot: [-1.6, 1.2], roof: [-1.5, 0.72], low: 1.05, high: 1.8 }, band: "clay" }),
  "traffic/car-cab": () =>
    car({ colour: "straw", body: [[-1.68, 0.7], [-1.58, 0.84], [-1.15, 0.9], [0.6, 0.9], [1.25, 0.8], [1.62, 0.62]], cabin: { foot: [-1.05, 0.8], roof: [-0.72, 0.3], low: 0.86, high: 1.31 }, sign: "paper", band: "slate" }),
};
