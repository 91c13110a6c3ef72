export interface Shape {
  positions: ArrayLike<number>;
  normals: ArrayLike<number>;
  indices: ArrayLike<number>;
  /** Three or four parts for each corner. */
  colors?: ArrayLike<number> | undefined;
}
/** So much two colours may differ, as the eye sees them, and still be the same cloth in another light. */
const ALIKE = 0.1;

/**
 * The triangles that are left of a body when it is small in the picture: corners that lie closer together than `metres`
 * become one, if they have the same colour. They use the same vertices, so a body needs only one more list of indices for it.
 */
export function coarseIndices({ positions, normals, indices, colors }: Shape, metres: number): number[] {
  const parts = colors ? colors.length / (positions.length / 3) : 0;
  const lightness = (vertex: number, part: number) => Math.sqrt(Math.max(0, colors![vertex * parts + part]!));
  /** Skin, hair and shirt stay what they are, however near they lie. */
  const isAlike = (one: number, other: number) =>
    !colors || [0, 1, 2].every((part) => Math.abs(lightness(one, part) - lightness(other, part)) < ALIKE);
  const cell = 2 * metres;
  const places = new Map<number, number[]>();
  const keyOf = (x: number, y: number, z: number) => ((x + 2048) * 4096 + (y + 2048)) * 4096 + z + 2048;
  const clusters = new Int32Array(positions.length / 3);
  const centres: number[] = [];
  const firsts: number[] = [];
  const near = (x: number, y: number, z: number, vertex: number) => {
    // Whatever is near enough lies in this cell or behind the nearest walls of it.
    const [left, low, back] = [x, y, z].map((value) => Math.round(value / cell) - 1) as [number, number, number];
    for (let corner = 0; corner < 8; corner++) {
      const key = keyOf(left + (corner & 1), low + ((corner >> 1) & 1), back + (corner >> 2));
      for (const found of places.get(key) ?? []) {
        const at = found * 3;
        const far = Math.hypot(centres[at]! - x, centres[at + 1]! - y, centres[at + 2]! - z);
        if (far < metres && isAlike(firsts[found]!, vertex)) return found;
      }
    }
    return -1;
  };
  for (let vertex = 0; vertex < clusters.length; vertex++) {
    const [x, y, z] = [positions[vertex * 3]!, positions[vertex * 3 + 1]!, positions[vertex * 3 + 2]!];
    let found = near(x, y, z, vertex);
    if (found < 0) {
      found = centres.length / 3;
      centres.push(x, y, z);
      firsts.push(vertex);
      const key = keyOf(Math.floor(x / cell), Math.floor(y / cell), Math.floor(z / cell));
      const known = places.get(key);
      if (known) known.push(found);
      else places.set(key, [found]);
    }
    clusters[vertex] = found;
  }

  // Each side of a box keeps a corner of its own, or the light would go round its edges.
  const corners = new Map<number, number>();
  const cornerOf = (vertex: number) => {
    let side = 0;
    for (let axis = 0; axis < 3; axis++) side = side * 3 + Math.round(normals[vertex * 3 + axis]!) + 1;
    const key = clusters[vertex]! * 27 + side;
    const known = corners.get(key);
    if (known !== undefined) return known;
    corners.set(key, vertex);
    return vertex;
  };
  const left: number[] = [];
  const seen = new Set<string>();
  for (let at = 0; at < indices.length; at += 3) {
    const [a, b, c] = [indices[at]!, indices[at + 1]!, indices[at + 2]!];
    const [one, two, three] = [clusters[a]!, clusters[b]!, clusters[c]!];
    if (one === two || two === three || one === three) continue;
    const all = [cornerOf(a), cornerOf(b), cornerOf(c)];
    const key = all.toSorted((first, second) => first - second).join();
    if (seen.has(key)) continue;
    seen.add(key);
    left.push(...all);
  }
  return left;
}
