import type { Mesh } from "./mesh.ts";

/** Triangles in a tree of boxes, all in flat lists: baking asks them some hundred million questions. */
export interface Triangles {
  /** Nine numbers each: a corner, and the ways from it to the other two. */
  corners: Float64Array;
  /** Six numbers for each box. */
  boxes: Float64Array;
  /** Two for each box: first triangle and how many, or, below zero, the second half; the first half follows directly. */
  spans: Int32Array;
}

export function treeOf(parts: readonly Mesh[]): Triangles {
  const flat: number[] = [];
  for (const { points, triangles } of parts)
    for (const [a, b, c] of triangles) flat.push(...points[a]!, ...points[b]!, ...points[c]!);
  const count = flat.length / 9;
  const order = Array.from({ length: count }, (_, index) => index);
  const boxes: number[] = [];
  const spans: number[] = [];
  const middle = (index: number, axis: number) => flat[index * 9 + axis]! + flat[index * 9 + axis + 3]! + flat[index * 9 + axis + 6]!;
  const grow = (from: number, to: number) => {
    const box = spans.length / 2;
    const bounds = [Infinity, Infinity, Infinity, -Infinity, -Infinity, -Infinity];
    for (let at = from; at < to; at++)
      for (let part = 0; part < 9; part++) {
        const value = flat[order[at]! * 9 + part]!;
        bounds[part % 3] = Math.min(bounds[part % 3]!, value);
        bounds[(part % 3) + 3] = Math.max(bounds[(part % 3) + 3]!, value);
      }
    boxes.push(...bounds);
    spans.push(from, to - from);
    if (to - from <= 4) return;
    const size = [0, 1, 2].map((axis) => bounds[axis + 3]! - bounds[axis]!);
    const axis = size.indexOf(Math.max(...size));
    const sorted = order.slice(from, to).sort((one, other) => middle(one, axis) - middle(other, axis) || one - other);
    for (const [index, triangle] of sorted.entries()) order[from + index] = triangle;
    const half = (from + to) >> 1;
    grow(from, half);
    spans[box * 2] = spans.length / 2;
    spans[box * 2 + 1] = -1;
    grow(half, to);
  };
  grow(0, count);
  const corners = new Float64Array(count * 9);
  for (const [place, triangle] of order.entries())
    for (let part = 0; part < 9; part++)
      corners[place * 9 + part] = flat[triangle * 9 + part]! - (part < 3 ? 0 : flat[triangle * 9 + (part % 3)]!);
  return { corners, boxes: new Float64Array(boxes), spans: new Int32Array(spans) };
}

const open = new Int32Array(128);
const nearness = new Float64Array(128);

/** How far a ray from (x, y, z) gets into the direction (wx, wy, wz), at most `reach`. Numbers only: no lists to collect. */
export function look(tree: Triangles, x: number, y: number, z: number, wx: number, wy: number, wz: number, reach: number): number {
  const { corners, boxes, spans } = tree;
  const ix = 1 / wx;
  const iy = 1 / wy;
  const iz = 1 / wz;
  /** Where the ray enters a box, or infinity if it passes by. */
  const enter = (box: number, far: number): number => {
    const at = box * 6;
    const ax = (boxes[at]! - x) * ix;
    const bx = (boxes[at + 3]! - x) * ix;
    const ay = (boxes[at + 1]! - y) * iy;
    const by = (boxes[at + 4]! - y) * iy;
    const az = (boxes[at + 2]! - z) * iz;
    const bz = (boxes[at + 5]! - z) * iz;
    const near = Math.max(0, Math.min(ax, bx), Math.min(ay, by), Math.min(az, bz));
    return near <= Math.min(far, Math.max(ax, bx), Math.max(ay, by), Math.max(az, bz)) ? near : Infinity;
  };
  let far = reach;
  let waiting = 0;
  if (spans.length && enter(0, far) < Infinity) {
    open[0] = 0;
    nearness[0] = 0;
    waiting = 1;
  }
  while (waiting) {
    waiting--;
    const box = open[waiting]!;
    if (nearness[waiting]! > far) continue;
    const count = spans[box * 2 + 1]!;
    const first = spans[box * 2]!;
    if (count < 0) {
      const one = enter(box + 1, far);
      const other = enter(first, far);
      // The nearer half is looked through first: what it finds spares most of the other one.
      const isOneNear = one <= other;
      const later = isOneNear ? other : one;
      if (later < Infinity) {
        open[waiting] = isOneNear ? first : box + 1;
        nearness[waiting] = later;
        waiting++;
      }
      const sooner = isOneNear ? one : other;
      if (sooner < Infinity) {
        open[waiting] = isOneNear ? box + 1 : first;
        nearness[waiting] = sooner;
        waiting++;
      }
      continue;
    }
    for (let index = first * 9; index < (first + count) * 9; index += 9) {
      const ux = corners[index + 3]!;
      const uy = corners[index + 4]!;
      const uz = corners[index + 5]!;
      const vx = corners[index + 6]!;
      const vy = corners[index + 7]!;
      const vz = corners[index + 8]!;
      const px = wy * vz - wz * vy;
      const py = wz * vx - wx * vz;
      const pz = wx * vy - wy * vx;
      const turn = ux * px + uy * py + uz * pz;
      if (turn < 1e-12 && turn > -1e-12) continue;
      const ox = x - corners[index]!;
      const oy = y - corners[index + 1]!;
      const oz = z - corners[index + 2]!;
      const u = (ox * px + oy * py + oz * pz) / turn;
      if (u < 0 || u > 1) continue;
      const qx = oy * uz - oz * uy;
      const qy = oz * ux - ox * uz;
      const qz = ox * uy - oy * ux;
      const v = (wx * qx + wy * qy + wz * qz) / turn;
      if (v < 0 || u + v > 1) continue;
      const distance = (vx * qx + vy * qy + vz * qz) / turn;
      if (distance > 0 && distance < far) far = distance;
    }
  }
  return far;
}
