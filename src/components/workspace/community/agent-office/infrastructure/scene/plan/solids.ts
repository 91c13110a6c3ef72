import {
  townAreaCorners,
  turnedOffset,
  type Point,
  type Triple,
  type TownWorldArea,
} from "../../../domain/geometry.ts";

/** Vertices, ready for any engine. Colours are linear. */
export interface SolidMesh {
  positions: number[];
  normals: number[];
  colors: number[];
  indices: number[];
}
/** A body in its piece's own frame. */
export interface Solid {
  at: Triple;
  size: Triple;
  colour: string;
  /** A cylinder along this axis, or a ball; a box without. */
  round?: "x" | "y" | "z" | "ball";
  /** How wide a cylinder is at its far end, measured by its near one. */
  taper?: number;
  /** About x and z, before its turn. */
  lean?: readonly [x: number, z: number];
  turn?: number;
  /** Lighter than its colour where it is more than 1. */
  shade?: number;
  /** It shines after dark. */
  isLit?: true;
  /** One sees through it. */
  isClear?: true;
  /** Somebody may take it away and leave the rest. */
  isLoose?: true;
}

const linearChannel = (value: number) => (value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4);
const known = new Map<string, readonly [number, number, number]>();
function linearColour(hex: string): readonly [number, number, number] {
  const found = known.get(hex);
  if (found) return found;
  const [red, green, blue] = [1, 3, 5].map((at) => linearChannel(Number.parseInt(hex.slice(at, at + 2), 16) / 255));
  const made = [red!, green!, blue!] as const;
  known.set(hex, made);
  return made;
}

const unit = ([x, y, z]: Triple): Triple => {
  const long = Math.hypot(x, y, z);
  return [x / long, y / long, z / long];
};
function leant([x, y, z]: Triple, lean: Solid["lean"]): Triple {
  if (!lean) return [x, y, z];
  const [aboutX, aboutZ] = lean;
  const [acrossX, up] = [x * Math.cos(aboutZ) - y * Math.sin(aboutZ), x * Math.sin(aboutZ) + y * Math.cos(aboutZ)];
  return [acrossX, up * Math.cos(aboutX) - z * Math.sin(aboutX), up * Math.sin(aboutX) + z * Math.cos(aboutX)];
}

/** Collects flat pieces and simple bodies into one mesh, so that hundreds of them are drawn in one stroke. */
export class SolidBuilder {
  readonly mesh: SolidMesh = { positions: [], normals: [], colors: [], indices: [] };

  /** Where the next vertex goes. */
  get end(): number {
    return this.mesh.positions.length;
  }

  face(corners: readonly Triple[], normal: Triple, colour: string, shade = 1): void {
    const { positions, normals, colors, indices } = this.mesh;
    const first = positions.length / 3;
    const [red, green, blue] = linearColour(colour);
    for (const corner of corners) {
      positions.push(...corner);
      normals.push(...normal);
      colors.push(red * shade, green * shade, blue * shade, 1);
    }
    for (let corner = 2; corner < corners.length; corner++) indices.push(first, first + corner - 1, first + corner);
  }

  /** A rectangle on the floor. */
  flat(area: TownWorldArea, y: number, colour: string, shade = 1): void {
    const corners = townAreaCorners(area).map(({ x, z }): Triple => [x, y, z]);
    this.face(corners.toReversed(), [0, 1, 0], colour, shade);
  }

  add(solids: readonly Solid[], { x, y, z }: Point, rotationY = 0): void {
    for (const solid of solids) {
      if (!solid.round) this.#box(solid, { x, y, z }, rotationY);
      else if (solid.round === "ball") this.#ball(solid, { x, y, z }, rotationY);
      else this.#cylinder(solid, solid.round, { x, y, z }, rotationY);
    }
  }

  /** A smooth ball. */
  ball(at: Triple, size: number, colour: string): void {
    this.#ball({ at, size: [size, size, size], colour }, { x: 0, y: 0, z: 0 }, 0, 16);
  }

