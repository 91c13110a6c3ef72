import { split, type Mesh } from "./mesh.ts";
import { look, treeOf, type Triangles } from "./rays.ts";
import { add, clamp, cross, dice, mix, times, unit, type Vec } from "./vector.ts";

/** The same pattern of directions for each point: more of them straight ahead. Three numbers each. */
const fans = new Map<number, Float64Array>();
function fan(count: number): Float64Array {
  const known = fans.get(count);
  if (known) return known;
  const made = new Float64Array(count * 3);
  for (let index = 0; index < count; index++) {
    const size = Math.sqrt((index + 0.5) / count);
    made.set([Math.cos(index * 2.39996323) * size, Math.sin(index * 2.39996323) * size, Math.sqrt(1 - size * size)], index * 3);
  }
  fans.set(count, made);
  return made;
}

/** How much a point sees of the open sky and room around it, from 0 to 1. The floor counts as something near. */
function openness(tree: Triangles, [x, y, z]: Vec, normal: Vec, reach: number, rays: number, floor: boolean, turn: number) {
  const side = unit(cross(normal, Math.abs(normal[1]) > 0.9 ? [1, 0, 0] : [0, 1, 0]));
  const other = cross(normal, side);
  const cos = Math.cos(turn);
  const sin = Math.sin(turn);
  const ways = fan(rays);
  let seen = 0;
  for (let index = 0; index < rays * 3; index += 3) {
    const u = ways[index]! * cos - ways[index + 1]! * sin;
    const v = ways[index]! * sin + ways[index + 1]! * cos;
    const w = ways[index + 2]!;
    const wy = side[1] * u + other[1] * v + normal[1] * w;
    const most = floor && wy < 0 ? Math.min(reach, Math.max(0, y) / -wy) : reach;
    const [wx, wz] = [side[0] * u + other[0] * v + normal[0] * w, side[2] * u + other[2] * v + normal[2] * w];
    seen += look(tree, x, y, z, wx, wy, wz, most) / reach;
  }
  return seen / rays;
}

export interface Shade {
  reach?: number;
  rays?: number;
  /** What hidden corners keep of their colour: a little more of the red, as warm light bounces around in them. */
  deep?: Vec;
  floor?: boolean;
  edge?: number;
}

/** Bakes the soft shade of corners and undersides into the tints. */
export function shade<Part extends { mesh: Mesh; node?: string }>(parts: Part[], options: Shade = {}): Part[] {
  const { reach = 0.5, rays = 72, deep = [0.3, 0.25, 0.25], floor = true, edge = 0.65 } = options;
  // Small things on a large board would smear it: its corners lie too far apart for them. Their real shadows do.
  const large = treeOf(parts.filter((part) => !part.node).map((part) => part.mesh));
  const all = treeOf(parts.map((part) => part.mesh));
  const random = dice(7);
  return parts.map((part) => {
    const fine = part.node ? part.mesh : split(part.mesh, edge);
    const tree = part.node ? all : large;
    const tints = fine.points.map((point, index): Vec => {
      const normal = fine.normals[index]!;
      const open = openness(tree, add(point, times(normal, 0.003)), normal, reach, rays, floor, random() * 6.28);
      const light = clamp((open - 0.12) / 0.8) ** 0.9;
      return fine.tints[index]!.map((value, axis) => value * mix(deep[axis]!, 1, light)) as Vec;
    });
    return { ...part, mesh: { ...fine, tints } };
  });
}

/** The shade that a thing throws on the floor below and around it: `size` × `size` values from 0 (none) to 255. */
export function groundShade(parts: Mesh[], width: number, depth: number, size = 64, reach = 0.45): Uint8Array {
  const tree = treeOf(parts);
  const random = dice(3);
  return Uint8Array.from({ length: size * size }, (_, index) => {
    const [u, v] = [((index % size) + 0.5) / size - 0.5, (Math.floor(index / size) + 0.5) / size - 0.5];
    const open = openness(tree, [u * width, 0.002, v * depth], [0, 1, 0], reach, 48, false, random() * 6.28);
    const border = clamp((0.5 - Math.max(Math.abs(u), Math.abs(v))) * 12);
    return Math.round((1 - open) * border * 255);
  });
}
