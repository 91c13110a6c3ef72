import { join, mesh, move, scale, smooth, type Mesh } from "./mesh.ts";
import { add, cross, dot, length, mix, sub, times, unit, type Vec } from "./vector.ts";

/**
 * A box with round edges that stands on y = 0. With one step an edge is a single slanted strip that only looks round,
 * because the faces keep their normals: 44 triangles, for nearly everything. Two or three steps are for close views,
 * and no rounding at all (12 triangles) is for small things in crowds, such as books.
 */
export function box(width: number, height: number, depth: number, round = 0.02, steps = 1): Mesh {
  const radius = Math.min(round, width / 2.02, height / 2.02, depth / 2.02);
  const inner: Vec = [width / 2 - radius, height / 2 - radius, depth / 2 - radius];
  const points: Vec[] = [];
  const normals: Vec[] = [];
  const triangles: Mesh["triangles"] = [];
  const known = new Map<string, number>();
  /** A point of the small ball in one of the eight corners; `way` counts its steps towards x, y and z. */
  const corner = (side: number[], way: number[]) => {
    const key = [...side, ...way].join(" ");
    if (!known.has(key)) {
      const bent = unit(way.map((part) => Math.sin((part / steps) * (Math.PI / 2))) as Vec);
      const normal = bent.map((part, axis) => part * side[axis]!) as Vec;
      known.set(key, normals.push(normal) - 1);
      points.push(normal.map((part, axis) => part * radius + side[axis]! * inner[axis]!) as Vec);
    }
    return known.get(key)!;
  };
  const face = (...around: number[]) => {
    const [a, b, c] = around.map((index) => points[index]!) as [Vec, Vec, Vec];
    const outwards = around.reduce<Vec>((sum, index) => add(sum, normals[index]!), [0, 0, 0]);
    const seen = dot(cross(sub(b, a), sub(c, a)), outwards) > 0 ? around : around.toReversed();
    for (let last = 2; last < seen.length; last++) triangles.push([seen[0]!, seen[last - 1]!, seen[last]!]);
  };
  const signs = [-1, 1];
  for (const axis of [0, 1, 2])
    for (const side of signs) {
      const at = (first: number, second: number) =>
        corner([first, second].toSpliced(axis, 0, side), [0, 0].toSpliced(axis, 0, steps));
      face(at(-1, -1), at(1, -1), at(1, 1), at(-1, 1));
    }
  const pairs = round ? signs.flatMap((first) => signs.map((second) => [first, second])) : [];
  for (const axis of [0, 1, 2])
    for (const sides of pairs) {
      // The edge along this axis is a strip between two corners.
      const at = (end: number, step: number) =>
        corner(sides.toSpliced(axis, 0, end), [step, steps - step].toSpliced(axis, 0, 0));
      for (let step = 0; step < steps; step++) face(at(-1, step), at(1, step), at(1, step + 1), at(-1, step + 1));
    }
  for (const side of pairs.flatMap((two) => signs.map((third) => [...two, third]))) {
    const at = (a: number, b: number) => corner(side, [a, b, steps - a - b]);
    for (let i = 0; i < steps; i++)
      for (let j = 0; i + j < steps; j++) {
        face(at(i, j), at(i + 1, j), at(i, j + 1));
        if (i + j + 2 <= steps) face(at(i + 1, j), at(i + 1, j + 1), at(i, j + 1));
      }
  }
  return move(mesh(points, triangles, normals), 0, height / 2, 0);
}

/** A line whose inner corners are rounded. In lathes and tubes this makes the difference between a part and a thing. */
export function soften(line: Vec[], radius: number, steps = 3): Vec[] {
  return line.flatMap((point, index) => {
    const [before, after] = [line[index - 1], line[index + 1]];
    if (!before || !after || !radius) return [point];
    const reach = Math.min(radius, length(sub(before, point)) * 0.48, length(sub(after, point)) * 0.48);
    const [from, to] = [before, after].map((other) => add(point, times(unit(sub(other, point)), reach))) as [Vec, Vec];
    return Array.from({ length: steps + 1 }, (_, step) => {
      const share = step / steps;
      const ends = add(times(from, (1 - share) ** 2), times(to, share ** 2));
      return add(ends, times(point, 2 * share * (1 - share)));
    });
  });
}

/** Rings of equally many points, joined to a skin. Rings without any width close it. */
export function skin(rings: Vec[][], crease = 40, isClosed = true): Mesh {
  const sides = rings[0]!.length;
  const triangles: Mesh["triangles"] = [];
  for (let ring = 0; ring + 1 < rings.length; ring++)
    for (let side = 0; side < (isClosed ? sides : sides - 1); side++) {
      const [a, b] = [ring * sides + side, ring * sides + ((side + 1) % sides)];
      triangles.push([a, b, b + sides], [a, b + sides, a + sides]);
    }
  return smooth(mesh(rings.flat(), triangles, rings.flat()), crease);
}

/** Points around a middle, as many as there are sides, from the direction `x` towards the direction `y`. */
const circle = (sides: number, middle: Vec, x: Vec, y: Vec): Vec[] =>
  Array.from({ length: sides }, (_, side) => {
    const angle = (side / sides) * Math.PI * 2;
    return add(middle, add(times(x, Math.cos(angle)), times(y, Math.sin(angle))));
  });