  #place(solid: Solid, corner: Triple, origin: Point, rotationY: number): Triple {
    const [px, py, pz] = leant(corner, solid.lean);
    const own = turnedOffset(px, pz, solid.turn ?? 0);
    const turned = turnedOffset(solid.at[0] + own.x, solid.at[2] + own.z, rotationY);
    return [origin.x + turned.x, origin.y + solid.at[1] + py, origin.z + turned.z];
  }
  #direction(solid: Solid, direction: Triple, rotationY: number): Triple {
    const [x, y, z] = leant(direction, solid.lean);
    const turned = turnedOffset(x, z, rotationY + (solid.turn ?? 0));
    return [turned.x, y, turned.z];
  }

  #ball(solid: Solid, origin: Point, rotationY: number, around = 10): void {
    const { positions, normals, colors, indices } = this.mesh;
    const first = positions.length / 3;
    const up = Math.ceil(around * 0.6);
    const [wide, high, deep] = solid.size;
    for (let row = 0; row <= up; row++)
      for (let column = 0; column <= around; column++) {
        const [pitch, turn] = [(row / up - 0.5) * Math.PI, (column / around) * 2 * Math.PI];
        const [x, y, z] = [Math.cos(pitch) * Math.sin(turn), Math.sin(pitch), Math.cos(pitch) * Math.cos(turn)];
        positions.push(...this.#place(solid, [(x * wide) / 2, (y * high) / 2, (z * deep) / 2], origin, rotationY));
        normals.push(...this.#direction(solid, unit([x / wide, y / high, z / deep]), rotationY));
        colors.push(...linearColour(solid.colour), 1);
        if (row === up || column === around) continue;
        const own = first + row * (around + 1) + column;
        indices.push(own, own + 1, own + around + 2, own, own + around + 2, own + around + 1);
      }
  }

  #box(solid: Solid, origin: Point, rotationY: number): void {
    const [w, h, d] = solid.size.map((length) => length / 2) as [number, number, number];
    const sides: [Triple, Triple[]][] = [
      [
        [0, 1, 0],
        [
          [-w, h, d],
          [w, h, d],
          [w, h, -d],
          [-w, h, -d],
        ],
      ],
      [
        [0, -1, 0],
        [
          [-w, -h, -d],
          [w, -h, -d],
          [w, -h, d],
          [-w, -h, d],
        ],
      ],
      [
        [0, 0, 1],
        [
          [-w, -h, d],
          [w, -h, d],
          [w, h, d],
          [-w, h, d],
        ],
      ],
      [
        [0, 0, -1],
        [
          [w, -h, -d],
          [-w, -h, -d],
          [-w, h, -d],
          [w, h, -d],
        ],
      ],
      [
        [1, 0, 0],
        [
          [w, -h, d],
          [w, -h, -d],
          [w, h, -d],
          [w, h, d],
        ],
      ],
      [
        [-1, 0, 0],
        [
          [-w, -h, -d],
          [-w, -h, d],
          [-w, h, d],
          [-w, h, -d],
        ],
      ],
    ];
    for (const [normal, corners] of sides)
      this.face(
        corners.map((corner) => this.#place(solid, corner, origin, rotationY)),
        this.#direction(solid, normal, rotationY),
        solid.colour,
        solid.shade,
      );
  }

  #cylinder(solid: Solid, axis: "x" | "y" | "z", origin: Point, rotationY: number): void {
    const sides = 14;
    // Along y first, then laid down.
    const laid = ([x, y, z]: Triple): Triple => (axis === "y" ? [x, y, z] : axis === "x" ? [y, -x, z] : [x, -z, y]);
    const [sx, sy, sz] = solid.size;
    const [across, long, deep] = axis === "y" ? [sx, sy, sz] : axis === "x" ? [sy, sx, sz] : [sx, sz, sy];
    const ring = Array.from({ length: sides }, (_, index) => {
      const angle = (index / sides) * 2 * Math.PI;
      return [Math.cos(angle), Math.sin(angle)] as const;
    });
    const { taper = 1 } = solid;
    const at = ([cos, sin]: readonly [number, number], end: number): Triple => {
      const wide = (end > 0 ? taper : 1) / 2;
      return this.#place(solid, laid([cos * across * wide, (end * long) / 2, sin * deep * wide]), origin, rotationY);
    };
    const slope = ((1 - taper) * across) / 2 / long;
    const way = (direction: Triple) => this.#direction(solid, laid(direction), rotationY);
    for (const [index, one] of ring.entries()) {
      const next = ring[(index + 1) % sides]!;
      const middle = unit([(one[0] + next[0]) / 2, slope, (one[1] + next[1]) / 2]);
      this.face([at(next, -1), at(one, -1), at(one, 1), at(next, 1)], way(middle), solid.colour);
    }
    this.face(ring.map((one) => at(one, 1)).toReversed(), way([0, 1, 0]), solid.colour);
    this.face(
      ring.map((one) => at(one, -1)),
      way([0, -1, 0]),
      solid.colour,
    );
  }
}
