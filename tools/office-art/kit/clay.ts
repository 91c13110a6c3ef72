import { MeshoptSimplifier } from "meshoptimizer";
import { mesh, split, type Mesh } from "./mesh.ts";
import { add, clamp, dot, length, sub, times, unit, type Vec } from "./vector.ts";

/** Clay: how far a point lies outside (above 0) or inside (below 0) of a form. */
export type Form = (at: Vec) => number;

export const ball = (middle: Vec, size: number | Vec): Form => (at) => {
  const from = sub(at, middle);
  if (typeof size === "number") return length(from) - size;
  const near = Math.hypot(...from.map((value, axis) => value / size[axis]!));
  const steep = Math.hypot(...from.map((value, axis) => value / size[axis]! ** 2));
  return steep ? (near * (near - 1)) / steep : -Math.min(...size);
};
/** A limb from one point to another, with a thickness for each end. */
export const limb = (from: Vec, to: Vec, start: number, end = start): Form => {
  const way = sub(to, from);
  const size = dot(way, way) || 1;
  return (at) => {
    const out = sub(at, from);
    const share = clamp(dot(out, way) / size);
    return length(sub(out, times(way, share))) - start - (end - start) * share;
  };
};
export const slab = (middle: Vec, size: Vec, round: number): Form => (at) => {
  const out = sub(at, middle).map((value, axis) => Math.abs(value) - size[axis]! / 2 + round);
  return Math.hypot(...out.map((value) => Math.max(0, value))) + Math.min(0, Math.max(...out)) - round;
};
export const above = (height: number): Form => (at) => height - at[1];
export const below = (height: number): Form => (at) => at[1] - height;

const meet = (a: number, b: number, soft: number) =>
  Math.min(a, b) - (soft ? Math.max(soft - Math.abs(a - b), 0) ** 2 / soft / 4 : 0);
/** Forms that flow into each other over the width `soft`. */
export const melt = (soft: number, ...forms: Form[]): Form => (at) =>
  forms.reduce((near, form) => meet(near, form(at), soft), 1e3);
/** What the first form keeps when the others are taken away. */
export const carve = (soft: number, form: Form, ...away: Form[]): Form => (at) =>
  away.reduce((near, other) => -meet(-near, other(at), soft), form(at));
/** Only what lies in all forms. */
export const within = (soft: number, ...forms: Form[]): Form => (at) =>
  forms.reduce((near, form) => -meet(-near, -form(at), soft), -1e3);
export const puff = (form: Form, by: number): Form => (at) => form(at) - by;
export const mirrored = (form: Form): Form => (at) => form([Math.abs(at[0]), at[1], at[2]]);

const slope = (form: Form, at: Vec): Vec =>
  unit([0, 1, 2].map((axis) => form(at.with(axis, at[axis]! + 0.001) as Vec) - form(at.with(axis, at[axis]! - 0.001) as Vec)) as Vec);
/** The nearest point on the form, for one that lies close to it. */
const settle = (form: Form, point: Vec) => sub(point, times(slope(form, point), form(point)));

/** Where a ray from `from` meets the form. So eyes and buttons lie on a face instead of in it. */
export function touch(form: Form, from: Vec, way: Vec): Vec {
  let at = from;
  for (let step = 0; step < 200 && form(at) > 1e-5; step++) at = add(at, times(way, form(at) * 0.7 + 1e-5));
  return at;
}

await MeshoptSimplifier.ready;

/** The form at each corner of the cells. Where a block of cells lies far from its surface, one question is enough. */
function sampled(form: Form, low: Vec, cell: number, [nx, ny, nz]: Vec): Float32Array {
  const values = new Float32Array(nx * ny * nz);
  const block = 4;
  for (let z = 0; z < nz; z += block)
    for (let y = 0; y < ny; y += block)
      for (let x = 0; x < nx; x += block) {
        const at = (dx: number, dy: number, dz: number): Vec => [low[0] + (x + dx - 1) * cell, low[1] + (y + dy - 1) * cell, low[2] + (z + dz - 1) * cell];
        const middle = form(at((block - 1) / 2, (block - 1) / 2, (block - 1) / 2));
        // Forms that were melted or stretched tell a little more than the true distance.
        const isFar = Math.abs(middle) > block * cell * 1.6;
        for (let dz = 0; dz < Math.min(block, nz - z); dz++)
          for (let dy = 0; dy < Math.min(block, ny - y); dy++)
            for (let dx = 0; dx < Math.min(block, nx - x); dx++)
              values[x + dx + (y + dy + (z + dz) * ny) * nx] = isFar ? middle : form(at(dx, dy, dz));
      }
  return values;
}

