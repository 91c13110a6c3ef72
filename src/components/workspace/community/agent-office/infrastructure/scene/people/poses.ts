/** A bone of the skeleton that all figures share, parents first. */
export interface PoseBone {
  name: string;
  parent: number;
  place: readonly number[];
  /** From the body as it was modelled into the bone's own frame. */
  inverse: ArrayLike<number>;
}
/** A clip as a table: for each frame the turns of all bones, and where the hips are. */
export interface PoseClip {
  name: string;
  frames: number;
  rotations: Float32Array;
  hips: Float32Array;
}
export const POSE_FRAMES_PER_SECOND = 30;

/** Mixes poses for a whole crowd. Plain arithmetic: a hundred figures cost less than one does in the engine. */
export class PoseMixer {
  readonly bones: readonly PoseBone[];
  readonly #world: Float32Array;

  constructor(bones: readonly PoseBone[]) {
    this.bones = bones;
    this.#world = new Float32Array(bones.length * 16);
  }

  /** Writes how the body's skin moves between two clips, 16 numbers for each bone, into `out` from `at` on. */
  write(
    from: PoseClip,
    fromFrame: number,
    to: PoseClip,
    toFrame: number,
    weight: number,
    out: Float32Array,
    at: number,
  ): void {
    const { bones } = this;
    const world = this.#world;
    const stride = bones.length * 4;
    const first = cursor(from, fromFrame, stride);
    const second = weight > 0 ? cursor(to, toFrame, stride) : first;
    for (let index = 0; index < bones.length; index++) {
      const bone = bones[index]!;
      let [x, y, z, w] = turnAt(from.rotations, first, index);
      if (weight > 0) {
        const [x2, y2, z2, w2] = turnAt(to.rotations, second, index);
        // Both signs of a quaternion mean the same turn; the nearer one is the short way.
        const share = x * x2 + y * y2 + z * z2 + w * w2 < 0 ? -weight : weight;
        const rest = 1 - weight;
        x = x * rest + x2 * share;
        y = y * rest + y2 * share;
        z = z * rest + z2 * share;
        w = w * rest + w2 * share;
      }
      const length = 1 / Math.sqrt(x * x + y * y + z * z + w * w);
      x *= length;
      y *= length;
      z *= length;
      w *= length;
      let [px, py, pz] = bone.place as [number, number, number];
      if (bone.parent < 0) {
        [px, py, pz] = hipsAt(from.hips, first);
        if (weight > 0) {
          const [hx, hy, hz] = hipsAt(to.hips, second);
          px += (hx - px) * weight;
          py += (hy - py) * weight;
          pz += (hz - pz) * weight;
        }
      }
      const own = index * 16;
      const m = matrixRows(x, y, z, w);
      if (bone.parent < 0) {
        for (let row = 0; row < 3; row++)
          for (let column = 0; column < 3; column++) world[own + row * 4 + column] = m[row * 3 + column]!;
        world[own + 12] = px;
        world[own + 13] = py;
        world[own + 14] = pz;
      } else {
        const up = bone.parent * 16;
        for (let column = 0; column < 3; column++) {
          const [a, b, c] = [world[up + column]!, world[up + 4 + column]!, world[up + 8 + column]!];
          for (let row = 0; row < 3; row++)
            world[own + row * 4 + column] = m[row * 3]! * a + m[row * 3 + 1]! * b + m[row * 3 + 2]! * c;
          world[own + 12 + column] = px * a + py * b + pz * c + world[up + 12 + column]!;
        }
      }
      const { inverse } = bone;
      for (let row = 0; row < 4; row++) {
        const [a, b, c] = [inverse[row * 4]!, inverse[row * 4 + 1]!, inverse[row * 4 + 2]!];
        const isPlace = row === 3 ? 1 : 0;
        const target = at + own + row * 4;
        for (let column = 0; column < 3; column++)
          out[target + column] =
            a * world[own + column]! +
            b * world[own + 4 + column]! +
            c * world[own + 8 + column]! +
            isPlace * world[own + 12 + column]!;
        out[target + 3] = isPlace;
      }
    }
  }

  /** Where a bone of the pose written last is, in the figure's own frame. */
  boneAt(index: number): [x: number, y: number, z: number] {
    const own = index * 16 + 12;
    return [this.#world[own]!, this.#world[own + 1]!, this.#world[own + 2]!];
  }
}

interface Cursor {
  here: number;
  next: number;
  share: number;
  hips: number;
  nextHips: number;
}
function cursor({ frames }: PoseClip, frame: number, stride: number): Cursor {
  const whole = Math.floor(frame);
  const [here, next] = [whole % frames, (whole + 1) % frames];
  return { here: here * stride, next: next * stride, share: frame - whole, hips: here * 3, nextHips: next * 3 };
}
const turn: [number, number, number, number] = [0, 0, 0, 1];
function turnAt(rotations: Float32Array, { here, next, share }: Cursor, bone: number) {
  for (let part = 0; part < 4; part++) {
    const value = rotations[here + bone * 4 + part]!;
    turn[part] = value + (rotations[next + bone * 4 + part]! - value) * share;
  }
  return turn;
}
const place: [number, number, number] = [0, 0, 0];
function hipsAt(hips: Float32Array, { hips: here, nextHips: next, share }: Cursor) {
  for (let part = 0; part < 3; part++) {
    const value = hips[here + part]!;
    place[part] = value + (hips[next + part]! - value) * share;
  }
  return place;
}
const rows = new Float32Array(9);
function matrixRows(x: number, y: number, z: number, w: number): Float32Array {
  rows[0] = 1 - 2 * (y * y + z * z);
  rows[1] = 2 * (x * y + z * w);
  rows[2] = 2 * (z * x - y * w);
  rows[3] = 2 * (x * y - z * w);
  rows[4] = 1 - 2 * (z * z + x * x);
  rows[5] = 2 * (y * z + x * w);
  rows[6] = 2 * (z * x + y * w);
  rows[7] = 2 * (y * z - x * w);
  rows[8] = 1 - 2 * (y * y + x * x);
  return rows;
}