/** Turns an outline of [radius, height] around the y axis. Begin and end at radius 0 to close it. */
export function lathe(outline: [number, number][], { sides = 20, round = 0, crease = 40 } = {}): Mesh {
  const line = soften(outline.map(([radius, height]) => [radius, height, 0]), round, 2);
  return skin(line.map(([radius, height]) => circle(sides, [0, height, 0], [radius, 0, 0], [0, 0, -radius])), crease);
}

/** A tube along a line, as thick as `radius` says for each share of its way. Its ends are closed and a little round. */
export function tube(line: Vec[], radius: number | ((share: number) => number), { sides = 8, round = 0 } = {}): Mesh {
  const way = soften(line, round);
  const steps = way.map((point, index) => (index ? length(sub(point, way[index - 1]!)) : 0));
  const total = steps.reduce((sum, step) => sum + step);
  let side: Vec = Math.abs(unit(sub(way[1]!, way[0]!))[1]) > 0.9 ? [1, 0, 0] : [0, 1, 0];
  let gone = 0;
  const rings = way.flatMap((point, index) => {
    const ahead = unit(sub(way[Math.min(index + 1, way.length - 1)]!, way[Math.max(index - 1, 0)]!));
    side = unit(sub(side, times(ahead, dot(side, ahead))));
    gone += steps[index]!;
    const own = typeof radius === "function" ? radius(gone / total) : radius;
    const ring = (size: number, shift: number) =>
      circle(sides, add(point, times(ahead, shift)), times(side, size), times(cross(ahead, side), size));
    if (index === 0) return [ring(0, 0), ring(own * 0.75, 0), ring(own, own * 0.25)];
    return index === way.length - 1 ? [ring(own, -own * 0.25), ring(own * 0.75, 0), ring(0, 0)] : [ring(own, 0)];
  });
  return skin(rings, 50);
}

/** A plate with a convex outline in x and y, counted against the clock, and slanted edges towards both faces. */
export function plate(outline: [number, number][], depth: number, edge = 0.01): Mesh {
  const inset = outline.map(([x, y], index): [number, number] => {
    const [[bx, by], [ax, ay]] = [outline.at(index - 1)!, outline[(index + 1) % outline.length]!];
    const [into, out] = [unit([x - bx, y - by, 0]), unit([ax - x, ay - y, 0])];
    const far = edge / (1 + dot(into, out));
    return [x - (into[1] + out[1]) * far, y + (into[0] + out[0]) * far];
  });
  const ring = (line: [number, number][], z: number) => line.map(([x, y]): Vec => [x, y, z]);
  const middle = inset.reduce(([sx, sy], [x, y]) => [sx + x / inset.length, sy + y / inset.length], [0, 0]);
  const [cap, half] = [inset.map(() => middle), depth / 2];
  const back = [ring(cap, -half), ring(inset, -half), ring(outline, edge - half)];
  return skin([...back, ring(outline, half - edge), ring(inset, half), ring(cap, half)], 30);
}

/** A thin surface: `at` tells where each share of its width and length lies. For leaves; both of its sides are drawn. */
export const sheet = (at: (across: number, along: number) => Vec, columns: number, rows: number): Mesh => {
  const row = (along: number) => Array.from({ length: columns + 1 }, (_, column) => at(column / columns, along));
  return skin(Array.from({ length: rows + 1 }, (_, index) => row(index / rows)), 180, false);
};

/** A leaf that grows along +z from the origin, bends down and is folded along its middle. */
export const leaf = (long: number, wide: number, bend = 0.4, fold = 0.2): Mesh =>
  sheet(
    (across, along) => {
      const side = (0.5 - across) * wide * Math.sin(Math.PI * along ** 0.75) ** 0.8;
      const drop = bend * along ** 2;
      return [side, Math.abs(side) * fold - drop * long * 0.6, long * along * (1 - drop * 0.35)];
    },
    2,
    5,
  );

/** Something soft: a box with swollen sides. */
export function cushion(width: number, height: number, depth: number, swell = 0.02, round = 0.05): Mesh {
  const half: Vec = [width / 2, height / 2, depth / 2];
  const shape = (cube: Vec): Vec => {
    const from = cube.map((value, axis) => value * half[axis]!) as Vec;
    const core = from.map((value, axis) => Math.sign(value) * Math.min(Math.abs(value), Math.max(0, half[axis]! - round))) as Vec;
    const out = sub(from, core);
    const rounded = add(core, times(unit(out), Math.min(round, length(out))));
    const [x, y, z] = cube.map((value) => 1 - value ** 2) as Vec;
    return rounded.map((value, axis) => value + cube[axis]! ** 3 * swell * [y * z, x * z, x * y][axis]!) as Vec;
  };
  // Denser towards the edges, where the rounding needs it.
  const dense = (share: number) => mix(share * 2 - 1, Math.sin((share - 0.5) * Math.PI), 0.7);
  const face = (at: (u: number, v: number) => Vec) => sheet((across, along) => shape(at(dense(across), dense(along))), 5, 5);
  const [top, front, side] = [face((u, v) => [u, 1, -v]), face((u, v) => [u, v, 1]), face((u, v) => [1, v, -u])];
  const whole = join(top, front, side, scale(top, 1, -1, 1), scale(front, 1, 1, -1), scale(side, -1, 1, 1));
  return move(smooth(whole, 180), 0, height / 2, 0);
}
