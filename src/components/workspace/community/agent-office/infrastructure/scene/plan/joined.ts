/** A body as an engine has it. */
export interface Body {
  positions: ArrayLike<number>;
  normals: ArrayLike<number>;
  colors?: ArrayLike<number> | undefined;
  indices: ArrayLike<number>;
}
/** Which of a mesh's positions belong to a piece. */
export type Span = readonly [from: number, to: number];

/** Many bodies as one: what stands still is drawn in one stroke for each kind of surface. */
export class JoinedBodies {
  readonly #bodies: { body: Body; matrix: ArrayLike<number>; colour: readonly number[]; id: string }[] = [];
  #vertices = 0;
  #corners = 0;

  /** `matrix` places the body, row by row as engines write it; `colour` is what its own colours are multiplied with. */
  add(id: string, body: Body, matrix: ArrayLike<number>, colour: readonly number[]): void {
    this.#bodies.push({ body, matrix, colour, id });
    this.#vertices += body.positions.length / 3;
    this.#corners += body.indices.length;
  }

  join() {
    const positions = new Float32Array(this.#vertices * 3);
    const normals = new Float32Array(this.#vertices * 3);
    const colors = new Float32Array(this.#vertices * 4).fill(1);
    const indices = new Uint32Array(this.#corners);
    const spans = new Map<string, Span[]>();
    let [vertex, corner] = [0, 0];
    for (const { body, matrix: m, colour, id } of this.#bodies) {
      const count = body.positions.length / 3;
      const parts = (body.colors?.length ?? 0) / count;
      for (let index = 0; index < count; index++) {
        const [from, to] = [index * 3, (vertex + index) * 3];
        const [x, y, z] = [body.positions[from]!, body.positions[from + 1]!, body.positions[from + 2]!];
        const [nx, ny, nz] = [body.normals[from]!, body.normals[from + 1]!, body.normals[from + 2]!];
        for (let axis = 0; axis < 3; axis++) {
          positions[to + axis] = x * m[axis]! + y * m[4 + axis]! + z * m[8 + axis]! + m[12 + axis]!;
          normals[to + axis] = nx * m[axis]! + ny * m[4 + axis]! + nz * m[8 + axis]!;
          const own = parts ? body.colors![index * parts + axis]! : 1;
          colors[(vertex + index) * 4 + axis] = own * colour[axis]!;
        }
      }
      for (const index of Array.from(body.indices)) indices[corner++] = index + vertex;
      const span = [vertex * 3, (vertex + count) * 3] as const;
      const known = spans.get(id);
      if (known) known.push(span);
      else spans.set(id, [span]);
      vertex += count;
    }
    return { positions, normals, colors, indices, spans };
  }
}