/**
 * The skin of a form, first from cells of the size `cell`, then thinned out to `triangles` where it is flat. What has to
 * bend needs corners also where it is straight: edges longer than `longest` are halved again.
 */
export function cast(form: Form, low: Vec, high: Vec, cell: number, triangles: number, longest = Infinity): Mesh {
  const [nx, ny, nz] = sub(high, low).map((size) => Math.ceil(size / cell) + 3) as Vec;
  const steps = [1, nx, nx * ny];
  const cellAt = (index: number): Vec => [index % nx, Math.floor(index / nx) % ny, Math.floor(index / nx / ny)];
  const corner = (index: number) => add(low, times(sub(cellAt(index), [1, 1, 1]), cell));
  const values = sampled(form, low, cell, [nx, ny, nz]);
  const isLast = (index: number) => cellAt(index).some((place, axis) => place === [nx, ny, nz][axis]! - 1);

  // One point in each cell that the surface passes, in the middle of where it cuts the cell's edges.
  const points: Vec[] = [];
  const pointOf = new Int32Array(values.length).fill(-1);
  const ends = [0, 1, 2, 3, 4, 5, 6, 7].map((bits): Vec => [bits & 1, (bits >> 1) & 1, (bits >> 2) & 1]);
  const edges = ends.flatMap((_, a) => [1, 2, 4].filter((bit) => !(a & bit)).map((bit) => [a, a | bit] as const));
  for (let index = 0; index < values.length; index++) {
    if (isLast(index)) continue;
    const at = ends.map((end) => values[index + dot(end, steps as Vec)]!);
    const cuts = edges.filter(([a, b]) => at[a]! < 0 !== at[b]! < 0);
    if (!cuts.length) continue;
    const sum = cuts.reduce<Vec>((total, [a, b]) => {
      const share = at[a]! / (at[a]! - at[b]!);
      return add(total, add(times(ends[a]!, 1 - share), times(ends[b]!, share)));
    }, [0, 0, 0]);
    let point = add(corner(index), times(sum, cell / cuts.length));
    for (let step = 0; step < 3; step++) point = settle(form, point);
    pointOf[index] = points.push(point) - 1;
  }
  const faces: number[] = [];
  for (let here = 0; here < values.length; here++) {
    if (isLast(here) || cellAt(here).includes(0)) continue;
    const isInside = values[here]! < 0;
    for (const axis of [0, 1, 2]) {
      if (isInside === values[here + steps[axis]!]! < 0) continue;
      const [u, v] = [steps[(axis + 1) % 3]!, steps[(axis + 2) % 3]!];
      const around = [here - u - v, here - v, here, here - u].map((cellIndex) => pointOf[cellIndex]!);
      const [a, b, c, d] = (isInside ? around : around.toReversed()) as [number, number, number, number];
      faces.push(a, b, c, a, c, d);
    }
  }

  const flat = new Float32Array(points.flat());
  const normals = new Float32Array(points.flatMap((point) => slope(form, point)));
  const count = Math.min(triangles * 3, faces.length);
  const weights = [0.6, 0.6, 0.6];
  const [kept] = MeshoptSimplifier.simplifyWithAttributes(new Uint32Array(faces), flat, 3, normals, 3, weights, null, count, 1);
  const used = [...new Set(kept)];
  const numbers = new Map(used.map((old, index) => [old, index]));
  const corners = Array.from(kept, (old) => numbers.get(old)!);
  const thinned = Array.from({ length: corners.length / 3 }, (_, index) => corners.slice(index * 3, index * 3 + 3) as Vec);
  const places = used.map((old) => points[old]!);
  const thin = split(mesh(places, thinned, places), longest);
  const laid = thin.points.map((point) => settle(form, point));
  return mesh(laid, thin.triangles, laid.map((point) => slope(form, point)));
}
